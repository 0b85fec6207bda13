/*
 * Checks how segments are cut into byte ranges and pieces, whether arrived bytes fit the requested
 * piece, and how times and live metadata are read from them. The MP4 and WebM data is built by
 * hand, so the expected times follow from the numbers in each test. Setting a start time writes
 * into the chunk's own buffer, so each row builds a new chunk.
 */
import { describe, expect, test } from 'vitest';
import { findAllMp4Boxes, getBaseMediaDecodeTime } from '../mp4/box-reader';
import { Mp4BoxType } from '../mp4/box-types';
import { box, bytes, element, makeChunk, makeStream, uint, uints, viewOf } from '../test-bytes';
import { WebmId } from '../webm/ebml-reader';
import { ByteRange, byteRangeFromLength, parseByteRange } from './byte-range';
import { getChunkDuration, getChunkStartTime, setChunkStartTime } from './chunk-timing';
import { FragmentInfo, FragmentType } from './fragment-info';
import { parseHeaderBlock, readMp4LiveMetadata } from './live-metadata';
import { MediaChunk } from './media-chunk';

test('byte ranges', () => {
  expect(parseByteRange('0-999')).toMatchObject({ start: 0, end: 999, length: 1000 });
  // An open range such as 500- is refused here, although a ByteRange without an end is written
  // that way.
  for (const text of ['5-4', '7', 'a-9', '1-2-3', '500-', '', null]) expect(parseByteRange(text)).toBeNull();
  expect([String(byteRangeFromLength(100, 50)), String(new ByteRange(500))]).toEqual(['100-149', '500-']);
});

describe('fragments', () => {
  const stream = makeStream();
  // The segment has 1000 bytes and lasts 4 s from second 10, so 250 bytes stand for 1 s. Offsets
  // count from the segment's start.
  const makePiece = (offset: number, length?: number, range: ByteRange | null = new ByteRange(1000, 1999)) =>
    new FragmentInfo(FragmentType.Media, stream, range, 12, 10, 4, offset, length);

  test('a piece takes its share of the segment', () => {
    const piece = makePiece(250, 500);
    expect(piece).toMatchObject({ pieceStart: 11, pieceDuration: 2, pieceEnd: 13, endsSegment: false });
    expect(piece.formatFragmentDebug()).toBe('itag=137,seg=12,range=1250-1749,time=11.0-13.0,off=250,len=500');
    expect(makePiece(0).endsSegment).toBe(true);
    // Without a byte range, an omitted length means up to the end. A length of 0 must not be taken
    // for an omitted one.
    expect([makePiece(0, 0, null).endsSegment, makePiece(0, undefined, null).endsSegment]).toEqual([false, true]);
  });

  test('what continues a piece', () => {
    const piece = makePiece(0, 500);
    const last = makePiece(500, 500);
    const next = new FragmentInfo(FragmentType.Media, makeStream(), new ByteRange(5000, 5999), 13, 14, 4);
    expect([piece.isContiguousFragment(last), last.isContiguousFragment(piece)]).toEqual([true, false]);
    // The next segment of another stream begins at the same time as this one ends, but not at the next byte.
    expect([last.isContiguousFragment(next), last.isAdjacentFragment(next)]).toEqual([false, true]);
    expect([piece.isSameFragment(last), piece.isSameFragment(last, true)]).toEqual([true, false]);
  });

  test('a chunk splits over the same buffer', () => {
    const chunk = makeChunk(stream, new Uint8Array(1000));
    const [first, rest] = chunk.splitMediaChunk(300);
    expect([first.info.endsSegment, rest.info.endsSegment]).toEqual([false, true]);
    expect([String(first.range), String(rest.range), rest.buffer === chunk.buffer]).toEqual(['0-299', '300-999', true]);
    // The count is cut to the chunk's 1000 bytes, so the second part is empty.
    expect(chunk.splitMediaChunk(1500).map((part) => part.getChunkDataView().byteLength)).toEqual([1000, 0]);
  });
});

// Seven bytes pass because a box type can't be read from fewer than 8. The index fails because the
// added byte makes it longer than the size in its box header.
test.each([
  ['video/mp4', FragmentType.Media, box('moof'), true],
  ['video/mp4', FragmentType.Media, box('free'), true],
  ['video/mp4', FragmentType.Media, box('mdat'), false],
  ['video/mp4', FragmentType.Data, box('mdat'), true],
  ['video/mp4', FragmentType.Media, bytes(1, 2, 3, 4, 5, 6, 7), true],
  ['video/mp4', FragmentType.Index, bytes(box('sidx', 1), 0), false],
  ['video/webm', FragmentType.Media, element(WebmId.Cluster), true],
  ['video/webm', FragmentType.Media, element(WebmId.Cues), false],
])('%s of type %i beginning with %j is valid: %s', (mimeType, type, data, isValid) => {
  const chunk = makeChunk(makeStream(mimeType), data, type);
  expect(chunk.verify()).toBe(isValid);
  expect(new MediaChunk(chunk.info, data.slice(1)).verify()).toBe(false);
});

