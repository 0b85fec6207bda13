/*
 * Checks how a `StreamTrack` keeps its place in a stream: which segments it counts as known, where
 * the next request goes on after data has arrived or a request was dropped, and when a live stream
 * has ended. Where data has to arrive, a test sets a request's state and fills its slicer by hand,
 * then calls `collectFinishedRequests` to move the data into the processor's output. The last test
 * calls `fixInitSegment` directly, without a track.
 */
import { describe, expect, test, vi } from 'vitest';
import { MediaFormat } from '../../media/media-format';
import type { Representation } from '../../media/representations/representation';
import { SegmentListRepresentation } from '../../media/representations/segment-list';
import { SegmentRequestInfo } from '../../media/segment-request-info';
import type { FragmentInfo } from '../../media/segments/fragment-info';
import { SegmentRecord } from '../../media/segments/segment-index';
import type { MediaSourceBuffer } from '../../media/source-buffers';
import { box, bytes, element, makeChunk, testUrl, uint, uints } from '../../media/test-bytes';
import { createTimeRanges } from '../../media/time-ranges';
import { WebmId } from '../../media/webm/ebml-reader';
import { LoaderPolicy } from '../loader-policy';
import { HostStatsMap } from '../requests/host-stats';
import { ResponseSlicer } from '../requests/response-slicer';
import { RequestState } from '../requests/segment-request';
import { makeFileStream, makeIndexBytes, makeLiveStream, makeRequest } from '../test-streams';
import { fixInitSegment } from './init-segment-fixes';
import { StreamTrack } from './stream-track';

const policy = new LoaderPolicy();
/**
 * The mapper returns each timestamp unchanged, so no shift has to be reckoned with in the expected
 * times.
 */
const makeTrack = (stream: Representation) => new StreamTrack(policy, stream, (timestamp) => timestamp);

/** Describes `byteCount` bytes of segment `n`, from `offset` on. The segment lasts from 5 n to 5 n + 5 seconds. */
function getPiece(stream: ReturnType<typeof makeFileStream>, n: number, byteCount = 1000, offset = 0): FragmentInfo {
  // Each segment takes up 1000 bytes, so segment 2 with an offset of 400 begins at byte 180 + 2000
  // + 400 = 2580.
  return stream.buildRangeRequest(n, 180 + 1000 * n + offset, byteCount).fragments[0];
}

/** Makes media data that the player accepts as valid. */
const mediaBytes = (length: number) => bytes(uint(length), 'moof', new Uint8Array(length - 8));

function enqueue(track: StreamTrack, piece: FragmentInfo, receivedBytes = 0) {
  const request = makeRequest(new SegmentRequestInfo([piece]), policy, new HostStatsMap());
  track.enqueueRequest(request);
  // In this state the request stays in the list, since `collectFinishedRequests` removes a request
  // only when it is `Complete`.
  request.state = RequestState.Sent;
  if (receivedBytes) {
    request.slicer = new ResponseSlicer(request.info.fragments);
    request.slicer.addBlock(mediaBytes(receivedBytes), false);
  }
  return request;
}

