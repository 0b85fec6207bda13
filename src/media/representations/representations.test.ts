/*
 * Checks how each kind of stream turns its headers into a segment index, and which requests it
 * then builds. The headers are small boxes and elements put together in memory and passed to
 * `processHeaderChunk` as chunks, so nothing is loaded. The first group covers files requested by
 * byte range, the second streams requested by segment number or by an address from the index.
 */
import { describe, expect, test } from 'vitest';
import { MediaFormat } from '../media-format';
import type { SegmentRequestInfo } from '../segment-request-info';
import { byteRangeFromLength, parseByteRange } from '../segments/byte-range';
import { FragmentInfo, FragmentType } from '../segments/fragment-info';
import { LiveSegmentMetadata, SEGMENT_DURATIONS_URI } from '../segments/live-metadata';
import { SegmentRecord } from '../segments/segment-index';
import { box, bytes, element, makeChunk, testUrl, uint, uints } from '../test-bytes';
import { WebmId } from '../webm/ebml-reader';
import { ManifestlessRepresentation } from './manifestless';
import { OtfRepresentation } from './on-the-fly';
import { SegmentListRepresentation } from './segment-list';
import { SegmentBaseRepresentation } from './single-file';

/**
 * At 200 bytes per second, a segment of 5 s is estimated at 1000 bytes, the length that the live
 * test expects.
 */
const mp4 = new MediaFormat('137', 'video/mp4', { byteRate: 200 });

/** Writes each piece of a request as "type:first-last", where first and last are bytes of the file. */
const describeRequest = (request: SegmentRequestInfo) =>
  request.fragments.map(({ type, range, offset, length }) => {
    // A piece's `offset` counts from the start of its range, so both are added to get a position
    // in the file. This works only for pieces that have a range, as those of a single file do.
    return `${type}:${byteRangeFromLength(range!.start + offset, length)}`;
  });