describe('times', () => {
  // Flag 8 in tfhd says that a default sample duration follows the track number, here 45 ticks.
  // Without it, the 45 from the init segment's trex box applies.
  test.each([
    ['the fragment', uints(8, 1, 45)],
    ['the init segment', uints(0, 1)],
  ])('of MP4 fragments move together; their samples last what %s says', (_, header) => {
    const track = box('trak', box('mdia', box('mdhd', uints(0, 0, 0, 1000, 0))));
    const defaults = box('mvex', box('trex', uints(0, 1, 1, 45, 0, 0)));
    const initData = box('moov', box('mvhd', uints(0, 0, 0, 600, 0)), track, defaults);
    const run = box('trun', uints(0, 1));
    const makeMoof = (time: number) =>
      box('moof', box('traf', box('tfhd', header), box('tfdt', uints(0, time)), run, run));
    const chunk = makeChunk(makeStream('video/mp4', initData), bytes(makeMoof(900), makeMoof(990)));
    // Times count in the track's timescale of 1000, not the movie's 600. Two fragments with two
    // runs of one sample each last 4 * 45 = 180 ticks.
    expect([getChunkStartTime(chunk), getChunkDuration(chunk)]).toEqual([0.9, 0.18]);
    expect(setChunkStartTime(chunk, 0.5)).toBe(true);
    const view = viewOf(chunk.buffer);
    // Both fragments move by the same 400 ticks, so the second stays 90 ticks behind the first.
    expect(findAllMp4Boxes(view, Mp4BoxType.tfdt).map(getBaseMediaDecodeTime)).toEqual([500, 590]);
  });

  // The new time must fit the bytes that the field already has: one byte holds at most 255 ticks
  // of 1 ms. 2 ** 31 fits four bytes only if they are unsigned.
  test.each([
    [1, 0.255, true],
    [1, 0.256, false],
    [2, 2.9, true],
    [4, 2 ** 31 / 1000, true],
  ])('of a WebM cluster with a field of %i bytes set to %f s: %s', (length, seconds, fits) => {
    // The block starts 40 ticks after the cluster and lasts 20, which gives 0.06 s.
    const group = element(WebmId.BlockGroup, element(WebmId.Block, 0x81, 0, 40, 0), element(WebmId.BlockDuration, 20));
    const data = element(WebmId.Cluster, element(WebmId.Timecode, uint(100, length)), group);
    const chunk = makeChunk(makeStream('video/webm', element(WebmId.Segment)), data);
    expect([getChunkStartTime(chunk), getChunkDuration(chunk)]).toEqual([0.1, 0.06]);
    expect(setChunkStartTime(chunk, seconds)).toBe(fits);
    expect(getChunkStartTime(chunk)).toBe(fits ? seconds : 0.1);
  });
});

describe('live metadata', () => {
  // An empty line ends the block, so C is not read. Entries split at the first colon and space, so
  // "b: c" stays whole. An unfinished last line gives null, but an empty text gives an empty
  // block.
  test.each([
    ['A: 1\r\nB: b: c\r\n\r\nC: 3\r\n\r\n', { A: '1', B: 'b: c' }],
    ['A: 1\r\n', { A: '1' }],
    ['A:1\r\nno entry\r\n', {}],
    ['', {}],
    ['A: 1\r\nB: 2', null],
  ])('%j', (text, expected) => {
    const entries = parseHeaderBlock(text);
    expect(entries && Object.fromEntries(entries)).toEqual(expected);
  });

  test('of a segment with a cue point', () => {
    // The last item makes the text end in an empty line, which closes the block. The number 2.5e6
    // is read as 2, and T sets a flag while true does not.
    const text = [
      'Sequence-Number: 42',
      'Ingestion-Walltime-Us: 1000000',
      'Target-Duration-Us: 2.5e6',
      'Stream-Finished: true',
      'Overlayed-With-Slate: T',
      'Cuepoint-Type: AD',
      'Cuepoint-Event: EVENT_START',
      '\r\n',
    ].join('\r\n');
    const emsg = box('emsg', uint(0), 0, 0, new Uint8Array(16), text);
    const metadata = readMp4LiveMetadata(viewOf(bytes(box('styp'), emsg)))!;
    expect(metadata).toMatchObject({
      uri: expect.stringMatching('/streaming/metadata/segment/102015$'),
      emsgOffset: 8,
      sequenceNumber: 42,
      ingestionTime: 1,
      targetDuration: 2e-6,
      streamFinished: false,
      isSlate: true,
    });
    expect(metadata.getCuepoint(100)).toMatchObject({ start: 100, durationSecs: 0, identifier: '', event: 'start' });
  });
});
