/*
 * Sends clicks, taps and double clicks to the root of a fake player and checks which actions
 * `PictureClicks` takes, and in what order. Each test first calls `open`, which builds the player
 * in a given state and replaces playing, pausing and fullscreen with stubs that write to `calls`.
 * The play and pause stubs also change the state, so the next toggle goes the other way. Time is
 * simulated: a delayed click acts only once the test advances the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayerTypes } from '../../base/values/player-numbers';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { PlayerState, StateFlag } from '../../player/state/player-state';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import type { ControlsHost } from '../controls-host';
import type { PopupMenu } from '../popup-menu';
import { Activity } from './autohide-tracker';
import { PictureClicks } from './picture-clicks';
import { RootClasses } from './root-classes';

let application: FakeApplication;
let root: HTMLElement;
let host: ControlsHost;
let clicks: PictureClicks;
let calls: string[];

beforeEach(() => vi.useFakeTimers());

afterEach(() => {
  clicks.dispose();
  application.dispose();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

function open(flags: number, args: PlayerArgs = {}): void {
  application = new FakeApplication(args);
  const api = new PlayerModuleApi(application);
  calls = [];
  // Replaces the whole state, so no flag of the earlier one lingers: after `pause`, only `Paused`
  // is set.
  const enter = (state: number) => {
    application.players.mainPlayer.states.state = new PlayerState(state);
  };
  enter(flags);
  vi.spyOn(api, 'playVideo').mockImplementation(() => {
    calls.push('play');
    enter(StateFlag.Playing);
  });
  vi.spyOn(api, 'pauseVideo').mockImplementation(() => {
    calls.push('pause');
    enter(StateFlag.Paused);
  });
  root = application.rootView.element;
  root.requestFullscreen = async () => void calls.push('fullscreen');
  host = {
    api,
    autohide: { activityFlags: 0 },
    bezel: { flashPlayPauseBezel() {}, hide() {} },
    closeTopmostOverlay: () => false,
    wakeUpControls() {},
  } as unknown as ControlsHost;
  // If this popup were shown, `onTouchStart` wouldn't ignore a tap that finds the controls hidden.
  const unmuteButton = { isPopupShown: () => false } as PopupMenu;
  clicks = new PictureClicks(host, new RootClasses(root, '1'), unmuteButton);
}

function click(options: MouseEventInit = {}): void {
  root.dispatchEvent(new MouseEvent('click', { bubbles: true, ...options }));
}

/** `pause` is the time between the clicks, in milliseconds. */
function doubleClick(pause: number): void {
  click();
  vi.advanceTimersByTime(pause);
  click();
  root.dispatchEvent(new MouseEvent('dblclick'));
  vi.advanceTimersByTime(1000);
}

test.each([
  ['a playing', StateFlag.Playing, ['pause']],
  ['a paused', StateFlag.Paused, ['play']],
])('a click on %s video waits for a second one', (_, flags, expected) => {
  open(flags);
  click();
  vi.advanceTimersByTime(199);
  expect(calls).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(calls).toEqual(expected);
});

// In the first case the video ends between the click and the timer, so `endClick` drops the click;
// toggling then would start a replay. In the second, `Ended` is set both times, and the click
// plays the video again.
test.each([
  ['before', StateFlag.Playing, []],
  ['after', StateFlag.Ended, ['play']],
])('a click just %s the end', (_, flags, expected) => {
  open(flags);
  click();
  application.players.mainPlayer.states.state = new PlayerState(StateFlag.Ended);
  vi.advanceTimersByTime(1000);
  expect(calls).toEqual(expected);
});

test('a click that was meant to play does not pause the video that the page has just started', () => {
  open(StateFlag.Paused);
  click();
  // This call logs the only `play`. The video now plays although `wasPlaying` is false, so the
  // click is dropped instead of adding a `pause`.
  host.api.playVideo();
  vi.advanceTimersByTime(1000);
  expect(calls).toEqual(['play']);
});

test('a click on the video does nothing to the ad that begins just after it', () => {
  open(StateFlag.Playing);
  click();
  vi.spyOn(host.api, 'getPresentingPlayerType').mockReturnValue(PlayerTypes.Ad);
  vi.advanceTimersByTime(1000);
  expect(calls).toEqual([]);
});