describe('single file', () => {
  const makeFile = (init: string, index: string, contentLength: number, format = mp4) =>
    new SegmentBaseRepresentation(
      testUrl(),
      format,
      parseByteRange(init)!,
      parseByteRange(index)!,
      contentLength,
      Number.NaN,
    );

  // The headers end at byte 149, so 500 extra bytes reach 649, or 199 if the file has only 200
  // bytes. Headers that don't adjoin need two requests, the index first, and these load no media.
  test.each([
    ['adjoining headers with media', '100-149', 900, 500, [['1:0-99', '2:100-149', '4:150-649']]],
    ['media up to the end of the file', '100-149', 200, 500, [['1:0-99', '2:100-149', '4:150-199']]],
    ['no media in a file of unknown length', '100-149', Number.NaN, 500, [['1:0-99', '2:100-149']]],
    ['headers apart from each other', '500-549', 900, 500, [['2:500-549'], ['1:0-99']]],
  ])('asks for %s', (_, index, contentLength, extra, expected) => {
    const requests = makeFile('0-99', index, contentLength).getHeaderRequests(extra);
    expect(requests.map(describeRequest)).toEqual(expected);
  });

  /** Makes a file with headers of 200 bytes and three segments, each of 1000 bytes and 5 s. */
  function makeIndexedFile(contentLength = 3200, seconds = 15): SegmentBaseRepresentation {
    // The timescale is 10, so a duration of 50 means 5 s. The index ends at byte 199, which puts
    // the segments at 200-1199, 1200-2199 and 2200-3199.
    const sidx = box('sidx', uints(0, 1, 10, 0, 0, 3, 1000, 50, 0, 1000, 50, 0, 1000, 50, 0));
    // Dividing the content length by this rate gives `seconds` again. That lets a test claim a
    // longer video than the 15 s that the index covers.
    const format = new MediaFormat('137', 'video/mp4', { averageByteRate: contentLength / seconds });
    const file = makeFile('0-123', '124-199', contentLength, format);
    // The `styp` box comes first, so the reader has to step over it to find the `sidx`.
    file.processHeaderChunk(makeChunk(file, bytes(box('styp'), sidx), FragmentType.Index));
    file.processHeaderChunk(makeChunk(file, box('moov'), FragmentType.Init));
    return file;
  }

  test('continues from any byte, cut at the segments', () => {
    const file = makeIndexedFile();
    expect([file.isInitialized(), file.index.getEndTime()]).toEqual([true, 15]);
    const marker = file.getRequestForTime(7);
    // 7 s lies within the segment from 5 to 10 s, and the marker takes that segment's start, not
    // the time asked for.
    expect(marker.fragments[0]).toMatchObject({ sequenceNumber: 1, length: 0, startTime: 5 });
    const half = file.getContinuationRequest(marker.fragments[0], 400);
    // The first 400 bytes end at 1599, so 600 are left of segment 1. The 9000 bytes asked for are
    // cut at the end of the file, 3199.
    const rest = file.getContinuationRequest(half.fragments[0], 9000);
    expect([half, rest].map(describeRequest)).toEqual([['3:1200-1599'], ['3:1600-2199', '3:2200-3199']]);
    expect(rest.fragments.map((fragment) => fragment.endOfStream)).toEqual([false, true]);
    expect(String(rest.range)).toBe('1600-3199');
    // A request after the end of the file gives an empty piece. It doesn't fail.
    expect(file.getContinuationRequest(rest.fragments[1], 100).fragments).toMatchObject([{ length: 0 }]);
  });

  // The listed segments need 3200 bytes, so 3199 is one too few. Surplus bytes alone or a longer
  // duration alone prove nothing. Only both together, 9000 bytes and 60 s, mean that segments are
  // missing from the index.
  test.each([
    ['the last segment ends the file', 3200, 15, false],
    ['much else follows it', 9000, 15, false],
    ['the picture ends early', 3300, 60, false],
    ['segments follow that the index leaves out', 9000, 60, true],
    ['the file is cut short', 3199, 15, true],
  ])('where %s, the index is incomplete: %4$s', (_, contentLength, seconds, isIncomplete) => {
    expect(makeIndexedFile(contentLength, seconds).isIndexIncomplete()).toBe(isIncomplete);
  });

  test('splits media that came before the index', () => {
    const file = makeIndexedFile();
    // These 1500 bytes hold all of segment 0 and the first 500 bytes of segment 1. The ranges of
    // the pieces count from the start of the chunk, not of the file.
    const data = new FragmentInfo(FragmentType.Data, file, byteRangeFromLength(200, 1500));
    const chunk = makeChunk(file, new Uint8Array(1500));
    const pieces = file.splitChunk(Object.assign(chunk, { info: data }));
    expect(pieces.map((piece) => [piece.info.sequenceNumber, String(piece.range)])).toEqual([
      [0, '0-999'],
      [1, '1000-1499'],
    ]);
    // The earlier piece ends at byte 1699. Since the index is known by now, what follows is
    // requested as ordinary media of a segment.
    expect(describeRequest(file.getContinuationRequest(data, 100))).toEqual(['3:1700-1799']);
  });

  test.each([
    [100, 900, 112, false],
    // This index ("Cues") gives its own last byte as the start of the first media.
    [387, 900, 400, false],
    // The file ends before the media that the index lists.
    [100, 200, 112, true],
  ])('reads WebM Cues that came first, clusters from %i on', (position, length, firstByte, isCut) => {
    // Cluster positions count from the start of the segment's data, here byte 12 of the file, so
    // 100 becomes 112. In the second row, 387 becomes 399, the last byte of the index, and the
    // media is taken to start at 400. Without a timescale in the header, times are in
    // milliseconds.
    const cue = (time: number, cluster: number) =>
      element(
        WebmId.CuePoint,
        element(WebmId.CueTime, uint(time)),
        element(WebmId.CueTrackPositions, element(WebmId.CueClusterPosition, uint(cluster))),
      );
    // The header of a file whose media data has an unknown size.
    const header = bytes(element(WebmId.EbmlHeader), uint(WebmId.Segment), 0x7f, 0xff, element(WebmId.Info));
    const file = makeFile('0-99', '100-399', length, new MediaFormat('243', 'video/webm'));
    // A cue without a cluster position must be skipped. If it counted as a segment, the first one
    // wouldn't last 5 s.
    const incomplete = element(WebmId.CuePoint, element(WebmId.CueTime, 9));
    const cues = element(WebmId.Cues, cue(0, position), incomplete, cue(5000, position + 100));
    file.processHeaderChunk(makeChunk(file, cues, FragmentType.Index));
    // The cues can't be turned into file positions until the init chunk shows where the segment's
    // data starts, so the index stays empty up to then.
    expect(file.index.hasSegments()).toBe(false);
    file.processHeaderChunk(makeChunk(file, header, FragmentType.Init));
    expect([file.index.getByteOffset(0), file.index.getByteLength(0), file.index.getDuration(0)]).toEqual([
      firstByte,
      100,
      5,
    ]);
    expect(file.isIndexIncomplete()).toBe(isCut);
  });
});

