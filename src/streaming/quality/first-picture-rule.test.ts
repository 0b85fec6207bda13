import { expect, test, vi } from 'vitest';
import type { MediaFormat } from '../../media/media-format';
import type { LoaderContext } from '../loader-context';
import { FirstPictureRule } from './first-picture-rule';
import type { SegmentRestart } from './segment-restart';

const [lower, requested] = [500, 1000].map((byteRate) => ({ byteRate }) as MediaFormat);
/** The first segments are smaller than the rest. */
const index = { hasSegments: () => true, getPeakByteRate: () => 800 };

test.each([
  ['stays at the start if the network is fast enough for the first segments', 0, 900, 0],
  ['is replaced at the start if the network is too slow', 0, 700, 1],
  ['is replaced after a seek even if the network is fast enough for the first segments', 30, 900, 1],
])('the requested picture %s', (_, currentTime, byteRate, restarts) => {
  const beginAnew = vi.fn();
  const loader = {
    currentTime,
    videoTrack: { requests: [{ info: { fragments: [{ stream: { info: requested, index } }] } }] },
    requestSizer: { playbackRate: 1 },
    bandwidthEstimator: { arrivals: { getByteRate: () => byteRate, getCapacity: () => byteRate }, restartAt: () => {} },
    formatSelector: {
      targetVideo: { info: requested },
      isCarriedBy: (rate: number, format: MediaFormat, needed = format.byteRate) => needed <= rate,
      findFormatBelow: () => lower,
      switchTo: () => {},
    },
  };
  const restart = { isQuicker: () => true, beginAnew };
  new FirstPictureRule(loader as unknown as LoaderContext, restart as unknown as SegmentRestart).apply();
  expect(beginAnew).toHaveBeenCalledTimes(restarts);
});
