/*
 * Checks how three kinds of segment index turn times into segment numbers and back. The list knows
 * just the segments it was given, the live index also calculates the places of segments it has not
 * seen, and the file index works on tables of ticks and byte offsets. Most expected values follow
 * from segments of 5 s.
 */
import { describe, expect, test } from 'vitest';
import { LiveSegmentIndex } from './live-segment-index';
import { SegmentRecord } from './segment-index';
import { SegmentListIndex } from './segment-list-index';
import { SidxSegmentIndex } from './sidx-index';

/** Makes segments of 5 s with these numbers. Number 0 starts at 50 s. */
const makeRecords = (...numbers: number[]) =>
  numbers.map((n) => new SegmentRecord(n, 50 + 5 * n, 5, Number.NaN, `sq/${n}`));

describe('segment list', () => {
  test('an empty one', () => {
    const index = new SegmentListIndex();
    expect([index.getFirstSegmentNumber(), index.getLastSegmentNumber(), index.getSegmentNumberAt(3)]).toEqual([
      -1, -1, -1,
    ]);
    expect([index.getEndTime(), index.getIngestionTime(1), index.getSourceUrl(1)]).toEqual([
      Number.NaN,
      Number.NaN,
      '',
    ]);
  });

  // The list ends at 100 s with segment 9. Records up to number 9 are skipped, so 10 starts at
  // 100. After a gap the old segments are dropped, but 12 still starts at 100 and not at its own
  // 110.
  test.each([
    ['overlapping', [8, 9, 10, 11], [5, 6, 7, 8, 9, 10, 11], 10],
    ['known', [6, 7], [5, 6, 7, 8, 9], 9],
    ['following a gap', [12, 13], [12, 13], 12],
  ])('%s segments continue its time line', (_, added, expected, firstNew) => {
    const index = new SegmentListIndex();
    index.appendSegments(makeRecords(5, 6, 7, 8, 9));
    index.appendSegments(makeRecords(...added));
    expect(index.segments.map((segment) => segment.sequenceNumber)).toEqual(expected);
    expect(index.getSegmentStartTime(firstNew)).toBe(firstNew === 9 ? 95 : 100);
  });

  test('finds by time and number, and loses its front', () => {
    const index = new SegmentListIndex();
    index.appendSegments(makeRecords(5, 6, 8));
    expect([3, 80, 99].map((t) => index.getSegmentNumberAt(t))).toEqual([5, 6, 8]);
    // A missing number gives -1 minus its insert position: 7 belongs at position 2, hence -3.
    // Pruning relies on this to cut before a number that isn't listed.
    expect([4, 5, 7, 8, 9].map((n) => index.findSegmentPosition(n))).toEqual([-1, 0, -3, 2, -4]);
    index.pruneSegmentsBefore(7);
    expect(index.getFirstSegmentNumber()).toBe(8);
    index.pruneSegmentsBefore(Number.POSITIVE_INFINITY);
    expect(index.hasSegments()).toBe(false);
  });
});

