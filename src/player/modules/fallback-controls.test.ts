/*
 * Runs `FallbackControls` and its bar on a fake application in a real DOM tree. Each test calls
 * `create`, feeds player states through `setState` and moves the fake clock, then reads the result
 * from the button labels, the classes on the root element or the player's state. The mocked
 * `playVideo` and `pauseVideo` set the state themselves, so a click or key changes the playback
 * just as in a running player. `application`, `controls` and `root` belong to the latest `create`,
 * and `afterEach` disposes of them, so a test that calls `create` twice disposes of the first pair
 * itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setMessages } from '../../base/page/message-table';
import { removeStoredValue } from '../../base/storage/stored-values';
import { PlayerModuleApi } from '../api/module-api';
import { FakeApplication } from '../app/fake-application';
import { PlayerState, StateFlag } from '../state/player-state';
import { defaultMessages } from '../view/messages';
import { FallbackControls } from './fallback-controls';

const { Playing, Paused, Ended, Buffering, Unstarted } = StateFlag;

let application: FakeApplication;
let controls: FallbackControls;
let root: HTMLElement;

/**
 * `args` are the player's parameters, such as `fs`. The root starts with `zvp-hide-controls`, so
 * `isSeen` is false until the bar follows a started state and removes the class.
 */
function create(args = {}): void {
  application = new FakeApplication(args);
  const api = new PlayerModuleApi(application);
  const { rootView } = application;
  root = rootView.element;
  // Makes the root focusable by script: `toggleFullscreen` moves the focus to it.
  root.tabIndex = -1;
  root.className = 'zvp-hide-controls';
  document.body.append(root);
  Object.assign(rootView, {
    focus: () => root.focus(),
    insertIntoPlayerLayer: (element: Element) => root.append(element),
  });
  vi.spyOn(api, 'playVideo').mockImplementation(() => setState(Playing));
  vi.spyOn(api, 'pauseVideo').mockImplementation(() => setState(Paused));
  vi.spyOn(application.fullscreen, 'toggle').mockImplementation(() => {});
  controls = new FallbackControls(api);
}

beforeEach(() => {
  // Has to come before `create`, whose timers would otherwise run on the real clock.
  vi.useFakeTimers();
  removeStoredValue('zv-player-volume');
  setMessages(defaultMessages);
});

