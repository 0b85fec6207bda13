/*
 * Sends DOM events to an `AutohideTracker` under fake timers and checks when the controls may
 * hide. `beforeEach` builds a small player whose two buttons count as controls, and copies each
 * "autohideupdate" into `isHidden`. A new tracker holds the controls because nothing plays and a
 * video is starting, so every test but the first calls `play` to clear both reasons.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Activity, AutohideTracker } from './autohide-tracker';

let root: HTMLElement;
let button: HTMLElement;
let tracker: AutohideTracker;
let isHidden: boolean;

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML = '<div id="root"><video></video><button><i></i></button><button></button></div>';
  root = document.getElementById('root')!;
  button = root.querySelector('button')!;
  const view = {
    addEventListener: root.addEventListener.bind(root),
    removeEventListener: root.removeEventListener.bind(root),
  };
  // Replaces these two methods, as the player's API does on the real element: the tracker must not use them.
  Object.assign(root, { addEventListener() {}, removeEventListener() {} });
  tracker = new AutohideTracker(
    view as unknown as EventTarget,
    (element) => Boolean(element.closest('button')),
    null,
    false,
  );
  // Agrees with the new tracker, which already has reasons to stay visible; only later changes are
  // published.
  isHidden = false;
  tracker.subscribe('autohideupdate', (mayHide) => (isHidden = mayHide));
});

afterEach(() => {
  tracker.dispose();
  vi.useRealTimers();
});

/**
 * Once `NotPlaying` is cleared, `Start` alone is left and its timer begins. After 3000 ms no
 * reason remains, so `isHidden` is true.
 */
function play(): void {
  tracker.setActivityFlag(Activity.NotPlaying, false);
  vi.advanceTimersByTime(3000);
}

/**
 * Grows with each event, so that each counts as a movement unless a test passes `clientX: x` to
 * repeat the last position. It grows even then, so a second repeat in a row would be a new
 * position.
 */
let x = 0;
function mouse(type: string, target: Element, options: MouseEventInit = {}): void {
  target.dispatchEvent(new MouseEvent(type, { bubbles: true, clientX: ++x, buttons: 1, ...options }));
}

function touch(type: string, identifier: number, target = root): void {
  const changedTouches = [new Touch({ identifier, target })];
  target.dispatchEvent(new TouchEvent(type, { bubbles: true, changedTouches }));
}

test('the controls stay until the video has played for a while, and again for the next video', () => {
  vi.advanceTimersByTime(10_000);
  expect(isHidden).toBe(false);
  tracker.setActivityFlag(Activity.NotPlaying, false);
  vi.advanceTimersByTime(2999);
  expect(isHidden).toBe(false);
  vi.advanceTimersByTime(1);
  expect(isHidden).toBe(true);
  tracker.holdForVideo(null);
  expect(isHidden).toBe(false);
  vi.advanceTimersByTime(3000);
  expect(isHidden).toBe(true);
});

test('a moving pointer calls the controls, a resting one lets them go', () => {
  play();
  // The pointer enters the player and stops.
  mouse('mouseover', root);
  // It repeats the position of the "mouseover", but counts as a movement, because the tracker
  // stores no position from that event.
  mouse('mousemove', root, { clientX: x });
  expect(isHidden).toBe(false);
  vi.advanceTimersByTime(2000);
  mouse('mousemove', root);
  vi.advanceTimersByTime(2000);
  // The event has the same position as the last one: the page has moved, not the pointer.
  mouse('mousemove', root, { clientX: x });
  expect(isHidden).toBe(false);
  // The last real movement was 2000 ms ago, so this completes the timer's 3000. Had the repeated
  // position counted, the controls would still be visible.
  vi.advanceTimersByTime(1000);
  expect(isHidden).toBe(true);
});

test('the controls stay under the pointer, also when it goes from one to another', () => {
  play();
  const other = root.lastElementChild!;
  // The second round shows that a hover can begin again after the first has ended.
  for (let round = 0; round < 2; round++) {
    mouse('mouseover', button.firstElementChild!);
    mouse('mouseout', button, { relatedTarget: other });
    mouse('mouseover', other, { relatedTarget: button });
    vi.advanceTimersByTime(10_000);
    expect(isHidden).toBe(false);
    mouse('mouseout', other, { relatedTarget: root.firstElementChild });
    // No "mousemove" was sent, so no pointer timer is running and the end of the hover hides the
    // controls at once.
    expect(isHidden).toBe(true);
  }
});

test.each([
  ['released outside the player', () => mouse('mouseup', document.body)],
  ['lost by a drag and drop', () => mouse('mousemove', root, { buttons: 0 })],
])('a mouse button holds the controls until it is %s', (_, release) => {
  play();
  mouse('mousedown', button);
  mouse('mousemove', button);
  mouse('mouseleave', root);
  vi.advanceTimersByTime(10_000);
  expect(isHidden).toBe(false);
  release();
  // In the drag case, the movement that reveals the release also counts as pointer activity.
  // Leaving the player clears that, so no timer has to run out.
  mouse('mouseleave', root);
  expect(isHidden).toBe(true);
});

test.each(['touchend', 'touchcancel'])('a finger holds the controls until its "%s"', (end) => {
  play();
  // A touch on the root itself makes the tracker listen through `view`, since the element's own
  // `addEventListener` does nothing here.
  touch('touchstart', 3);
  touch(end, 3);
  expect(isHidden).toBe(true);
  touch('touchstart', 1, button);
  // While the first finger is held, a second one is not followed, so its end releases nothing.
  touch('touchstart', 2);
  touch('touchend', 2);
  expect(isHidden).toBe(false);
  // The touched control may be removed from the page before the touch ends.
  button.remove();
  touch(end, 1, button);
  // Acts as the emulated mouse event of a tap. It comes less than 1000 ms after the touch ended,
  // so it must not start a hover.
  mouse('mouseover', root.lastElementChild!);
  expect(isHidden).toBe(true);
});