describe('live index', () => {
  test('places segments that it has not seen', () => {
    const index = new LiveSegmentIndex(5, 14400, true);
    for (const record of makeRecords(12, 10)) index.addSegment(record);
    expect(index.getSegment(11)).toMatchObject({ startTime: 105, sourceURL: 'sq/11', isInterpolated: true });
    // Segment 12 ends at 115 s, so 117 s falls into a calculated segment 13.
    expect(index.findSegmentAt(117)).toMatchObject({ sequenceNumber: 13, startTime: 115 });
    expect(index.findSegmentAt(93)).toMatchObject({ sequenceNumber: 8, startTime: 90 });
    index.headSequenceNumber = 20;
    expect([index.getLastSegmentNumber(), index.getEndTime()]).toEqual([20, 155]);
    expect([index.hasSegment(11), index.hasSegment(12)]).toEqual([false, true]);
  });

  test('places none in a break of the encoder, nor behind the last one of a broadcast that is over', () => {
    const index = new LiveSegmentIndex(5, 14400, true);
    for (const record of [new SegmentRecord(10, 50, 5, 0, ''), new SegmentRecord(11, 65, 5, 0, '')]) {
      index.addSegment(record);
    }
    // Numbers 10 and 11 follow each other, so the break from 55 to 65 s has no segment of its own
    // and its times lead to 11.
    expect([54, 55, 62, 71].map((t) => index.getSegmentNumberAt(t))).toEqual([10, 11, 11, 12]);
    index.addSegment(Object.assign(new SegmentRecord(12, 70, 5, 0, ''), { endsStream: true }));
    expect(index.getSegmentNumberAt(80)).toBe(12);
  });

  test('starts one window behind the live edge; a missing target duration counts as 5 s', () => {
    const index = new LiveSegmentIndex(0, 14400, true);
    index.addSegment(new SegmentRecord(4000, 19995, 5, 0, ''));
    // Segment 4000 ends at 20,000 s, and 14,400 s before that is 5600, where segment 1121 starts.
    expect([index.getStartTime(), index.getFirstSegmentNumber()]).toEqual([5600, 1121]);
    // After a pause that is longer than the seekable part, the start of that part is calculated from the newest
    // segment's number.
    index.noteHead(8000);
    // Segment 8000 would end at 40,000 s, which puts the start at 25,600. The number is 8000 -
    // 14,400 / 5 = 5120.
    expect([index.getStartTime(), index.getFirstSegmentNumber()]).toEqual([25_600, 5120]);
  });
});

// A jump to 5000 counts once 5001 follows, but repeating the same huge number does not confirm it.
test.each([
  { reports: [100, 900_000_000, 900_000_000, 101], head: 101 },
  { reports: [100, 5000, 5001], head: 5001 },
])('of the live heads $reports, $head is believed', ({ reports, head }) => {
  const index = new LiveSegmentIndex(5);
  for (const n of reports) index.noteHead(n);
  expect(index.getLastSegmentNumber()).toBe(head);
});

test('a file index finds each segment at its own start and at the end of the one before', () => {
  const index = new SidxSegmentIndex();
  index.timescale = 48_000;
  for (; index.count < 100; index.count++) index.setNextEntry(0, 192_512 * index.count);
  for (let n = 1; n < 100; n++) {
    // Adding two rounded quotients can land just before the next start. The search adds a small
    // tolerance in ticks, without which it could return n - 1.
    const previousEnd = index.getSegmentStartTime(n - 1) + index.getDuration(n - 1);
    expect([index.getSegmentStartTime(n), previousEnd].map((t) => index.getSegmentNumberAt(t))).toEqual([n, n]);
  }
});

test('file index grows, ends and tells its peak', () => {
  const index = new SidxSegmentIndex();
  index.timescale = 10;
  // The extra 4000 from entry 6 on makes segment 5 hold 5000 bytes, while its neighbours hold
  // 1000.
  for (let i = 0; i < 200; i++) {
    index.setNextEntry(1000 * i + (i > 5 ? 4000 : 0), 50 * i);
    index.count++;
  }
  // The tables grow from 128 to 2 * 128 + 3 entries. Until the end is stored, the last segment has
  // no duration.
  expect([index.offsets.length, index.getDurationTicks(199), index.getEndTime()]).toEqual([259, -1, Number.NaN]);
  index.cap(300_000, 10_000);
  expect([index.getDuration(199), index.getEndTime(), index.getEndOffset()]).toEqual([5, 1000, 300_000]);
  expect([-1, 5, 9.9, 5000].map((t) => index.getSegmentNumberAt(t))).toEqual([0, 1, 1, 199]);
  // From 15 s, a window of 15 s takes in segment 5, with 5000 bytes in 5 s. A window of 10 s stops
  // right before it, and the file's last segment is left out.
  expect([index.getPeakByteRate(3, 15), index.getPeakByteRate(3, 10), index.getPeakByteRate(199, 15)]).toEqual([
    1000, 200, 0,
  ]);
});
