/** Browsers name keys in their own ways; on the numbers they agree. Letters and digits have their character codes. */
export enum KeyCode {
  Tab = 9,
  Enter = 13,
  Escape = 27,
  Space = 32,
  PageUp = 33,
  PageDown = 34,
  End = 35,
  Home = 36,
  Left = 37,
  Up = 38,
  Right = 39,
  Down = 40,
  Digit0 = 48,
  Numpad0 = 96,
  Comma = 188,
  Period = 190,
}

/**
 * The system repeats the key that the viewer holds down: good for steps, but what a key switches would flicker. This asks
 * the event that is being heard, so it answers for keys that the host page hands over, too.
 */
export const isKeyHeld = () => (window.event as KeyboardEvent | undefined)?.repeat === true;

export const letterCode = (letter: string) => letter.charCodeAt(0);
