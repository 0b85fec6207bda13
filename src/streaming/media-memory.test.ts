/*
 * Reads blobs filled with a single value, so that the first and last byte tell whose media an
 * array holds. The spare memory is module state and carries over from one test to the next.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { readMedia, returnMemory } from './media-memory';

/**
 * Above the 262,144 bytes from which memory is reused; 524,288 are allocated for it.
 */
const SIZE = 300_000;
const makeBlob = (value: number, size = SIZE) => new Blob([new Uint8Array(size).fill(value)]);
/** Returns the length of an array, and its first and last value. */
const describe = (bytes: Uint8Array) => [bytes.length, bytes[0], bytes[bytes.length - 1]];

afterEach(() => vi.restoreAllMocks());

test('media goes where other media has been appended from, and never over media that is in use', async () => {
  const [first, second] = [await readMedia(makeBlob(1)), await readMedia(makeBlob(2))];
  returnMemory(first.buffer);
  const third = await readMedia(makeBlob(3, SIZE - 1));
  // The first array is empty because the third read took over its buffer.
  expect([first, second, third].map(describe)).toEqual([
    [0, undefined, undefined],
    [SIZE, 2, 2],
    [SIZE - 1, 3, 3],
  ]);
  // The next blob is larger than the returned memory.
  returnMemory(third.buffer);
  expect(describe(await readMedia(makeBlob(4, 10 * SIZE)))).toEqual([10 * SIZE, 4, 4]);
});

test("media arrives even if the browser's garbage collection runs during the read", async () => {
  const { gc } = window as unknown as { gc(): void };
  const reading = readMedia(makeBlob(5, 10 * SIZE));
  // The timer fires only after `readMedia` has started its read, so the collection meets a reader
  // in use.
  setTimeout(() => gc());
  expect(describe(await reading)).toEqual([10 * SIZE, 5, 5]);
});

test('browsers that only read into new memory do so', async () => {
  // A plain ReadableStream isn't a byte stream, so asking it for a BYOB reader throws, and the
  // check answers false.
  vi.spyOn(Blob.prototype, 'stream').mockImplementation(() => new ReadableStream());
  // Loads the module again, as another browser would.
  const again = './media-memory.ts?again';
  const { readMedia, returnMemory }: typeof import('./media-memory') = await import(/* @vite-ignore */ again);
  const bytes = await readMedia(makeBlob(5));
  returnMemory(bytes.buffer);
  await readMedia(makeBlob(6));
  expect(describe(bytes)).toEqual([SIZE, 5, 5]);
});
