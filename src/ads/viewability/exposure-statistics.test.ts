/*
 * Checks `ViewabilityStats` with made-up states and durations instead of a real page. `state`
 * builds one moment and `watch` plays a sequence of them into fresh statistics, whose timers, runs
 * and ranges are then compared with sums done by hand. The last test calls `update` directly,
 * because it needs playback positions.
 */
import { expect, test } from 'vitest';
import type { VideoExposureState } from './exposure-states';
import { ViewabilityStats } from './exposure-statistics';

/**
 * By default audible, on a visible page and playing. A `mediaTime` of -1 keeps the bitmaps of
 * seconds untouched.
 */
const state = (exposure: number, more: Partial<VideoExposureState> = {}): VideoExposureState => ({
  exposure,
  hidden: false,
  background: 0,
  screenShare: exposure / 2,
  fullscreen: false,
  volume: 1,
  paused: false,
  mediaTime: -1,
  ...more,
});

/** Each step is a state, and the time for which it lasts. */
function watch(...steps: [shown: VideoExposureState, milliseconds: number][]): ViewabilityStats {
  const stats = new ViewabilityStats();
  steps.forEach(([shown, milliseconds], index) => {
    // The time counts for the step that just ended, and the following step is the new state. The
    // last step has no successor and is followed by itself.
    stats.update(milliseconds, steps[index + 1]?.[0] ?? shown, shown, false, true);
  });
  return stats;
}

test('time counts for what held during it, in bands and in runs without a break', () => {
  const stats = watch([state(1), 1000], [state(0.6), 250], [state(0.2), 500], [state(0), 400], [state(0.8), 900]);
  expect(stats.exposureTimers.bandTimes()).toEqual([1000, 900, 250, 0, 500]);
  // For the lowest threshold, 1000 + 250 + 500 = 1750, until the step with exposure 0 breaks the
  // run.
  expect(stats.exposureTimers.longestRuns()).toEqual([1000, 1000, 1250, 1250, 1750]);
  expect(stats.measuredTimer.total).toBe(3050);
  // 1000 + 900, from the steps at 1 and 0.8. The 250 ms at 0.6 itself aren't included.
  expect(stats.exposureTimers.sinceReportAt(0.6)).toBe(1900);
  expect(stats.exposureTimers.totalAt(1.5)).toBe(0);
});

// Both limits are inclusive: exposure 0.5 for 2000 ms suffices. Only the longest run counts, so
// 1500 + 1500 with a break of 10 ms stays at 1500.
test.each<[string, boolean, [VideoExposureState, number][]]>([
  ['two seconds of half the ad', true, [[state(0.5), 2000]]],
  ['a little less time', false, [[state(0.5), 1999]]],
  ['a little less of the ad', false, [[state(0.49), 5000]]],
  [
    'two seconds in pieces',
    false,
    [
      [state(1), 1500],
      [state(0.3), 10],
      [state(1), 1500],
    ],
  ],
  [
    'a tab that was hidden in between',
    false,
    [
      [state(1), 1500],
      [state(0, { hidden: true }), 10],
      [state(1), 1500],
    ],
  ],
])('%s is a view: %s', (_, isViewable, steps) => {
  expect(watch(...steps).isViewable()).toBe(isViewable);
});

test('silence, pauses and doubts', () => {
  const silent = state(1, { volume: 0.05 });
  const stats = watch([state(1), 300], [silent, 200], [state(0.2), 100], [state(0.2), 100]);
  // Time is audible only if both ends are, so the first 300 ms, which end in silence, don't count.
  // That leaves 100 + 100.
  expect(stats.audibleTimer.total).toBe(200);
  expect(stats.audibleUnseenTimer.longestRun).toBe(200);
  expect([stats.volume.minimum, stats.volume.maximum]).toEqual([0.05, 1]);

  stats.update(5000, state(0, { paused: true }), state(1), false, true);
  // The paused update is dropped entirely: the total stays 300 + 200 + 100 + 100, and exposure 0
  // doesn't become the minimum.
  expect([stats.measuredTimer.total, stats.exposure.minimum]).toEqual([700, 0.2]);

  const careful = new ViewabilityStats();
  careful.update(1000, state(0.2), state(1), true, true);
  // With `wasVisible`, the lower exposure of both states counts, here 0.2.
  expect(careful.exposureTimers.cumulativeTimes()).toEqual([0, 0, 0, 0, 1000]);
});

test('a second of the video was seen only if it was seen at each look', () => {
  const stats = new ViewabilityStats();
  const looks: [exposure: number, mediaTime: number][] = [
    [1, 100],
    [1, 1100],
    [0, 1300],
    [1, 1500],
    [0.6, 31_000],
    [1, 32_500],
  ];
  for (const [exposure, mediaTime] of looks) {
    stats.update(200, state(exposure, { mediaTime }), state(1), false, true);
  }
  // Bits 0, 1 and 31 give 1 + 2 + 2 ** 31. Position 32,500 is in second 32, beyond the bitmap.
  expect(stats.visibleSeconds.getSeen()).toBe(2 ** 31 + 3);
  // Second 1 is missing: the look at 1300 cleared it, and the one at 1500 can't restore it.
  expect(stats.visibleSeconds.getValue()).toBe(2 ** 31 + 1);
  expect(stats.fullyVisibleSeconds.getValue()).toBe(1);
});
