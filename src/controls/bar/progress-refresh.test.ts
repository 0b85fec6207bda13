/*
 * Checks how often `ProgressRefresh` draws while simulated time passes. `watch` builds one for a
 * video of the given length and state, and `countRefreshes` then lets frames and player reports go
 * by. Each refresh calls `updateTimeDisplay` once, so the calls of this mock are the count of
 * drawings.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { EventPublisher } from '../../base/events/event-publisher';
import { SeekRange } from '../../base/values/seek-range';
import { FakeApplication } from '../../player/app/fake-application';
import { PlayerState, PlayerStateChange, StateFlag } from '../../player/state/player-state';
import type { ControlsHost } from '../controls-host';
import { makeFakeHost } from '../fake-host';
import type { ProgressBar } from '../progress/progress-bar';
import { ProgressRefresh } from './progress-refresh';
import type { TimeDisplay } from './time-display';

const FRAME_MS = 16;

let application: FakeApplication;
let refresh: ProgressRefresh;
let autohide: EventPublisher & { activityFlags: number };
const updateTimeDisplay = vi.fn();

beforeEach(() => {
  vi.useFakeTimers();
  // With this ratio and a bar of 640 pixels, half a pixel takes 1000 / (2 * 640) = 0.78 ms per
  // second of video. The expected counts rest on this.
  vi.spyOn(window, 'devicePixelRatio', 'get').mockReturnValue(1);
  application = new FakeApplication();
  autohide = Object.assign(new EventPublisher(), { activityFlags: 1 });
});

afterEach(() => {
  refresh.dispose();
  application.dispose();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

function watch(seconds: number, stateFlags: number): void {
  application.players.mainPlayer.states.state = new PlayerState(stateFlags);
  const progressBar = { range: new SeekRange(0, seconds), width: 640, refreshProgressBar: vi.fn() };
  const host = Object.assign(makeFakeHost(application), { autohide }) as unknown as ControlsHost;
  const timeDisplay = { updateTimeDisplay } as unknown as TimeDisplay;
  refresh = new ProgressRefresh(host, progressBar as unknown as ProgressBar, timeDisplay);
  refresh.update();
}

/** Returns how often everything is drawn during ten frames and two reports of the player. */
function countRefreshes(): number {
  // Forgets the drawing that `update` made at once.
  updateTimeDisplay.mockClear();
  vi.advanceTimersByTime(10 * FRAME_MS);
  for (let i = 0; i < 2; i++) application.events.raiseInternalEvent('progresssync');
  return updateTimeDisplay.mock.calls.length;
}

// Half a pixel takes 7.8 ms for 10 seconds of video, so each frame draws. For 60 seconds it takes
// 47 ms, just less than three frames. For 600 seconds it takes 469 ms, more than the limit of 300,
// so only the two reports draw.
test.each([
  { title: 'a short video that plays', seconds: 10, flags: StateFlag.Playing, count: 10 },
  { title: 'one whose play head moves in every third frame', seconds: 60, flags: StateFlag.Playing, count: 3 },
  { title: 'a long one, whose play head hardly moves', seconds: 600, flags: StateFlag.Playing, count: 2 },
  { title: 'a paused one', seconds: 300, flags: StateFlag.Paused, count: 2 },
])('$title is drawn $count times', ({ seconds, flags, count }) => {
  watch(seconds, flags);
  expect(countRefreshes()).toBe(count);
});

test('a drawing that takes long holds up the next one hardly longer than the player reports', () => {
  watch(10, StateFlag.Playing);
  // The drawing seems to take 50 ms. The wait would be 40 * 50² = 100,000 ms, but is cut to 300.
  vi.spyOn(performance, 'now').mockReturnValueOnce(0).mockReturnValueOnce(50);
  vi.advanceTimersByTime(2 * FRAME_MS);
  updateTimeDisplay.mockClear();
  vi.advanceTimersByTime(250);
  expect(updateTimeDisplay).not.toHaveBeenCalled();
  vi.advanceTimersByTime(100);
  expect(updateTimeDisplay).toHaveBeenCalled();
});

test('hidden controls are drawn every few seconds until they come back', () => {
  watch(10, StateFlag.Playing);
  autohide.activityFlags = 0;
  autohide.publish('autohideupdate', true);
  expect(countRefreshes()).toBe(1);
  vi.advanceTimersByTime(4000);
  const paused = new PlayerState(StateFlag.Paused);
  // Less than five seconds have passed since the last drawing, so nothing is drawn yet. The event
  // leaves the player's own state playing, which is why frames are drawn again at the end.
  application.events.raiseInternalEvent('presentingplayerstatechange', new PlayerStateChange(paused, paused));
  expect(countRefreshes()).toBe(0);
  autohide.activityFlags = 1;
  autohide.publish('autohideupdate', false);
  expect(updateTimeDisplay).toHaveBeenCalledTimes(1);
  expect(countRefreshes()).toBe(10);
});
