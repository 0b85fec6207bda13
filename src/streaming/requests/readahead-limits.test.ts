import { expect, test } from 'vitest';
import { MemoryLimit } from '../buffers/memory-limit';
import type { StreamTrack } from '../buffers/stream-track';
import type { LoaderContext } from '../loader-context';
import { LoaderPolicy } from '../loader-policy';
import { ReadaheadLimits } from './readahead-limits';

test.each([
  ['wants media', false, 30, true],
  ['wants to rest', true, 30, false],
  ['wants to rest, with little left to play', true, 12, true],
])('a platform that %s', (_, isRestWanted, bufferedEnd, getsMedia) => {
  const currentTime = 10;
  const loader = {
    policy: new LoaderPolicy(),
    manifest: {},
    formatSelector: { constraint: {} },
    mediaSource: { isRestWanted: () => isRestWanted },
    getSourceBuffer: () => null,
    currentTime,
    lastSeekTime: 0,
  };
  const limits = new ReadaheadLimits(loader as unknown as LoaderContext);
  const buffered = { getSecondsAfter: () => bufferedEnd - currentTime, memoryLimit: new MemoryLimit() };
  const limit = limits.getRequestLimit({ maxAppendedBitrate: 1000, buffered } as unknown as StreamTrack);
  expect(limit > bufferedEnd).toBe(getsMedia);
});
