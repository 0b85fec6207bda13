import { afterEach, expect, test, vi } from 'vitest';
import { BlobReader } from './blob-reader';

afterEach(() => vi.unstubAllGlobals());

/** What a page may have instead of a worker that reads. */
const workers = {
  'a worker': Worker,
  'a worker that never answers': class extends Worker {
    override postMessage() {}
  },
  'a worker that the page forbids': class {
    onerror = () => {};
    constructor() {
      setTimeout(() => this.onerror());
    }
    postMessage() {}
    terminate() {}
  },
  'no worker': undefined,
};

test.each(Object.entries(workers))('blobs are read in their order with %s', async (_, worker) => {
  vi.stubGlobal('Worker', worker);
  const reader = new BlobReader();
  const reads = ['first', 'second'].map((text) => reader.read(new Blob([text])));
  const texts = (await Promise.all(reads)).map((bytes) => new TextDecoder().decode(bytes));
  expect(texts).toEqual(['first', 'second']);
});
