import { expect, test, vi } from 'vitest';
import type { MediaFormat } from '../../media/media-format';
import type { LoaderContext } from '../loader-context';
import { FirstPictureRule } from './first-picture-rule';
import type { SegmentRestart } from './segment-restart';

const [lower, requested] = [500, 1000].map((byteRate) => ({ byteRate }) as MediaFormat);

/** Of the requested segment, 1000 bytes are missing. A lower one has as many bytes as its format sends in a second. */
test.each([
  { begunEnd: 0, byteRate: 900, restarts: 1 },
  { begunEnd: 0.04, byteRate: 900, restarts: 0 },
  { begunEnd: 0.04, byteRate: 600, restarts: 1 },
])('a picture of $begunEnd s at $byteRate bytes a second is replaced $restarts times', (row) => {
  const { begunEnd, byteRate, restarts } = row;
  const switchTo = vi.fn();
  const beginAnew = vi.fn();
  const loader = {
    currentTime: 0,
    videoTrack: {
      buffered: { begunEnd },
      requests: [{ info: { fragments: [{ stream: { info: requested } }] } }],
    },
    requestSizer: { playbackRate: 1 },
    bandwidthEstimator: { arrivals: { getByteRate: () => byteRate, getCapacity: () => byteRate }, restartAt: () => {} },
    formatSelector: {
      targetVideo: { info: requested },
      isCarriedBy: () => false,
      findFormatBelow: () => lower,
      switchTo,
    },
  };
  const restart = {
    isQuicker: (format: MediaFormat, savedBytes: number) => 1000 > format.byteRate + savedBytes,
    beginAnew,
  };
  new FirstPictureRule(loader as unknown as LoaderContext, restart as unknown as SegmentRestart).apply();
  expect(switchTo).toHaveBeenCalledWith(lower);
  expect(beginAnew).toHaveBeenCalledTimes(restarts);
});
