/*
 * Checks which ad file is picked by bitrate, delivery and type. Each file's address is built from
 * its two bitrates, so an expected '800-1200' names the winner by its range.
 */
import { expect, test } from 'vitest';
import type { MediaFile } from '../model/creatives';
import { selectAdMediaFile } from './media-file-selection';

const file = (minBitrate: number, maxBitrate: number, changes?: Partial<MediaFile>): MediaFile => ({
  url: `${minBitrate}-${maxBitrate}`,
  delivery: 'progressive',
  mimeType: 'video/mp4',
  minBitrate,
  maxBitrate,
  width: 640,
  height: 360,
  ...changes,
});

// These results assume a target of 1000. In the third case two files start at 1200, and the higher
// maximum, 2500, breaks the tie.
test.each<[string, MediaFile[], string | undefined]>([
  ['in range', [file(400, 600), file(800, 1200), file(1500, 1500)], '800-1200'],
  ['the highest below', [file(300, 300), file(700, 700), file(1500, 1500)], '700-700'],
  ['the lowest above', [file(1500, 1500), file(1200, 1500), file(1200, 2500)], '1200-2500'],
  ['streamed as a plain file', [file(1000, 1000, { delivery: 'streaming' })], undefined],
  ['a stream', [file(0, 0, { delivery: 'streaming', mimeType: 'application/x-mpegURL' })], '0-0'],
  ['of another type', [file(1000, 1000, { mimeType: 'video/webm' })], undefined],
])('%s', (_, files, url) => {
  // The capitals show that types are compared without regard to case.
  const mimeTypes = ['VIDEO/MP4', 'application/x-mpegURL'];
  expect(selectAdMediaFile(files, -1, mimeTypes)?.url).toBe(url);
});
