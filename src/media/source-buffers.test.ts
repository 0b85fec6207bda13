import { describe, expect, test } from 'vitest';
import { PrefixedMediaSource, type PrefixedSourceElement } from './prefixed-media-source';
import {
  FakeSourceBuffer,
  type PlatformSourceBuffer,
  ShiftedSourceBuffer,
  SourceBufferWrapper,
} from './source-buffers';
import {
  clipTimeRanges,
  createTimeRanges,
  findTimeRangeIndex,
  formatTimeRanges,
  getBufferedAhead,
} from './time-ranges';

describe('time ranges', () => {
  const ranges = createTimeRanges([0, 8], [5, 20]);

  test('are found with both ends, and a gap holds nothing ahead', () => {
    expect([0, 5, 6, 8, 21].map((time) => findTimeRangeIndex(ranges, time))).toEqual([0, 0, -1, 1, -1]);
    expect(getBufferedAhead(ranges, 12)).toBe(8);
    expect(getBufferedAhead(ranges, 6)).toBe(0);
    // A range that throws when it is read must count as not found, and the exception must not get
    // out.
    const unreadable = { ...ranges, start: () => expect.unreachable() };
    expect(findTimeRangeIndex(unreadable, 1)).toBe(-1);
  });

  test('are cut, moved and written', () => {
    expect(formatTimeRanges(clipTimeRanges(ranges, 10, 15))).toBe('0.000-5.000,');
    // Clipping also makes times relative to the clip's start: 8-20 cut at 2 becomes 6-18. The
    // separator follows the last range too.
    expect(formatTimeRanges(clipTimeRanges(ranges, 2, Infinity), '_')).toBe('0.000-3.000_6.000-18.000_');
    expect(formatTimeRanges(null)).toBe('');
  });
});

test('a shifted buffer moves every time by its shift', () => {
  const calls: unknown[] = [];
  const buffer: PlatformSourceBuffer = {
    buffered: createTimeRanges([5], [30]),
    timestampOffset: 0,
    // The offset is noted at the moment of the append, so it must have been set on the platform
    // buffer before that.
    appendBuffer: () => calls.push(['append', buffer.timestampOffset]),
    remove: (start, end) => calls.push(['remove', start, end]),
    abort: () => {},
  };
  const shifted = new ShiftedSourceBuffer(new SourceBufferWrapper(buffer), 10);
  shifted.append(new Uint8Array(1));
  shifted.setTimestampOffset(3);
  shifted.append(new Uint8Array(1));
  shifted.remove(0, 20);
  expect(calls).toEqual([
    ['append', 10],
    ['append', 13],
    ['remove', 10, 30],
  ]);
  // The platform holds 5-30 s. The part before the shift of 10 is cut off, and the rest is moved
  // to 0-20.
  expect(formatTimeRanges(shifted.getBuffered())).toBe('0.000-20.000,');
});

test('the placeholder buffer is always full and takes no timestamp offset', () => {
  const wrapper = new SourceBufferWrapper(new FakeSourceBuffer());
  expect([0, 1, 2, 3, 4].map((feature) => wrapper.supports(feature))).toEqual([true, false, true, true, false]);
  wrapper.setTimestampOffset(5);
  expect(wrapper.getTimestampOffset()).toBe(0);
  expect(getBufferedAhead(wrapper.getBuffered(), 7)).toBe(Infinity);
});

test('a prefixed media source never uses a buffer id again', () => {
  const ids: string[] = [];
  const element = Object.assign(document.createElement('video'), {
    webkitSourceAddId: (id: string) => ids.push(id),
    webkitSourceRemoveId: (id: string) => ids.push(`-${id}`),
  }) as unknown as PrefixedSourceElement;
  const source = new PrefixedMediaSource(element);
  const first = source.addSourceBuffer('video/mp4');
  source.addSourceBuffer('audio/mp4');
  source.removeSourceBuffer(first);
  // The second removal must do nothing. The next id is 2: a number taken from the count of buffers
  // would be 1, which the audio buffer still has.
  source.removeSourceBuffer(first);
  source.addSourceBuffer('video/mp4');
  expect(ids).toEqual(['0', '1', '-0', '2']);
  element.dispatchEvent(new Event('webkitsourceclose'));
  expect(source.activeSourceBuffers).toHaveLength(0);
});
