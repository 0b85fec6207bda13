/*
 * Builds small streams and requests with known sizes and times, from bytes put together in memory.
 * A file stream can have its index and init data parsed at once, so that its segments are known
 * without a fetch, while a live stream gets no such data here. Segment infos taken from a stream
 * can then be wrapped into requests.
 */
import { AudioInfo, MediaFormat, VideoInfo } from '../media/media-format';
import { ManifestlessRepresentation } from '../media/representations/manifestless';
import { SegmentBaseRepresentation } from '../media/representations/single-file';
import type { SegmentRequestInfo } from '../media/segment-request-info';
import { byteRangeFromLength } from '../media/segments/byte-range';
import { FragmentType } from '../media/segments/fragment-info';
import { box, makeChunk, testUrl, uints } from '../media/test-bytes';
import { BandwidthEstimator, BandwidthEstimatorPolicy } from './bandwidth/bandwidth-estimator';
import { RequestTiming } from './bandwidth/request-timing';
import type { LoaderPolicy } from './loader-policy';
import { HostStatsMap } from './requests/host-stats';
import { SegmentRequest } from './requests/segment-request';

/** The format of all test streams but `makeAudioStream`. */
const makeFormat = () => new MediaFormat('137', 'video/mp4', { byteRate: 200, video: new VideoInfo(1920, 1080) });

/**
 * Makes a stream that is one file: 100 bytes of init segment, 80 of index, then four segments of 1000 bytes and 5 s.
 * The index counts 10 ticks a second, the media 100.
 */
export function makeFileStream(isIndexed = true, format = makeFormat()): SegmentBaseRepresentation {
  const init = byteRangeFromLength(0, 100);
  const index = byteRangeFromLength(100, 80);
  // The total size is 100 + 80 + 4 × 1000 = 4180 bytes, so it must change together with the ranges
  // above and the sizes in `makeIndexBytes`.
  const file = new SegmentBaseRepresentation(testUrl(), format, init, index, 4180, Number.NaN);
  if (isIndexed) {
    file.processHeaderChunk(makeChunk(file, makeIndexBytes(), FragmentType.Index));
    // In a version 0 `mvhd`, the timescale follows the version word and two dates, so 100 has to
    // come fourth.
    file.processHeaderChunk(makeChunk(file, box('moov', box('mvhd', uints(0, 0, 0, 100))), FragmentType.Init));
  }
  return file;
}

export const makeAudioStream = () =>
  makeFileStream(true, new MediaFormat('140', 'audio/mp4', { byteRate: 200, audio: new AudioInfo() }));

export function makeIndexBytes(): Uint8Array {
  // Size in bytes, then duration in ticks: 50 ticks at 10 a second are 5 s.
  const segment = [1000, 50, 0];
  // The 4 is the number of entries and must match the segments spread after it.
  return box('sidx', uints(0, 1, 10, 0, 0, 4, ...segment, ...segment, ...segment, ...segment));
}

export const makeLiveStream = () => new ManifestlessRepresentation(testUrl(), makeFormat(), 2);

export function makeRequest(
  info: SegmentRequestInfo,
  policy: LoaderPolicy,
  hosts = new HostStatsMap(),
): SegmentRequest {
  // Each request gets its own estimator, so bandwidth measurements don't carry over between
  // requests.
  const estimator = new BandwidthEstimator(new BandwidthEstimatorPolicy());
  const bytes = info.getExpectedBytes();
  // The callback gives 100 less than the expected size, such as 900 for 1000 bytes, but a negative
  // number below 100.
  return new SegmentRequest(policy, info, new RequestTiming(estimator, bytes, () => bytes - 100, info), hosts);
}
