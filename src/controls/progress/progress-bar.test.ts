/*
 * Drives a real progress bar with mouse, touch and key events, and checks what it draws, what it
 * tells the tooltip and what it asks of the player. The player's methods for seeking and playing
 * are mocks that only record calls, so a test that needs a reaction sets the state or the time
 * itself. The bar stands in the document, because drags go on with events at `document.body`.
 * Unless a test changes this, it is 600 pixels wide for 600 seconds, so pixels and seconds are
 * equal.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setMessages } from '../../base/page/message-table';
import type { ProgressState } from '../../player/api/progress-state';
import { FakeApplication } from '../../player/app/fake-application';
import { CueRange } from '../../player/cues/cue-range';
import { PlayerState, StateFlag } from '../../player/state/player-state';
import { defaultMessages } from '../../player/view/messages';
import { makeFakeHost } from '../fake-host';
import { ProgressBar } from './progress-bar';

/**
 * Not zero, so that a mix-up of window and bar positions would change the results.
 */
const BAR_LEFT = 20;

let application: FakeApplication;
let host: ReturnType<typeof makeFakeHost>;
let bar: ProgressBar;
let slider: HTMLElement;
const progress = { current: 65, loaded: 120, seekableStart: 0, seekableEnd: 600 };
const showSeekTooltip = vi.fn();

beforeEach(() => {
  setMessages(defaultMessages);
  application = new FakeApplication();
  host = makeFakeHost(application);
  const tooltip = { attachTooltip: () => () => {}, showSeekTooltip, hideSeekTooltip: vi.fn() };
  Object.assign(host, { tooltip });
  vi.spyOn(host.api, 'isSeekAllowed').mockReturnValue(true);
  vi.spyOn(host.api, 'getProgressState').mockImplementation(() => ({ ...progress }) as ProgressState);
  vi.spyOn(host.api, 'getCurrentTime').mockImplementation(() => progress.current);
  for (const name of ['seekBy', 'seekTo', 'playVideo', 'pauseVideo'] as const) {
    vi.spyOn(host.api, name).mockImplementation(() => {});
  }
  // Tests change these two values of the shared object, so each test starts by restoring them.
  Object.assign(progress, { current: 65, seekableEnd: 600 });
  bar = new ProgressBar(host);
  slider = bar.namedElements['zvp-progress-bar'];
  const parent = document.createElement('div');
  parent.style.cssText = `position: absolute; left: ${BAR_LEFT}px; width: 600px`;
  parent.appendChild(bar.element);
  document.body.replaceChildren(parent);
  bar.width = 600;
  bar.layoutProgressBar();
  bar.refreshProgressBar();
});

afterEach(() => {
  vi.useRealTimers();
  bar.dispose();
  application.dispose();
});

function setState(flags: number): void {
  application.players.mainPlayer.states.setPlayerState(new PlayerState(flags));
}

/** Fires a mouse event. `x` counts from the bar's left edge, in pixels. */
function mouse(type: string, x: number, y = 0, target: Element = slider): void {
  target.dispatchEvent(new MouseEvent(type, { clientX: BAR_LEFT + x, clientY: y, bubbles: true, cancelable: true }));
}

const getText = () => slider.getAttribute('aria-valuetext');
/**
 * The knob is placed by a transform; `e` is its horizontal shift in pixels.
 */
const getKnobX = () => new DOMMatrix(bar.namedElements['zvp-scrubber-container'].style.transform).e;

test('the position is drawn, and told to screen readers', () => {
  expect([getKnobX(), getText()]).toEqual([65, '1:05 of 10:00']);
});

test('a drag shows its target at once, and playback goes on there', () => {
  setState(StateFlag.Playing);
  mouse('mouseover', 100);
  // Plays the player's part: the drag lasts only while a seek is pending.
  vi.mocked(host.api.seekTo).mockImplementation(() => setState(StateFlag.SeekPending | StateFlag.Playing));
  mouse('mousedown', 100);
  expect(host.api.pauseVideo).toHaveBeenCalled();
  mouse('mousemove', 300, 0, document.body);
  // The knob follows the pointer although the reported time is still 65.
  expect(getKnobX()).toBe(300);
  mouse('mousemove', 900, 0, document.body);
  // 900 lies beyond the bar, so its end counts. Seeks during the drag pass `false`; the final one
  // on release has no second argument.
  expect(host.api.seekTo).toHaveBeenLastCalledWith(600, false);
  mouse('mousemove', 200, 0, document.body);
  expect(host.api.playVideo).not.toHaveBeenCalled();
  mouse('mouseup', 200, 0, document.body);
  expect(host.api.seekTo).toHaveBeenLastCalledWith(200);
  expect(host.api.playVideo).toHaveBeenCalled();
  expect(bar.element.className).toBe('zvp-progress-bar-container');
});

test('a drag ends when the player no longer seeks; a hover lasts', () => {
  mouse('mouseover', 100);
  setState(StateFlag.Playing);
  mouse('mousemove', 150);
  expect(showSeekTooltip).toHaveBeenLastCalledWith(expect.objectContaining({ time: '2:30', x: 150 }));
  mouse('mousedown', 150);
  // A state without a pending seek ends the drag, so the later move and release must not seek.
  setState(StateFlag.Paused);
  const { calls } = vi.mocked(host.api.seekTo).mock;
  const count = calls.length;
  mouse('mousemove', 300, 0, document.body);
  mouse('mouseup', 300, 0, document.body);
  expect(calls).toHaveLength(count);
});

