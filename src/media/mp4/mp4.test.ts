/*
 * Checks the box reader, the fragment rewrite and the projection metadata on boxes built in
 * memory. The box tests feed damaged or versioned boxes to the reader and look at where a walk
 * stops or what a field holds. The rewrite tests build a small fragment with `makeFragment`,
 * rewrite it and parse the result again with `readSamples`, so they rely on the track fragment
 * reader too.
 */
import { describe, expect, test } from 'vitest';
import { box, bytes, uint, uints, viewOf } from '../test-bytes';
import {
  findAllMp4Boxes,
  findMp4Box,
  findSiblingBox,
  getBaseMediaDecodeTime,
  getMoofEnd,
  parseSidx,
  renameBoxesToSkip,
  setBaseMediaDecodeTime,
} from './box-reader';
import { Mp4BoxType } from './box-types';
import { rewriteMoofSampleTiming } from './fragment-rewrite';
import { readMp4SphericalMetadata } from './spherical';
import { getTrafDuration, readTrackFragmentHeader, readTrackRun } from './track-fragment';

describe('boxes', () => {
  test.each([
    ['a size of 1 (64 bits)', uints(1, Mp4BoxType.mdat)],
    ['a size of 0 (to the end)', uints(0, Mp4BoxType.mdat)],
    ['a type with a digit', box('mp4a')],
    ['a box cut short', box('free', 1, 2, 3, 4).slice(0, 10)],
  ])('a walk ends at %s', (_, end) => {
    const view = viewOf(bytes(box('moof', box('mfhd')), end, box('mdat')));
    // The "moof" box is two bare headers of 8 bytes. The last "mdat" box is intact, but lies
    // beyond the point where the walk gives up.
    expect(getMoofEnd(view)).toBe(16);
    expect(findSiblingBox(view, 0, Mp4BoxType.mdat)).toBeNull();
  });

  test('an unfinished moof has no end yet', () => {
    // The header promises 16 bytes and only 12 are there.
    expect(getMoofEnd(viewOf(box('moof', box('mfhd')).slice(0, 12)))).toBeNull();
  });

  // Version 1 stores the time in 64 bits, version 0 in 32, so there 2 ** 32 + 5 wraps around to 5.
  test.each([
    [1, 2 ** 40, 2 ** 40],
    [0, 2 ** 32 + 5, 5],
  ])('a tfdt of version %i set to %i holds %i', (version, value, expected) => {
    const tfdt = findMp4Box(viewOf(box('tfdt', uints(version << 24, 0, 0))), Mp4BoxType.tfdt)!;
    setBaseMediaDecodeTime(tfdt, value);
    expect(getBaseMediaDecodeTime(tfdt)).toBe(expected);
  });

  test.each([
    [0, uints(90, 4)],
    [1, uints(0, 90, 0, 4)],
  ])('a segment index of version %i', (version, times) => {
    // Version 1 takes two words for each time, the high one first. After the times come the count
    // of 2 and three words for each reference, of which the first two are its size and duration.
    const data = box('sidx', uints(version << 24, 1, 1000), times, uints(2, 500, 5000, 0, 700, 4000, 0));
    expect(parseSidx(findMp4Box(viewOf(data), Mp4BoxType.sidx)!)).toEqual({
      timescale: 1000,
      earliestPresentationTime: 90,
      firstOffset: 4,
      referencedSizes: [500, 700],
      subsegmentDurations: [5000, 4000],
    });
  });

  test('renaming hides every box of the type at the top level', () => {
    const view = viewOf(bytes(box('emsg'), box('moof'), box('emsg')));
    renameBoxesToSkip(view, Mp4BoxType.emsg);
    expect(findAllMp4Boxes(view, Mp4BoxType.skip)).toHaveLength(2);
  });
});

