/*
 * Feeds `StallDetector` series of positions, times in milliseconds and amounts buffered ahead, and
 * checks which step counts as a stall. The detector remembers earlier steps, so their order
 * matters.
 */
import { expect, test } from 'vitest';
import { StallDetector } from './stall-detector';

test.each<[string, [position: number, ms: number, ahead: number][], boolean]>([
  [
    'a short stop',
    [
      [10, 0, 0.5],
      [10, 1400, 0.5],
    ],
    false,
  ],
  [
    'a long stop',
    [
      [10, 0, 0.5],
      [10, 1600, 0.5],
    ],
    true,
  ],
  [
    'a stop on a drained buffer',
    [
      [10, 0, 3],
      [10, 500, 0.5],
    ],
    true,
  ],
  [
    'a stop with a full buffer',
    [
      [10, 0, 3],
      [10, 500, 2],
    ],
    false,
  ],
  [
    'no start yet',
    [
      [0, 0, 0],
      [0, 9000, 0],
    ],
    false,
  ],
])('%s', (_, steps, isStalled) => {
  const detector = new StallDetector();
  const answers = steps.map((step) => detector.isPlaybackStalled(...step));
  // The first step only sets the scene and must give false in each row.
  expect(answers).toEqual([false, isStalled]);
});

test('the target of a seek is no stall until playback has left it', () => {
  const detector = new StallDetector();
  detector.onSeek(30);
  expect(detector.isPlaybackStalled(30, 5000, 0)).toBe(false);
  expect(detector.isPlaybackStalled(30, 9000, 0)).toBe(false);
  expect(detector.isNearStallPosition(30.2)).toBe(true);
  expect(detector.isPlaybackStalled(30.2, 9100, 0)).toBe(false);
  // Playback left the target at 9100, so it has now stood still at 30.2 for 1900 ms.
  expect(detector.isPlaybackStalled(30.2, 11000, 0)).toBe(true);
  expect([30.2, 35.2, 20].some((position) => detector.isNearStallPosition(position))).toBe(false);
});

test('a seek into the last second may take a moment to play on, whatever lay ahead before', () => {
  const detector = new StallDetector();
  detector.isPlaybackStalled(10, 0, 3);
  detector.onSeek(59);
  const steps: [number, number][] = [
    [59, 1000],
    [59.01, 1100],
    [59.01, 2400],
    [59.01, 2700],
  ];
  // Time counts from the move to 59.01 at 1100: 1300 ms are no stall yet, 1600 ms are. The 3 that
  // lay ahead before the seek must not make 0.9 look like a drained buffer.
  const answers = steps.map(([position, ms]) => detector.isPlaybackStalled(position, ms, 0.9));
  expect(answers).toEqual([false, false, false, true]);
});
