/**
 * Values of `keyCode`. Letters and digits have their character codes. The player uses codes, because browsers differ
 * more in the names of keys.
 */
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
 * Returns whether the viewer holds the key down, so that the current event is only a repetition. Reads `window.event`,
 * which also works for keys that the host page passes on.
 */
export const isKeyHeld = () => (window.event as KeyboardEvent | undefined)?.repeat === true;

export const letterCode = (letter: string) => letter.charCodeAt(0);
