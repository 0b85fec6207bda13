/*
 * Runs the filter over small hand-made segments that arrive in two blocks, and compares the
 * resulting bytes. One test moves the cut through the whole segment; the other feeds data that
 * stops the filter, then a normal segment.
 */
import { expect, test } from 'vitest';
import { box, bytes, makeChunk, makeStream, uint } from '../../media/test-bytes';
import { FramePackingSeiFilter } from './frame-packing-filter';

const unit = (...data: number[]) => bytes(uint(data.length), ...data);
/**
 * The data is 12 bytes long, the only length at which the filter changes a message.
 */
const packingUnit = (type: number) => unit(6, type, 7, 1, 2, 3, 4, 5, 6, 7, 8, 128);
/**
 * The other units contain 45 too but must stay unchanged: one doesn't begin with 6, the other has
 * only 3 bytes.
 */
const makeSegment = (type: number) =>
  bytes(box('moof', 1, 2, 3), box('mdat', unit(101, 45), packingUnit(type), unit(6, 45, 0)), box('styp'));

/** Returns the filtered segment after it has arrived in two blocks. */
function filterInBlocks(filter: FramePackingSeiFilter, segment: Uint8Array, cut: number): Uint8Array {
  const data = segment.slice();
  const [first, rest] = makeChunk(makeStream(), data).splitMediaChunk(cut);
  filter.filterFramePackingSei(first.info, data.subarray(0, cut));
  filter.filterFramePackingSei(rest.info, data.subarray(cut));
  return data;
}

test('a frame packing message is hidden wherever the data is cut', () => {
  const filter = new FramePackingSeiFilter();
  const segment = makeSegment(45);
  for (let cut = 1; cut < segment.length; cut++) {
    expect(filterInBlocks(filter, segment, cut), `cut at ${cut}`).toEqual(makeSegment(63));
  }
});

test.each([
  ['an empty unit', box('mdat', uint(0), packingUnit(45))],
  ['a unit that exceeds its box', bytes(box('mdat', uint(99), 1), new Uint8Array(100), packingUnit(45))],
  ['an unknown box', bytes(box('free'), box('mdat', packingUnit(45)))],
  ['a box without a size', bytes(uint(0), 'moof', packingUnit(45))],
])('%s ends the search until the next segment', (_, segment) => {
  const filter = new FramePackingSeiFilter();
  expect(filterInBlocks(filter, segment, 20)).toEqual(segment);
  // The same filter works again, because a fragment with offset 0 resets its cursors.
  expect(filterInBlocks(filter, makeSegment(45), 20)).toEqual(makeSegment(63));
});