describe('what a track knows', () => {
  // Segments 0, 1 and 2 cover 0 to 15 seconds. Time 12 lies in segment 2, which starts at 10,
  // while no known segment reaches 30. In the last case segment 2 covers 12 as well, but it
  // doesn't adjoin segment 0, so the result is NaN.
  test.each([
    ['appended, queued and requested segments that adjoin', [0, 1, 2], 12, 10],
    ['nothing beyond them', [0, 1, 2], 30, Number.NaN],
    ['nothing across a gap', [0, 2, 3], 12, Number.NaN],
  ])('%s', (_, [appended, queued, requested], time, expected) => {
    const stream = makeFileStream();
    const track = makeTrack(stream);
    track.lastAppended = getPiece(stream, appended);
    // The chunk gets the info of the queued piece, which places it between the appended and the
    // requested segment.
    track.processor.output = [makeChunk(stream, mediaBytes(1000))].map((chunk) =>
      Object.assign(chunk, { info: getPiece(stream, queued) }),
    );
    enqueue(track, getPiece(stream, requested));
    const next = track.nextFragment;
    expect(track.getQueuedStartTime(time)).toBe(expected);
    // NaN is falsy, so this part runs for the first case only. As the time is covered,
    // `setNextFragmentForTime` returns early and must leave the same object in `nextFragment`.
    if (expected) {
      expect(track.setNextFragmentForTime(time)).toBe(expected);
      expect(track.nextFragment).toBe(next);
    }
  });

  test('a time that is not covered moves the track there', () => {
    const stream = makeFileStream();
    const track = makeTrack(stream);
    expect(track.setNextFragmentForTime(12)).toBe(10);
    // The length is 0 because the fragment only marks the place where the next request begins.
    expect(track.nextFragment).toMatchObject({ sequenceNumber: 2, length: 0 });
  });

  test('a live stream may turn out to have ended with the last segment that is there', () => {
    const stream = new SegmentListRepresentation(testUrl(), new MediaFormat('137', 'video/mp4'), 'init');
    stream.update(
      [0, 1].map((n) => new SegmentRecord(n, 5 * n, 5, Number.NaN, `sq/${n}`)),
      true,
      0,
    );
    const track = makeTrack(stream);
    const hasEndedWith = (n: number) => {
      [track.lastAppended] = fetched[n].fragments;
      return track.isLastAppendedEndOfStream();
    };
    const fetched = [0, 1].map((n) => stream.buildSegmentRequest(n));
    expect(hasEndedWith(1)).toBe(false);
    // No segment is added, but the stream is no longer live. The fragments were built before this
    // call, so the same fragment of segment 1 now gives another answer.
    stream.update([], false, 0);
    expect([0, 1].map(hasEndedWith)).toEqual([false, true]);
  });
});

describe('requests', () => {
  test('only the first one hands on what it has so far', () => {
    const stream = makeFileStream();
    const track = makeTrack(stream);
    const first = enqueue(track, getPiece(stream, 0));
    enqueue(track, getPiece(stream, 1), 600);
    track.collectFinishedRequests();
    // The second request has 600 bytes, but they must wait, or they would reach the processor
    // ahead of segment 0.
    expect(track.processor.output).toHaveLength(0);
    first.slicer = new ResponseSlicer(first.info.fragments);
    first.slicer.addBlock(mediaBytes(1000), true);
    first.state = RequestState.Complete;
    track.collectFinishedRequests();
    // Once the first request has left the list, the second is at its head and hands on its 600
    // bytes within the same call. It isn't complete, so it stays in the list.
    expect(track.processor.getQueuedInfos().map(({ length }) => length)).toEqual([1000, 600]);
    expect(track.requests).toHaveLength(1);
  });

  test('a dropped one takes the later ones along, and the next goes on where its data ended', () => {
    const stream = makeFileStream();
    const track = makeTrack(stream);
    const [first, second, third] = [0, 1, 2].map((n) => enqueue(track, getPiece(stream, n), n === 1 ? 400 : 0));
    // This request completes without any data. It merely leaves the list, so that the second one
    // comes first and can deliver its 400 bytes.
    first.state = RequestState.Complete;
    track.collectFinishedRequests();
    track.dropRequest(second);
    expect([second.isDisposed(), third.isDisposed(), track.requests]).toEqual([true, true, []]);
    // Segment 1 has 1000 bytes, of which 400 were received, so the next request begins with the
    // remaining 600.
    const [next] = stream.getContinuationRequest(track.nextFragment!, 5000).fragments;
    expect(next).toMatchObject({ sequenceNumber: 1, offset: 400, length: 600 });
  });

  test('media that was asked for along with the headers is split once the index is known', () => {
    const stream = makeFileStream(false);
    const track = makeTrack(stream);
    const request = makeRequest(stream.getHeaderRequests(1500)[0], policy);
    track.enqueueRequest(request);
    request.slicer = new ResponseSlicer(request.info.fragments);
    const media = bytes(mediaBytes(1000), mediaBytes(500));
    // The headers have to come before the media: by the time the media slice is dispatched, the
    // index must have been read, or the whole answer is dropped.
    request.slicer.addBlock(bytes(box('moov', new Uint8Array(92)), makeIndexBytes(), media), true);
    request.state = RequestState.Complete;
    track.collectFinishedRequests();
    const pieces = track.processor.output.map(({ info, mayCarryInit }) => [
      info.sequenceNumber,
      info.length,
      mayCarryInit,
    ]);
    // The 1500 bytes of media fill segment 0 and the first half of segment 1.
    expect(pieces).toEqual([
      [0, 1000, true],
      [1, 500, false],
    ]);
    // The unsplit piece was `nextFragment` until now. It must be replaced by the last part, so
    // that the next request continues inside segment 1.
    expect(track.nextFragment).toBe(track.processor.peekLastOutput()!.info);
    expect([track.getDuration(), stream.isInitialized()]).toEqual([20, true]);
  });
});

