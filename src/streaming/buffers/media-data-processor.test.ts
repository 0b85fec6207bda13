/*
 * Sends MP4 data, built box by box, through the two processors and reads the resulting times and
 * durations back from their output. The helpers build segments that count 1000 ticks per second,
 * and setUp provides a processor with a log of its events and a function that feeds it numbered
 * segments, whole or in pieces. The order of feeding matters, since a processor remembers where
 * the last segment ended and where earlier ones began. Tests about drift use two setups, one of
 * which acts as the audio and is linked to the video through peerProcessor.
 */
import { describe, expect, test } from 'vitest';
import { findAllMp4Boxes, getBaseMediaDecodeTime } from '../../media/mp4/box-reader';
import { Mp4BoxType } from '../../media/mp4/box-types';
import { getTrafDuration } from '../../media/mp4/track-fragment';
import { SegmentRequestInfo } from '../../media/segment-request-info';
import { FragmentInfo, FragmentType } from '../../media/segments/fragment-info';
import { MediaChunk } from '../../media/segments/media-chunk';
import { SegmentRecord } from '../../media/segments/segment-index';
import { box, bytes, uint, uints, viewOf } from '../../media/test-bytes';
import { LoaderPolicy } from '../loader-policy';
import { ResponseSlicer } from '../requests/response-slicer';
import { makeFileStream, makeLiveStream, makeRequest } from '../test-streams';
import { Fmp4TimestampProcessor, joinBytes } from './fmp4-timestamp-processor';
import { MediaDataProcessor } from './media-data-processor';

/** Makes a segment of two samples, which last `ticks` each. A second has 1000 ticks. */
function makeSegment(ticks: number, time: number, metadata = ''): Uint8Array {
  // Four numbers for each sample, as the flags 0xf01 of the trun require: duration, size, flags
  // and composition offset. The two sizes of 10 add up to the 20 bytes in the mdat.
  const samples = uints(ticks, 10, 0, 0, ticks, 10, 0, 0);
  const traf = [
    box('tfhd', uints(0x20000, 1)),
    box('tfdt', uints(0, time)),
    box('trun', uints(0xf01, 2, 100), samples),
  ];
  // Without metadata there is no emsg at all, and the segment begins with its sidx.
  const emsg = metadata ? box('emsg', uint(0), 0, 0, new Uint8Array(16), `${metadata}\r\n\r\n`) : bytes();
  const sidx = box('sidx', uints(0, 1, 1000, 0, 0, 1, 500, 2 * ticks, 0));
  return bytes(
    emsg,
    sidx,
    box('moof', box('mfhd', uints(0, 1)), box('traf', ...traf)),
    box('mdat', new Uint8Array(20)),
  );
}

/**
 * Measures only the first fragment. Two fragments with samples of 505 ticks therefore give 1010,
 * not 2020.
 */
const readDuration = (chunk: MediaChunk) =>
  getTrafDuration(findAllMp4Boxes(chunk.getChunkDataView(), Mp4BoxType.traf)[0], 1);

const readTimes = (data: Uint8Array) =>
  findAllMp4Boxes(viewOf(data), Mp4BoxType.tfdt).map((tfdt) => getBaseMediaDecodeTime(tfdt));

/** Like `makeSegment`, but the durations of the samples stand only in the stream's header. */
function makeBareSegment(time: number): Uint8Array {
  // The trun has no flags, so it holds nothing but the count of 2 samples. As the sidx below gives
  // a duration of 0, the length can only come from the 1000 ticks in the trex of the header.
  const traf = box('traf', box('tfhd', uints(0x20000, 1)), box('tfdt', uints(0, time)), box('trun', uints(0, 2)));
  return bytes(box('sidx', uints(0, 1, 1000, 0, 0, 1, 500, 0, 0)), box('moof', traf), box('mdat', 1, 2));
}

const header = box('moov', box('mvex', box('trex', uints(0, 1, 1, 1000, 0, 0))));

test.each([
  ['segments that tell their durations', bytes(makeSegment(1000, 7), makeSegment(1000, 8))],
  ['segments that leave them to the header', bytes(header, makeBareSegment(7), makeBareSegment(8))],
])('decode times of %s are rewritten wherever the data is cut', (_, stream) => {
  // Tries each position, so that sizes, box types and decode times also get split in the middle.
  for (let cut = 1; cut < stream.length; cut++) {
    const processor = new Fmp4TimestampProcessor(new LoaderPolicy(), (timestamp) => timestamp);
    processor.pendingStart = 50;
    const outputs = [stream.slice(0, cut), stream.slice(cut)].map((part) => {
      processor.process(part);
      const { buffer, start, length } = processor.takeOutput(0) ?? { buffer: new Uint8Array(0), start: 0, length: 0 };
      return buffer.subarray(start, start + length);
    });
    const result = joinBytes(...outputs);
    // The pending start of 50 seconds replaces the 7 in the first fragment by 50,000 ticks. Two
    // samples of 1000 ticks put the second fragment at 52,000, and whatever follows at 54 seconds.
    expect([result.length, readTimes(result)], `cut at ${cut}`).toEqual([stream.length, [50_000, 52_000]]);
    expect([processor.isInsideBox(), processor.getNextDecodeTime()]).toEqual([false, 54]);
  }
});