afterEach(() => {
  controls.dispose();
  application.dispose();
  root.remove();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * Replaces the whole state: flags that aren't passed are off afterwards, and so is an earlier
 * error.
 */
const setState = (flags: number) => application.players.mainPlayer.states.setPlayerState(new PlayerState(flags));
/**
 * The labels come in document order. An empty list means that there is no bar or that it has no
 * buttons.
 */
const getLabels = () => Array.from(root.querySelectorAll('button'), (button) => button.getAttribute('aria-label'));
/**
 * Two classes can hide the bar: `zvp-autohide` after idle time, `zvp-hide-controls` before the
 * start or when the controls are hidden.
 */
const isSeen = () => !root.matches('.zvp-autohide, .zvp-hide-controls');
/**
 * The event has to bubble, because the listeners are on the root, and be cancelable, so that
 * `preventDefault` has an effect.
 */
const press = (keyCode: number, target: Element = root, init: KeyboardEventInit = {}) =>
  target.dispatchEvent(new KeyboardEvent('keydown', { keyCode, bubbles: true, cancelable: true, ...init }));

test('a moment after the first picture there is a bar, which says what each button does', () => {
  create();
  setState(Playing | Buffering);
  // Twice the bar's delay passes without a bar, because the delay only starts with the first
  // picture.
  vi.advanceTimersByTime(2000);
  expect(getLabels()).toEqual([]);
  setState(Playing);
  vi.advanceTimersByTime(1000);
  expect(getLabels()).toEqual(['Pause', 'Mute', 'Full screen']);
  const [play, mute] = root.querySelectorAll('button');
  play.click();
  mute.click();
  expect(getLabels()).toEqual(['Play', 'Unmute', 'Full screen']);
  setState(Ended);
  expect(getLabels()[0]).toBe('Replay');
});

test.each([
  [{ controls: '0' }, []],
  [{ disableplaybackui: '1' }, ['Mute', 'Full screen']],
  [{ fs: '0' }, ['Pause', 'Mute']],
])('the bar of a player with %o has %o', (args, labels) => {
  create(args);
  setState(Playing);
  vi.advanceTimersByTime(1000);
  expect(getLabels()).toEqual(labels);
});

test('it leaves an idle viewer of a playing video, and comes back by a movement or a pause', () => {
  create();
  setState(Playing);
  vi.advanceTimersByTime(1000);
  expect(isSeen()).toBe(true);
  vi.advanceTimersByTime(3000);
  expect(isSeen()).toBe(false);
  root.dispatchEvent(new MouseEvent('mousemove', { movementX: 0, movementY: 0 }));
  expect(isSeen()).toBe(false);
  root.dispatchEvent(new MouseEvent('mousemove', { movementX: 1 }));
  expect(isSeen()).toBe(true);
  // Hides the bar again, so that the pause has to bring it back.
  vi.advanceTimersByTime(3000);
  setState(Paused);
  // The hide timer fires after 3000 ms, but keeps the bar because nothing plays.
  vi.advanceTimersByTime(10_000);
  expect(isSeen()).toBe(true);
});

test('a second click fills the screen and leaves playback as it was; where it may not, each click counts', () => {
  const click = (detail: number, target: Element = root) =>
    target.dispatchEvent(new MouseEvent('click', { detail, bubbles: true }));
  const isPlaying = () => application.players.mainPlayer.states.state.isEffectivelyPlaying();
  create();
  setState(Playing);
  const caption = root.appendChild(document.createElement('div'));
  caption.className = 'caption-window';
  // Milliseconds from each single click to the next click. The empty list is a phone whose first tap has only shown the
  // bar, and so wasn't a click.
  for (const pauses of [[100], [], [300]]) {
    for (const pause of pauses) {
      click(1, caption);
      vi.advanceTimersByTime(pause);
      // A single click takes effect after 200 ms: after 100 ms the video still plays, after 300 ms
      // it is paused.
      expect(isPlaying()).toBe(pause < 200);
    }
    // After 100 ms this cancels the waiting click. After 300 ms the click has paused the video 100
    // ms ago, which is less than 500, so playback is toggled back. In the empty round there is
    // neither a waiting nor a recent click, so only fullscreen changes.
    click(2, caption);
    vi.advanceTimersByTime(1000);
    expect(isPlaying()).toBe(true);
  }
  expect(application.fullscreen.toggle).toHaveBeenCalledTimes(3);
  click(1);
  // Disposing carries out the click that is still waiting, so it isn't lost when the real controls
  // take over.
  controls.dispose();
  expect(isPlaying()).toBe(false);
  application.dispose();
  create({ fs: '0' });
  setState(Playing);
  click(1);
  expect(isPlaying()).toBe(false);
  // Without fullscreen, a click with `detail` 2 is no double click: it toggles at once, like the
  // first.
  click(2);
  expect(isPlaying()).toBe(true);
  expect(application.fullscreen.toggle).not.toHaveBeenCalled();
});

test.each(['1', '0'])('clicks leave a video alone whose first picture is on its way, with fs=%s', (fs) => {
  create({ fs });
  setState(Unstarted | Playing | Buffering);
  root.dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true }));
  // Long enough for a delayed click to have paused the video, if one had been started for `fs=1`.
  vi.advanceTimersByTime(1000);
  expect(application.players.mainPlayer.states.state.isEffectivelyPlaying()).toBe(true);
});

test('where a video failed it tells why', () => {
  create();
  const message = 'Not here. <a href="/watch">Watch it there</a>.';
  const { states } = application.players.mainPlayer;
  // The error precedes the bar, which therefore has to take the message from the state it is
  // created with.
  states.setPlayerState(new PlayerState(StateFlag.Error, { errorCode: 'auth', message, subreason: '' }));
  vi.advanceTimersByTime(1000);
  expect(root.querySelector('[role=alert]')!.textContent).toBe('Not here. Watch it there.');
  setState(Playing);
  expect(root.querySelector('[role=alert]')!.textContent).toBe('');
});

