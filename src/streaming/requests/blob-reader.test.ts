/*
 * Runs the same two reads through `BlobReader` with each kind of `Worker` in turn, and expects the
 * same texts in the same order. The reader looks `Worker` up by its global name at the first
 * `read`, so the stub has to be in place before that.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { BlobReader } from './blob-reader';

afterEach(() => vi.unstubAllGlobals());

/** What a page may have instead of a worker that reads. */
const workers = {
  'a worker': Worker,
  'a worker that never answers': class extends Worker {
    /**
     * The blob never reaches the thread, so only the reader's own timeout of 1000 ms can settle
     * the reads.
     */
    override postMessage() {}
  },
  "a worker that can't read": class extends Worker {
    override postMessage() {
      // A string is no blob, so `readAsArrayBuffer` throws in the worker and the page gets an
      // `error` event.
      super.postMessage('no blob');
    }
  },
  'a worker that the page forbids': class {
    onerror = (_: Event) => {};
    constructor() {
      // Deferred because the reader sets its `onerror` only after this constructor has returned.
      setTimeout(() => this.onerror(new Event('error')));
    }
    postMessage() {}
    terminate() {}
  },
  'no worker': undefined,
};

test.each(Object.entries(workers))('blobs are read in their order with %s', async (_, worker) => {
  vi.stubGlobal('Worker', worker);
  const onPageError = vi.fn();
  window.addEventListener('error', onPageError, { once: true });
  const reader = new BlobReader();
  const reads = ['first', 'second'].map((text) => reader.read(new Blob([text])));
  const texts = (await Promise.all(reads)).map((bytes) => new TextDecoder().decode(bytes));
  expect(texts).toEqual(['first', 'second']);
  expect(onPageError).not.toHaveBeenCalled();
  window.removeEventListener('error', onPageError);
});
