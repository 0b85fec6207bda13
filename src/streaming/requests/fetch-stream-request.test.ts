/*
 * Feeds `FetchStreamRequest` a stubbed response made of blocks of given lengths, and checks how it
 * regroups them. `receive` empties the transport at each progress event and once more at the end,
 * so a full run of n blocks gives n + 1 entries. An entry shows what was ready at that moment,
 * which may be nothing.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { LoaderPolicy } from '../loader-policy';
import { FetchStreamRequest } from './fetch-stream-request';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

/** Streams blocks of these lengths. Returns the lengths that could be taken at each progress event, and at the end. */
async function receive(lengths: number[], policy: Partial<LoaderPolicy> = {}, fails = false, isAwaited = false) {
  const stream = new ReadableStream<Uint8Array>({
    start(controller) {
      for (const length of lengths) controller.enqueue(new Uint8Array(length));
      if (!fails) controller.close();
    },
    // The stream asks for more only once its queue has room. Failing here instead of in `start`
    // lets the queued block be read first, since `error` drops whatever is still queued.
    pull(controller) {
      if (fails) controller.error(new Error('gone'));
    },
  });
  vi.stubGlobal('fetch', async () => new Response(stream, { headers: { 'content-type': 'video/mp4' } }));
  const taken: number[][] = [];
  const request = await new Promise<FetchStreamRequest>((resolve) => {
    const take = () => {
      const blocks: number[] = [];
      while (transport.hasData()) blocks.push(transport.takeData().length);
      taken.push(blocks);
      // Makes each event take 60 ms, so that after two of them more than the 100 ms of gathering
      // have passed.
      if (vi.isFakeTimers()) vi.advanceTimersByTime(60);
    };
    const onDone = () => {
      take();
      resolve(transport);
    };
    const otherHost = { getOtherUrl: () => '', onOtherHost() {} };
    const callbacks = { onSent() {}, onHeaders() {}, onProgress: take, onDone, ...otherHost };
    const fullPolicy = Object.assign(new LoaderPolicy(), policy);
    const transport = new FetchStreamRequest(fullPolicy, 'https://a.test/', callbacks, 1000, isAwaited);
  });
  return { taken, request };
}

// In the first row, 9000 bytes are fewer than the 16,384 that a first block needs, but 18,000 are
// enough. They are flushed after the second event, so the third one takes them. In the second row,
// 30,000 counts as large, so the 100 gathered bytes are flushed ahead of it to keep the order.
test.each([
  // The newest block is held back until it is known whether another one follows.
  ['gathers small blocks', [9000, 9000, 100, 200], {}, [[], [], [18_000], [], [300]]],
  ['passes large blocks on', [20_000, 100, 30_000], {}, [[], [20_000], [], [100, 30_000]]],
  [
    'holds nothing of a segment in the making',
    [10, 20],
    { subfragmentedFmp4: true, noMp4HoldbackChunk: true, optimizeLengthlessMp4: true },
    [[10], [20], [8]],
  ],
])('%s', async (_, lengths, policy, expected) => {
  const { taken, request } = await receive(lengths, policy);
  expect(taken).toEqual(expected);
  expect([request.isSuccess(), request.hasStreamError()]).toEqual([true, false]);
});

// At 120 ms the gathered 1100 bytes exceed the 1000 required for headers, so they go out far below
// the usual 16,384. At 240 ms the next flush is due and hands out 700, before the block of 800 is
// stored. That block and the last one leave together as 1700.
test('hands out what playback waits for while little arrives', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  const { taken } = await receive([500, 600, 700, 800, 900], {}, false, true);
  expect(taken).toEqual([[], [], [1100], [], [700], [1700]]);
});

test('tells that the body broke off', async () => {
  const { request } = await receive([100], {}, true);
  expect([request.hasStreamError(), request.getErrorText()]).toEqual([true, 'Error: gone']);
});