describe('segments by number', () => {
  const records = [0, 1].map((n) => new SegmentRecord(n, 5 * n, 5, Number.NaN, `sq/${n}`));

  test('only a finished list ends the stream', () => {
    const list = new SegmentListRepresentation(testUrl(), new MediaFormat('1', 'video/mp4'), 'init');
    list.update(records, true, 0);
    // The segment after the one at 7 s would be number 2, but the request stays at the last listed
    // one, 1.
    const marker = list.getRequestForTime(7, true);
    expect(marker.fragments[0]).toMatchObject({ sequenceNumber: 1, length: 0 });
    // The same marker is used before and after the list is finished. The 1000 bytes are the
    // default, as this format has no byte rate.
    const getNext = () => list.getNextRequest(marker.fragments[0]);
    expect(getNext()).toMatchObject({ urlText: 'sq/1', fragments: [{ length: 1000, endOfStream: false }] });
    // No records are added or removed here, so only the end of the live state can change the
    // result.
    list.update([], false, 0);
    expect(getNext().fragments[0].endOfStream).toBe(true);
  });

  test('a live stream without a list asks for the head, then by number', () => {
    const live = new ManifestlessRepresentation(testUrl(), mp4, 5, true);
    const head = live.getRequestForTime(Number.POSITIVE_INFINITY);
    expect(head).toMatchObject({ urlText: '', fragments: [{ sequenceNumber: -1, duration: 5, length: 1000 }] });
    live.index.addSegment(new SegmentRecord(10, 100, 5, 0, 'sq/10'));
    // Only segment 10 is known, starting at 100 s. Number 12 is placed two target durations later,
    // at 110 s, and its duration stays 0 because it isn't listed.
    expect(live.buildSegmentRequest(12)).toMatchObject({
      urlText: 'sq/12',
      fragments: [{ startTime: 110, duration: 0, length: 1000 }],
    });
  });

  // The durations describe three segments of 5 s and one of 4 s, 19 s in all. A count of 5 doesn't
  // match these four, and the huge count is refused too, so both leave the list empty and its end
  // time NaN.
  test.each([
    ['4', ['sq/1', 'sq/2', 'sq/3', 'sq/4'], 19],
    ['5', [], Number.NaN],
    ['4000000000', [], Number.NaN],
  ])('an on-the-fly stream announcing %s segments', (count, urls, end) => {
    const stream = new OtfRepresentation(testUrl(), mp4, 'sq/0');
    const chunk = makeChunk(stream, box('moov'), FragmentType.Init);
    const entries = [
      ['Segment-Count', count],
      ['Segment-Durations-Ms', '5000(r=2),4000'],
    ] as [string, string][];
    chunk.liveMetadata = new LiveSegmentMetadata(new Map(entries), SEGMENT_DURATIONS_URI);
    stream.processHeaderChunk(chunk);
    expect(stream.index.segments.map((segment) => segment.sourceURL)).toEqual(urls);
    expect(stream.index.getEndTime()).toBe(end);
  });

  test('an on-the-fly stream with an index in the file', () => {
    const stream = new OtfRepresentation(testUrl(), mp4, '', parseByteRange('0-899'), parseByteRange('900-1000'));
    // The timescale is 1000, so 5000 means 5 s. The earliest time of 7 has no effect: the first
    // segment still starts at 0.
    const sidx = box('sidx', uints(0, 1, 1000, 7, 0, 2, 500, 5000, 0, 700, 4000, 0));
    stream.processHeaderChunk(makeChunk(stream, sidx, FragmentType.Index));
    expect(stream.index.segments.map((segment) => [segment.sourceURL, segment.startTime])).toEqual([
      ['range/1001-1500', 0],
      ['range/1501-2200', 5],
    ]);
  });
});
