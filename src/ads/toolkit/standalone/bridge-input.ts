import { getFullscreenElement } from '../../../base/page/fullscreen-interface';
import { isIos, isSafari } from '../../../base/page/user-agent';

type ModifierKeys = Pick<MouseEventInit, 'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey'>;

/** A mouse event inside a frame, with positions relative to the frame. */
export interface MouseData extends ModifierKeys {
  readonly detail: number;
  readonly screenX: number;
  readonly screenY: number;
  readonly clientX: number;
  readonly clientY: number;
  readonly button: number;
}

type TouchPoint = Pick<Touch, 'identifier' | 'clientX' | 'clientY' | 'screenX' | 'screenY' | 'pageX' | 'pageY'>;

export interface TouchData extends ModifierKeys {
  readonly detail: number;
  readonly touches: readonly TouchPoint[];
  readonly targetTouches: readonly TouchPoint[];
  readonly changedTouches: readonly TouchPoint[];
}

const common = { bubbles: true, cancelable: true, view: window };

/**
 * Repeats a mouse event that has happened inside a frame on the frame's element, so that the page can handle the event.
 */
export function replayMouseEvent(frame: HTMLIFrameElement, type: string, data: MouseData): void {
  const { left, top } = frame.getBoundingClientRect();
  const { altKey, button, clientX, clientY, ctrlKey, detail, metaKey, screenX, screenY, shiftKey } = data;
  const keys = { altKey, ctrlKey, metaKey, shiftKey };
  const place = { screenX, screenY, clientX: clientX + left, clientY: clientY + top };
  // Gives the page the focus, so that it gets the next key presses. Safari's fullscreen is left alone, because a change
  // of focus would end it.
  if (!isSafari() || isIos() || !getFullscreenElement()) {
    frame.blur();
    window.focus();
  }
  frame.dispatchEvent(new MouseEvent(type, { ...common, ...keys, ...place, button, detail }));
}

export function replayTouchEvent(frame: HTMLIFrameElement, type: string, data: TouchData): void {
  const { altKey, changedTouches, ctrlKey, detail, metaKey, shiftKey, targetTouches, touches } = data;
  const toTouches = (points: readonly TouchPoint[]) => createTouchList(frame, points);
  frame.dispatchEvent(
    new TouchEvent(type, {
      ...common,
      ...{ altKey, ctrlKey, detail, metaKey, shiftKey },
      touches: toTouches(touches),
      targetTouches: toTouches(targetTouches),
      changedTouches: toTouches(changedTouches),
    }),
  );
}

function createTouchList(frame: HTMLIFrameElement, points: readonly TouchPoint[]): Touch[] {
  const { left, top } = frame.getBoundingClientRect();
  return points.map(
    ({ clientX, clientY, identifier, pageX, pageY, screenX, screenY }) =>
      new Touch({
        target: frame,
        ...{ identifier, clientX, clientY, screenX, screenY },
        pageX: pageX + left + window.scrollX,
        pageY: pageY + top + window.scrollY,
      }),
  );
}