describe('fragment rewrite', () => {
  /** Makes a fragment. It has one sample for each pair of duration and composition offset. */
  function makeFragment(samples: [number, number][], saio: Uint8Array = bytes()): Uint8Array {
    // The flag 0x10 announces a default sample size, here 9. The run below has no sizes of its own
    // and depends on it.
    const tfhd = box('tfhd', uints(0x20010, 1, 9));
    // The flags announce a data offset, here 100, and a duration and composition offset for each
    // sample. Version 1 goes with signed composition offsets.
    const trun = box('trun', uints(0x01000901, samples.length, 100), ...samples.map((sample) => uints(...sample)));
    return bytes(
      box('styp'),
      box('moof', box('mfhd', uints(0, 7)), box('traf', tfhd, box('tfdt', uints(0, 50)), trun, saio)),
      box('mdat'),
    );
  }

  function readSamples(data: Uint8Array): [number, number][] {
    // No defaults are needed here, since a rewritten run carries every field of its samples.
    const tfhd = findMp4Box(viewOf(data), Mp4BoxType.tfhd)!;
    const trun = findMp4Box(viewOf(data), Mp4BoxType.trun)!;
    return readTrackRun(trun, readTrackFragmentHeader(tfhd)).samples.map((s) => [s.duration, s.compositionOffset]);
  }

  // In order, 10 ticks for three samples give the rounded limits 0, 3, 7 and 10, so the durations
  // are 3, 4 and 3. Reordered, the samples are shown at 0, 20 and 10, which is already even, so
  // nothing may change.
  test.each([
    [
      'in order',
      10,
      [
        [5, 2],
        [3, 2],
        [2, 2],
      ],
      [
        [3, 2],
        [4, 2],
        [3, 2],
      ],
    ],
    [
      'reordered',
      30,
      [
        [10, 0],
        [10, 10],
        [10, -10],
      ],
      [
        [10, 0],
        [10, 10],
        [10, -10],
      ],
    ],
  ] as [string, number, [number, number][], [number, number][]][])('spreads samples %s', (_, target, old, expected) => {
    const data = makeFragment(old);
    // The old durations add up to the target in both cases, so a report would be wrong.
    const result = rewriteMoofSampleTiming(viewOf(data), target, () => expect.unreachable())!;
    expect(readSamples(result)).toEqual(expected);
    // The result ends with the "moof" box. Its data offset has changed by as much as the box's size.
    expect(getMoofEnd(viewOf(result))).toBe(result.length);
    // Each of the three entries grows from 8 to 16 bytes and the track header loses its default
    // size of 4, so this is 3 * 8 - 4 = 20.
    const sizeChange = result.length - getMoofEnd(viewOf(data))!;
    const trun = findMp4Box(viewOf(result), Mp4BoxType.trun)!;
    trun.skip(8);
    expect(trun.readInt32()).toBe(100 + sizeChange);
  });

  test('reports samples that last longer than they should', () => {
    const reports: unknown[] = [];
    const view = viewOf(
      makeFragment([
        [1501, 0],
        [1502, 0],
      ]),
    );
    // A mismatch is reported but doesn't stop the rewrite: 1501 + 1502 = 3003 ticks become two
    // samples of 1500.
    const result = rewriteMoofSampleTiming(view, 3000, (report) => reports.push(report))!;
    expect(reports).toEqual([{ flaw: 'segDurMismatch', dts: '3003', seg: '3000' }]);
    expect(getTrafDuration(findMp4Box(viewOf(result), Mp4BoxType.traf)!, 1000)).toBe(3);
  });

  test('moves one auxiliary offset, refuses several', () => {
    const one = rewriteMoofSampleTiming(viewOf(makeFragment([[5, 0]], box('saio', uints(0, 1, 40)))), 5, () => {})!;
    const saio = findMp4Box(viewOf(one), Mp4BoxType.saio)!;
    saio.skip(8);
    // The sample's entry has grown by 8 bytes, and the track header has lost 4.
    expect(saio.readUint32()).toBe(40 + 8 - 4);
    // Only a single offset can be moved, so a count of 2 makes the whole rewrite return null.
    const two = makeFragment([[5, 0]], box('saio', uints(0, 2, 40, 41)));
    expect(rewriteMoofSampleTiming(viewOf(two), 5, () => {})).toBeNull();
  });
});

test('a mesh projection without stereo mode and pose', () => {
  const proj = box('proj', box('mshp', uints(0), 'mesh'));
  // The 78 bytes stand for the fixed fields of the entry. The "avcC" box comes first, so the
  // search has to step over a sibling.
  const avc1 = box('avc1', new Uint8Array(78), box('avcC', 1), box('sv3d', proj));
  const stsd = box('stsd', uint(0), uint(1), avc1);
  const moov = box('moov', box('trak', box('mdia', box('minf', box('stbl', stsd)))));
  const metadata = readMp4SphericalMetadata(viewOf(moov))!;
  expect(metadata).toMatchObject({ stereoMode: 0, pitch: 0, yaw: 0, roll: 0 });
  // The data keeps the version word in front of the 4 bytes of "mesh"; only the box header is cut
  // off.
  expect(metadata.projectionData.byteLength).toBe(8);
});