test('a marker takes the pointer to its place', () => {
  const options = { id: 'chapter', style: 'zvp-chapter-marker', visible: true, tooltip: 'Second half' };
  const range = new CueRange(300_000, 300_000, options);
  application.events.raiseInternalEvent('cuerangesadded', [range]);
  const marker = slider.querySelector('.zvp-chapter-marker')!;
  mouse('mouseover', 302, 0, marker);
  // The pointer is at 302, but over the marker the marker's own time and position count.
  const place = { markerText: 'Second half', time: '5:00', x: 300 };
  expect(showSeekTooltip).toHaveBeenLastCalledWith(expect.objectContaining(place));
  // All events of a touch go to the marker, wherever the finger is.
  marker.setAttribute('style', `position: fixed; left: ${BAR_LEFT + 298}px; width: 5px`);
  const touch = (type: string, x: number) => {
    const changedTouches = [new Touch({ identifier: 1, target: marker, clientX: BAR_LEFT + x, pageX: BAR_LEFT + x })];
    marker.dispatchEvent(new TouchEvent(type, { bubbles: true, cancelable: true, changedTouches }));
    return getKnobX();
  };
  // Near the marker the knob stays at 300; farther away it follows the finger.
  expect([touch('touchstart', 302), touch('touchmove', 304), touch('touchmove', 400)]).toEqual([300, 300, 400]);
  touch('touchend', 400);
  // Removal needs the same range object that was added, not just an equal id.
  application.events.raiseInternalEvent('cuerangesremoved', [range]);
  expect(marker.isConnected).toBe(false);
});

test('live streams tell how far behind their head a place is', () => {
  const videoData = application.players.getVideoData();
  Object.assign(videoData, { videoId: 'a', isLivePlayback: true, isLiveDvr: true });
  application.events.raiseInternalEvent('videodatachange', 'newdata', videoData);
  mouse('mouseover', 535);
  // 535 is 65 seconds before the seekable end at 600.
  expect(showSeekTooltip).toHaveBeenLastCalledWith(expect.objectContaining({ time: '-1:05' }));
});

test('keys seek; the arrows to the side are left to the player', () => {
  const press = (keyCode: number) => {
    const event = new KeyboardEvent('keydown', { keyCode, bubbles: true, cancelable: true });
    slider.dispatchEvent(event);
    return event.defaultPrevented;
  };
  // The codes are Page Up, Page Down, the arrows up and down, End, Home, and last the left arrow,
  // whose default action the bar must not prevent.
  expect([33, 34, 38, 40, 35, 36, 37].map(press)).toEqual([true, true, true, true, true, true, false]);
  expect(vi.mocked(host.api.seekBy).mock.calls).toEqual([[60], [-60], [5], [-5]]);
  expect(vi.mocked(host.api.seekTo).mock.calls).toEqual([[Number.POSITIVE_INFINITY], [0]]);
});

test('a clip limits what is drawn until somebody leaves it', () => {
  const videoData = application.players.getVideoData();
  Object.assign(videoData, { videoId: 'a', clipStart: 60, clipEnd: 300 });
  application.events.raiseInternalEvent('videodatachange', 'newdata', videoData);
  const getLeft = () => new DOMMatrix(bar.namedElements['zvp-play-progress'].style.transform).e;
  const clipClasses = 'zvp-clip-start-enabled zvp-clip-end-enabled';
  expect([getLeft(), bar.element.className]).toEqual([60, `zvp-progress-bar-container ${clipClasses}`]);
  // One second after the clip's end, the bar drops both limits and draws from 0 again.
  progress.current = 301;
  bar.refreshProgressBar();
  expect([getLeft(), bar.element.className]).toEqual([0, 'zvp-progress-bar-container']);
});

// Zooming needs at least 3600 seconds, so the first bar keeps its factor of 1. The second has 10
// seconds per pixel; the pointer rises by 50 pixels, more than the full pull of 40, which gives 1
// + 1 * (10 - 1) = 10.
test.each([
  [3599, 1, ''],
  [6000, 10, 'zvp-drag zvp-pull-ui zvp-pulling'],
])('dragged upwards, a bar of %s s zooms by %s', async (seconds, factor, classes) => {
  progress.seekableEnd = seconds;
  bar.refreshProgressBar();
  mouse('mouseover', 300, 200);
  mouse('mousedown', 300, 200);
  mouse('mousemove', 300, 150, document.body);
  const { geometry } = bar;
  expect(geometry.zoomFactor).toBe(factor);
  expect(bar.element.className).toContain(classes);
  expect(bar.geometry.pointerTime).toBeCloseTo(seconds / 2);
  // The middle of the video stays under the pointer. In the zoomed bar that is 0.5 * 6000 - 2700
  // hidden pixels = 300.
  expect([geometry.getPosition(0.5), getKnobX()]).toEqual([300, 300]);

  // The mocked `seekTo` moves nothing, so the reached time is set by hand before the release.
  progress.current = seconds / 2;
  mouse('mouseup', 300, 150, document.body);
  // The bar need not be back at its normal size at once, hence the wait.
  await vi.waitFor(() => expect([geometry.zoomFactor, geometry.zoomOffset]).toEqual([1, 0]));
});

test('a zoomed bar scrolls at its end, and tells the time that comes under the pointer', async () => {
  progress.seekableEnd = 6000;
  bar.refreshProgressBar();
  mouse('mouseover', 300, 200);
  mouse('mousedown', 300, 200);
  // Zooms in around the middle, with 2700 of at most 5400 pixels hidden at the left, so there is
  // room to scroll on.
  mouse('mousemove', 300, 150, document.body);
  mouse('mousemove', 600, 150, document.body);
  const getTime = () => showSeekTooltip.mock.lastCall![0].seconds;
  const time = getTime();
  // No further event is sent: the time grows under a pointer that stands still.
  await vi.waitFor(() => expect(getTime()).toBeGreaterThan(time));
  mouse('mouseup', 600, 150, document.body);
});