test('where the server sends a later live segment, those in between are no longer asked for, nor waited for', () => {
  const stream = makeLiveStream();
  const track = makeTrack(stream);
  const reported: number[][] = [];
  track.processor.subscribe('segmentinfo', ({ sequenceNumber, startTime, duration }) =>
    reported.push([sequenceNumber, startTime, duration]),
  );
  const request = makeRequest(stream.buildSegmentRequest(50), policy);
  track.enqueueRequest(request);
  const metadata = box('emsg', uint(0), 0, 0, new Uint8Array(16), 'Sequence-Number: 53\r\n\r\n');
  // The `sidx` box gives a duration of 2000 at 1000 units per second, hence the 2 seconds reported
  // for segment 53.
  const header = box('sidx', uints(0, 1, 1000, 0, 0, 1, 500, 2000, 0));
  const data = bytes(metadata, header, box('moof', box('traf', box('tfdt', uints(0, 106_000)))), box('mdat', uint(0)));
  request.slicer = new ResponseSlicer(request.info.fragments, data.length);
  request.slicer.addBlock(data, true);
  request.state = RequestState.Complete;
  track.collectFinishedRequests();
  // This needs the chunk in the processor's output, so it comes after collecting. It raises the
  // number in `nextFragment` from 50 to 53, which makes 54 the next one.
  track.fixNextSequenceNumber();
  expect(stream.getNextRequest(track.nextFragment!).urlText).toBe('sq/54');
  // Segment 50 is given no duration, so segment 53 takes its place at time 0.
  expect(reported).toEqual([
    [50, 0, 0],
    [53, 0, 2],
  ]);
});

test('behind the newest live segment nothing is buffered, although its time is not known yet', () => {
  const stream = makeLiveStream();
  const track = makeTrack(stream);
  // Segment 7 lasts from 40 to 42, just as far as the buffered range and the recorded format.
  // Segment 8 has no known end, so the search must stop before it compares times: with an end of
  // 0, all 42 seconds would seem to lie behind it.
  stream.index.addSegment(new SegmentRecord(7, 40, 2, Number.NaN, 'sq/7'));
  const buffer = { getBuffered: () => createTimeRanges([0], [42]), isUpdating: () => false };
  track.buffered.attach(buffer as unknown as MediaSourceBuffer);
  track.appendedFormats.addStretch(stream.info, 0, 42);
  // So it is if the segment has just replaced itself in a better quality.
  vi.spyOn(track.processor, 'continuesWithKnown').mockReturnValue(true);
  const [newest] = stream.buildSegmentRequest(8).fragments;
  expect(track.findBufferedSegment(newest)).toBeUndefined();
});

test('an HDR stream with the primaries of one standard and the matrix of another gets the right matrix', () => {
  const { Segment, Tracks, TrackEntry, Video, Colour, MatrixCoefficients } = WebmId;
  const colour = element(Colour, element(MatrixCoefficients, 1));
  const init = element(Segment, element(Tracks, element(TrackEntry, element(Video, colour))));
  const stream = makeFileStream();
  Object.assign(stream.info, { codecFamily: '9h', video: { primaries: 'bt2020' } });
  fixInitSegment(makeChunk(stream, init), policy);
  // The matrix value is the innermost and last element, so it is the final byte of `init`. The fix
  // has to change these bytes in place for the test to see it.
  expect(init[init.length - 1]).toBe(9);
});