describe('MediaDataProcessor', () => {
  /**
   * Makes a processor, and records its events. `announced` and `getStart`: how many seconds each segment lasts, and
   * when it begins, according to its request.
   */
  function setUp(settings: Partial<LoaderPolicy> = {}, announced = 2, getStart = (n: number) => 2 * n) {
    const stream = makeLiveStream();
    const policy = Object.assign(new LoaderPolicy(), settings);
    const expectedStarts: (number | undefined)[] = [];
    // Returns the timestamp unchanged, so the output shows the very times that were passed in, and
    // notes which start the processor expected.
    const processor = new MediaDataProcessor(policy, (timestamp, _timescale, _n, expected) => {
      expectedStarts.push(expected);
      return timestamp;
    });
    const events: unknown[][] = [];
    for (const name of [
      'error',
      'timestamprewrite',
      'segmentinfo',
      'placeholderinfo',
      'placeholderrollback',
    ] as const) {
      processor.subscribe(name, (payload: unknown) => events.push([name, payload]));
    }
    processor.subscribe('cuepoint', (...args) => events.push(['cuepoint', ...args]));
    /** Passes one segment to the processor, in pieces that end at the bytes in `cuts`. */
    const feed = (n: number, data: Uint8Array, ...cuts: number[]) => {
      const whole = new FragmentInfo(FragmentType.Media, stream, null, n, getStart(n), announced, 0, data.length);
      const request = makeRequest(new SegmentRequestInfo([whole]), policy);
      // Each piece begins where the one before it ended. Without cuts, the whole segment arrives
      // as one piece. Only the last piece is marked as the end of the segment.
      [...cuts, data.length].forEach((end, i) => {
        const start = cuts[i - 1] ?? 0;
        const piece = whole.sliceFragmentInfo(start, end - start, end === data.length);
        processor.queueProcessedChunks(request, new MediaChunk(piece, data.slice(start, end)));
      });
      return request;
    };
    return { stream, processor, events, expectedStarts, feed };
  }

  test('segments follow one another without a gap until one is skipped', () => {
    const { processor, feed } = setUp({ trackAvSyncDrift: false });
    feed(5, makeSegment(990, 0));
    feed(6, makeSegment(1000, 0));
    feed(9, makeSegment(1000, 0));
    // Segment 5 starts at 2 * 5 = 10 seconds and lasts 1.98, so segment 6 starts at 11.98 instead
    // of the 12 that its request says. Segment 9 doesn't continue 6 and takes its own 18.
    expect(processor.output.map(({ buffer }) => readTimes(buffer)[0])).toEqual([10_000, 11_980, 18_000]);
  });

  test('the first segment of a live playback has its own time again when it is fetched again', () => {
    const { processor, feed } = setUp({ trackAvSyncDrift: false }, 0, () => 0);
    // All requests claim to start at 0 here, so only the step back from 6 to 5 shows the break.
    // Otherwise the second 5 would continue at 4000.
    for (const n of [5, 6, 5]) feed(n, makeSegment(1000, 0));
    expect(processor.output.map(({ buffer }) => readTimes(buffer)[0])).toEqual([0, 2000, 0]);
  });

  test('shrunk times are those of the media, not those that were guessed for the request', () => {
    const { processor, feed } = setUp({ trackAvSyncDrift: false, shrinkLiveTimestamps: true });
    feed(5, makeSegment(1000, 70_000));
    feed(6, makeSegment(1000, 72_000));
    expect(processor.output.map(({ buffer }) => readTimes(buffer)[0])).toEqual([70_000, 72_000]);
  });

  test('a live segment that comes a second time is expected in its old place', () => {
    const { expectedStarts, feed } = setUp({ trackAvSyncDrift: false, shrinkLiveTimestamps: true }, 0);
    feed(5, makeSegment(1000, 70_000));
    feed(6, makeSegment(1000, 72_000));
    feed(6, makeSegment(1000, 72_000));
    // Nothing is known before segment 5. Segment 6 follows it at 70 + 2 = 72. When 6 comes again,
    // its remembered start counts, not 74, where its first copy ended.
    expect(expectedStarts).toEqual([Number.NaN, 72, 72]);
  });

  test('video that ran ahead of its audio is slowed down', () => {
    const audio = setUp();
    const { processor, events, feed } = setUp();
    processor.peerProcessor = audio.processor;
    feed(0, makeSegment(1010, 0));
    feed(1, makeSegment(1005, 0));
    // The audio has received nothing, so its drift stays 0. The video runs 20 ms too long in
    // segment 0, which is still tolerated, and 10 ms in segment 1. The second segment makes up for
    // all 30: 2010 - 30 = 1980 ticks.
    expect(events).toEqual([
      ['timestamprewrite', { flaw: 'segDurMismatch', dts: '2010', seg: '1980' }],
      ['timestamprewrite', expect.objectContaining({ fds: '1.980', com: '30.000' })],
    ]);
    expect(readDuration(processor.output[1])).toBe(1980);
    // The first segment has corrected the drift, so nothing more is reported.
    feed(2, makeSegment(1000, 0));
    expect(events).toHaveLength(2);
  });

  test.each([
    ['is shortened', makeSegment(1010, 0), 2000],
    ['stays as it is if it has several fragments', bytes(makeSegment(505, 0), makeSegment(505, 0)), 1010],
    ['stays as it is if it is far too long', makeSegment(1200, 0), 2400],
  ])('a picture that would overlap the next one, which came first, %s', (_, data, ticks) => {
    const { processor, feed } = setUp();
    feed(6, makeSegment(1000, 0));
    // Segment 6 already begins at 12, and this one begins at 10. With samples of 1010 ticks it
    // would end at 12.02, so it loses 20 ticks. With 1200 it ends at 12.4, and an overlap of 0.4
    // seconds is more than the 0.3 that is still corrected.
    feed(5, data);
    expect(readDuration(processor.output[1])).toBe(ticks);
  });

  test('after a seek back to buffered segments, the next picture keeps its length though its sound comes later', () => {
    const audio = setUp();
    const video = setUp();
    video.processor.peerProcessor = audio.processor;
    for (const n of [6, 5]) for (const { feed } of [audio, video]) feed(n, makeSegment(1000, 0));
    // Going back from 6 to 5 has stored 14 as the start of segment 7, and the index ends at 12 + 2
    // = 14 as well, so the drift is 0. Measured from the marker's time of 0, the audio would seem
    // to have drifted by 14 seconds when the video arrives alone.
    for (const { processor, stream } of [audio, video]) {
      stream.index.addSegment(new SegmentRecord(6, 12, 2, Number.NaN, ''));
      // The next segment isn't listed yet, so it has neither a time nor a duration.
      processor.prepareFor(new FragmentInfo(FragmentType.Media, stream, null, 7, 0, 0, 0, 0));
    }
    video.feed(7, makeSegment(1000, 0));
    expect(readDuration(video.processor.output[2])).toBe(2000);
  });

  test('after a seek back to longer segments than announced, picture and sound stay together', () => {
    const audio = setUp();
    const video = setUp();
    video.processor.peerProcessor = audio.processor;
    // The first segments got their places before the seek, without those in front of them.
    for (const n of [20, 21, 22, 23, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23]) {
      // The audio goes first, because the video compares itself with the drift that the audio has
      // at that moment. Each audio segment adds 20 ms, so uncorrected video would be 40 ms behind
      // after two segments.
      audio.feed(n, makeSegment(1010, 0));
      video.feed(n, makeSegment(1000, 0));
      expect(Math.abs(video.processor.getNextMediaTime() - audio.processor.getNextMediaTime())).toBeLessThan(0.03);
    }
  });

  test('a picture that would fit its sound, but still overlap the next one a little, ends where that begins', () => {
    const audio = setUp();
    const video = setUp();
    video.processor.peerProcessor = audio.processor;
    for (const n of [9, 6, 7]) for (const { feed } of [audio, video]) feed(n, makeSegment(1020, 0));
    video.feed(8, makeSegment(1020, 0));
    // Segments 6 and 7 last 2.04 seconds each, so 8 begins at 16.08 and would end at 18.12. Taking
    // off the 40 ms by which it is ahead of the audio would still leave it at 18.08. It loses 0.12
    // seconds instead and ends at 18.
    expect(video.processor.getNextMediaTime()).toBeCloseTo(video.processor.getStartTime(9));
  });

  test.each([
    ['the duration of its index', 'mdat', [], 500],
    ['the duration of its index', 'mdat', [100], 500],
    ['the duration of its index', 'mdat', [60, 400], 500],
    ['none from it when it has several fragments', 'moof', [], 480],
  ])('a segment of a file gets %s: %s, cut at %j', (_, lastBox, cuts, ticks) => {
    const file = makeFileStream();
    const { processor } = setUp({ segmentAlignedAppends: true });
    const whole = file.buildRangeRequest(1, 1180, 1000);
    const fragment = makeSegment(240, 0);
    // Removes the mdat, 8 + 20 bytes, so that a larger one can fill the range up to byte 1000. In
    // the other case a second moof fills it, and the duration stays at 2 * 240 = 480 ticks.
    const data = lastBox === 'mdat' ? fragment.subarray(0, -28) : fragment;
    const slicer = new ResponseSlicer(whole.fragments);
    const padded = bytes(data, uint(1000 - data.length), lastBox, new Uint8Array(1000 - data.length - 8));
    [...cuts, 1000].forEach((end, i) => {
      slicer.addBlock(padded.slice(cuts[i - 1] ?? 0, end), end === 1000);
    });
    for (const slice of slicer.slices) processor.queueProcessedChunks(makeRequest(whole, new LoaderPolicy()), slice);
    expect(readDuration(processor.output[0])).toBe(ticks);
    // The output must still reach from byte 0 to byte 1000, even if the start of the fragment had
    // to wait for a later piece.
    const ends = processor.output.map(({ info }) => info.offset + info.length);
    expect([processor.output[0].info.offset, ends[ends.length - 1]]).toEqual([0, 1000]);
  });

  test('live metadata announces the segment, then its cue point', () => {
    const { events, feed, processor } = setUp({ streamingDebug: true });
    const metadata =
      'Sequence-Number: 50\r\nTarget-Duration-Us: 2000000\r\nCuepoint-Type: AD\r\nCuepoint-Playhead-Time-Sec: 1.5';
    const data = makeSegment(1000, 0, metadata);
    // Holds back the last 10 bytes, so that the segment is first announced while it is incomplete.
    // It starts at 2 * 50 = 100 seconds, which puts the cue point at 101.5.
    feed(50, data, data.length - 10);
    expect(events).toEqual([
      ['placeholderinfo', expect.objectContaining({ sequenceNumber: 50, startTime: 100, isInterpolated: true })],
      ['segmentinfo', expect.objectContaining({ startTime: 100, duration: 2, isInterpolated: false })],
      ['cuepoint', expect.objectContaining({ start: 101.5, event: 'unknown' }), 50],
    ]);
    const sent = joinBytes(...processor.output.map(({ buffer }) => buffer));
    expect(findAllMp4Boxes(viewOf(sent), Mp4BoxType.emsg)).toHaveLength(0);
  });

  test.each([
    { requested: 50, told: 900_000_000, taken: 50 },
    { requested: -1, told: 900_000_000, taken: 60 },
    { requested: 50, told: 53, taken: 53 },
  ])('live segment $requested, which calls itself $told, counts as $taken', ({ requested, told, taken }) => {
    const { events, feed, stream } = setUp();
    // With the newest segment at 60, the number 900,000,000 isn't believed. The requested number
    // counts instead, or 60 if the request had none. The plausible 53 wins over the requested 50.
    stream.index.noteHead(60);
    feed(requested, makeSegment(1000, 0, `Sequence-Number: ${told}`));
    expect(events.pop()).toEqual(['segmentinfo', expect.objectContaining({ sequenceNumber: taken })]);
  });

  test('a dropped request takes its announcement back, and the next data starts in its place', () => {
    const { events, feed, processor } = setUp({ streamingDebug: true });
    const makeData = (n: number) => makeSegment(1000, 0, `Sequence-Number: ${n}\r\nTarget-Duration-Us: 2000000`);
    const data = makeData(50);
    const whole = feed(49, makeData(49));
    // Announces 9999 bytes, far more than the piece below delivers, so segment 50 stays incomplete
    // and can be dropped.
    const half = new FragmentInfo(FragmentType.Media, whole.info.fragments[0].stream, null, 50, 100, 2, 0, 9999);
    const piece = half.sliceFragmentInfo(0, data.length, false);
    processor.queueProcessedChunks(whole, new MediaChunk(piece, data));
    processor.resetProcessor(new SegmentRequestInfo([half]));
    expect(events.map(([name]) => name)).toEqual(['segmentinfo', 'placeholderinfo', 'placeholderrollback']);
    expect(processor.pendingStartTime).toBe(100);
  });

  test('data that can be no media is an error', () => {
    const { events, feed } = setUp({ trackAvSyncDrift: false });
    feed(1, box('mdat'));
    // Looks only at the first event: after this error the chunk is still processed further, and
    // later steps may report more.
    expect(events[0]).toEqual(['error', expect.objectContaining({ verification: '1', seg: '1' })]);
  });
});