// At 100 ms the second click stops the timer, so a playing video only goes to fullscreen. At 300
// ms the first click has already paused it, and the second one's timer resumes it after the
// switch. An unstarted video plays at once, and at 300 ms `ignoresSecondClick` keeps the second
// click from pausing it. With `fs` set to 0 no timer is used, so both clicks toggle immediately.
test.each([
  [100, 'a playing video', StateFlag.Playing, {}, ['fullscreen']],
  [300, 'a playing video', StateFlag.Playing, {}, ['pause', 'fullscreen', 'play']],
  [100, 'a video that waits for the viewer', StateFlag.Unstarted, {}, ['play', 'fullscreen']],
  [300, 'a video that waits for the viewer', StateFlag.Unstarted, {}, ['play', 'fullscreen']],
  [100, 'a player that may not fill the screen', StateFlag.Playing, { fs: '0' }, ['pause', 'play']],
])('a double click of %i ms on %s', (pause, _, flags, args, expected) => {
  open(flags, args);
  doubleClick(pause);
  expect(calls).toEqual(expected);
});

test('a click does nothing to the video that asks for a new tab, belongs to a control or closes something', () => {
  open(StateFlag.Playing);
  click({ ctrlKey: true });
  const button = root.appendChild(document.createElement('button'));
  button.click();
  // The mouse button is pressed on the control and released over the picture.
  button.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
  click();
  host.closeTopmostOverlay = () => true;
  click();
  vi.advanceTimersByTime(1000);
  expect(calls).toEqual([]);
});

// The error screen counts as part of the picture only while `isErrorPassing` returns true;
// otherwise the click is taken for one on a control.
test.each([
  [true, ['play']],
  [false, []],
])('a click on an error that will pass: %s', (isErrorPassing, expected) => {
  open(StateFlag.Error);
  vi.spyOn(application.players.mainPlayer.networkWait, 'isErrorPassing').mockReturnValue(isErrorPassing);
  root.innerHTML = '<div class="zvp-error"><b></b></div>';
  root.querySelector('b')!.click();
  vi.advanceTimersByTime(1000);
  expect(calls).toEqual(expected);
});

test.each([
  ['<div class="caption-window"><b></b></div>', ['pause']],
  ['<div class="zvp-pause-overlay"><b></b></div>', ['pause']],
  ['<div class="zvp-pause-overlay"><a><b></b></a></div>', []],
])('a click into %s', (overlay, expected) => {
  open(StateFlag.Playing);
  root.innerHTML = overlay;
  root.querySelector('b')!.click();
  vi.advanceTimersByTime(1000);
  expect(calls).toEqual(expected);
});

test('the first tap only calls the controls', () => {
  open(StateFlag.Playing);
  // The constructor doesn't listen for touches, so without this call the taps would go unnoticed.
  clicks.followState(false);
  const caption = root.appendChild(document.createElement('div'));
  caption.className = 'caption-window';
  // Returns which events are prevented. The caption disappears during the tap.
  const tap = () => {
    root.append(caption);
    // The caption is detached after the first event, so `touchend` no longer bubbles to the root,
    // and `contextmenu` on the body never reaches it. Listeners on the root alone would miss both.
    return ['touchstart', 'contextmenu', 'touchend'].filter((type) => {
      const target = type === 'contextmenu' ? document.body : caption;
      const isPrevented = !target.dispatchEvent(new Event(type, { bubbles: true, cancelable: true }));
      caption.remove();
      return isPrevented;
    });
  };
  host.autohide.activityFlags = Activity.Touch;
  // If the start of the touch were prevented, a swipe couldn't scroll the page.
  expect(tap()).toEqual(['contextmenu', 'touchend']);
  // A flag other than `Touch` means that the controls were already visible, so the next tap is
  // left alone.
  host.autohide.activityFlags |= Activity.Pointer;
  expect(tap()).toEqual([]);
  // The browser has counted both taps, so `detail` is 2.
  click({ detail: 2 });
  // `ignoresSecondClick` is still set from the first tap, as a click with `detail` 2 doesn't clear
  // it. This event therefore stops the click's timer; otherwise `pause` would follow `fullscreen`.
  root.dispatchEvent(new MouseEvent('dblclick', { detail: 2 }));
  vi.advanceTimersByTime(1000);
  expect(calls).toEqual(['fullscreen']);
  expect([clicks.isTouchMode, root.classList.contains('zvp-touch-mode')]).toEqual([true, true]);
});