test('keys do the same, unless they are disabled, belong to a shortcut or to another element', () => {
  create();
  setState(Playing);
  const isPlaying = () => application.players.mainPlayer.states.state.isEffectivelyPlaying();
  const link = root.appendChild(document.createElement('a'));
  // The space bar on a link is left to the link, and Ctrl+K may be a shortcut of the browser.
  press(32, link);
  press(75, root, { ctrlKey: true });
  expect(isPlaying()).toBe(true);
  for (const key of [32, 77, 70]) {
    press(key);
    // If a held key acted again, the second press would undo the pause and the muting and toggle
    // fullscreen twice.
    press(key, root, { repeat: true });
  }
  expect([isPlaying(), application.volume.state.muted]).toEqual([false, true]);
  expect(application.fullscreen.toggle).toHaveBeenCalledOnce();
  application.dispose();
  controls.dispose();
  create({ disablekb: '1' });
  setState(Playing);
  press(32);
  expect(isPlaying()).toBe(true);
});

test('the keyboard’s focus shows, and with a finger goes on to the same button of the controls', () => {
  create();
  setState(Playing);
  vi.advanceTimersByTime(1000);
  const first = root.querySelector<HTMLElement>('.zvp-mute-button')!;
  first.focus();
  const hasRing = () => root.matches('.zvp-probably-keyboard-focus');
  press(9);
  expect(hasRing()).toBe(true);
  root.dispatchEvent(new MouseEvent('mousedown'));
  expect(hasRing()).toBe(false);
  // If Tab moves the focus in from outside the player, only its `keyup` arrives here, so that has
  // to show the ring, too.
  root.dispatchEvent(new KeyboardEvent('keyup', { keyCode: 9 }));
  const full = document.createElement('button');
  full.className = 'zvp-mute-button zvp-button';
  full.onclick = vi.fn();
  // The successor must be in the page before the disposal, which looks it up by the old button's
  // class and focuses it.
  root.append(full);
  controls.dispose();
  expect([document.activeElement, hasRing()]).toEqual([full, true]);
  // The page's answer is faked, because a busy browser may not have drawn the page yet.
  vi.spyOn(document, 'elementFromPoint').mockImplementation((x) => (x < 50 ? full : root));
  const lift = (clientX: number) => {
    // The target is still the old button, although it has left the page: a touch ends on the
    // element where it began.
    const touch = new Touch({ identifier: 1, target: first, clientX, clientY: 20 });
    const event = new TouchEvent('touchend', { bubbles: true, cancelable: true, changedTouches: [touch] });
    first.dispatchEvent(event);
    return event;
  };
  // The finger has slid off the button.
  lift(200);
  expect(full.onclick).not.toHaveBeenCalled();
  const end = lift(20);
  expect(full.onclick).toHaveBeenCalledOnce();
  // Without `preventDefault`, some browsers would also fire a click.
  expect(end.defaultPrevented).toBe(true);
});

test('lost controls are replaced by those of the browser as soon as nobody uses the bar', () => {
  create();
  const { rootView } = application;
  setState(Paused);
  vi.advanceTimersByTime(1000);
  controls.onLoss();
  // The patience of 10,000 ms runs out, but a paused video keeps the bar visible, so the
  // replacement is only noted.
  vi.advanceTimersByTime(20_000);
  expect(rootView.usesBrowserControls).toBeFalsy();
  setState(Playing);
  // After 3000 ms of playback the bar hides, and that triggers the noted replacement.
  vi.advanceTimersByTime(5000);
  expect([rootView.usesBrowserControls, getLabels()]).toEqual([true, []]);
  const onFree = vi.fn();
  controls.whenFree(onFree);
  // Nobody uses the browser's controls, so the callback runs within `whenFree` itself, without a
  // timer.
  expect(onFree).toHaveBeenCalledOnce();
  controls.dispose();
  expect(rootView.usesBrowserControls).toBe(false);
});
