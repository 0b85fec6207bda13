/*
 * Runs FirstPictureRule on a hand-made loader whose requested format needs 1000 bytes per second,
 * with one of 500 below it. The table varies the playback time, the network's rate and whether the
 * stream is live. The outcome is read from the number of calls to beginAnew.
 */
import { expect, test, vi } from 'vitest';
import type { MediaFormat } from '../../media/media-format';
import type { LoaderContext } from '../loader-context';
import { FirstPictureRule } from './first-picture-rule';
import type { SegmentRestart } from './segment-restart';

/**
 * The higher rate exceeds each network rate in the table, so by its declared rate alone the
 * requested format would never fit.
 */
const [lower, requested] = [500, 1000].map((byteRate) => ({ byteRate }) as MediaFormat);
/** The first segments are smaller than the rest. */
const index = { hasSegments: () => true, getPeakByteRate: () => 800 };

test.each([
  ['stays at the start if the network is fast enough for the first segments', 0, 900, false, 0],
  ['is replaced at the start if the network is too slow', 0, 700, false, 1],
  ['is replaced after a seek even if the network is fast enough for the first segments', 30, 900, false, 1],
  ['stays in a live stream if the network may bring its first segment soon', 30, 700, true, 0],
  ['is replaced in a live stream if the network is far too slow', 30, 400, true, 1],
])('the requested picture %s', (_, currentTime, byteRate, isLive, restarts) => {
  const beginAnew = vi.fn();
  const loader = {
    currentTime,
    videoTrack: {
      requests: [
        { info: { fragments: [{ length: 4000, stream: { info: requested, index } }] }, timing: { bytesLoaded: 0 } },
      ],
    },
    requestSizer: { playbackRate: 1 },
    bandwidthEstimator: { arrivals: { getByteRate: () => byteRate, getCapacity: () => byteRate }, restartAt: () => {} },
    formatSelector: {
      targetVideo: { info: requested },
      // With 900 available, a need of 800 is carried, but the default need of 1000 is not.
      isCarriedBy: (rate: number, format: MediaFormat, needed = format.byteRate) => needed <= rate,
      // Lies between the rates of the two live rows, 400 and 700.
      getLiveStartByteRate: () => (isLive ? 450 : 0),
      findFormatBelow: () => lower,
      switchTo: () => {},
    },
  };
  const restart = { isQuicker: () => true, beginAnew };
  new FirstPictureRule(loader as unknown as LoaderContext, restart as unknown as SegmentRestart).apply();
  expect(beginAnew).toHaveBeenCalledTimes(restarts);
});
