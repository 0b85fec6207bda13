import { expect, test } from 'vitest';
import type { MediaFormat } from '../../media/media-format';
import type { LoaderContext } from '../loader-context';
import { FirstPictureRule } from './first-picture-rule';
import type { SegmentRestart } from './segment-restart';

const formats = [100, 500, 1000].map((byteRate) => ({ byteRate }) as MediaFormat);
const [, lower, requested] = formats;

/** Of the requested segment, 1000 bytes are missing. A lower one has as many bytes as its format sends in a second. */
test.each([
  { bufferedSeconds: 0, byteRate: 900, chosen: lower },
  { bufferedSeconds: 0.04, byteRate: 900, chosen: undefined },
  { bufferedSeconds: 0.04, byteRate: 600, chosen: lower },
])('with $bufferedSeconds s buffered and $byteRate bytes a second', ({ bufferedSeconds, byteRate, chosen }) => {
  let result: MediaFormat | undefined;
  const loader = {
    currentTime: 0,
    videoTrack: {
      buffered: { getSecondsAfter: () => bufferedSeconds },
      requests: [{ info: { fragments: [{ stream: { info: requested } }] } }],
    },
    requestSizer: { playbackRate: 1 },
    bandwidthEstimator: { arrivals: { getByteRate: () => byteRate, getCapacity: () => byteRate }, restartAt: () => {} },
    formatSelector: {
      targetVideo: { info: requested },
      isCarriedBy: () => false,
      findFormatBelow: (format: MediaFormat) => formats[formats.indexOf(format) - 1],
      switchTo: (format: MediaFormat) => {
        result = format;
      },
    },
  };
  const restart = {
    isQuicker: (format: MediaFormat, savedBytes: number) => 1000 > format.byteRate + savedBytes,
    beginAnew: () => {},
  };
  new FirstPictureRule(loader as unknown as LoaderContext, restart as unknown as SegmentRestart).apply();
  expect(result).toBe(chosen);
});
