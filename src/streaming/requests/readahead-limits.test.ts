/*
 * Checks how far `getRequestLimit` lets a track load when the platform wants a rest, and when a
 * picture is missing after a seek. `getReadahead` fakes just the parts of loader and track that
 * these paths use, and subtracts the current time from the limit.
 */
import { expect, test } from 'vitest';
import { MemoryLimit } from '../buffers/memory-limit';
import type { StreamTrack } from '../buffers/stream-track';
import type { LoaderContext } from '../loader-context';
import { LoaderPolicy } from '../loader-policy';
import { ReadaheadLimits } from './readahead-limits';

/** Returns how many seconds ahead of playback may be requested, for media of 1000 bytes per second. */
function getReadahead(
  values: Partial<LoaderContext>,
  secondsAhead: number,
  isRestWanted = false,
  lastAnswerTime = 0,
): number {
  const loader = {
    policy: new LoaderPolicy(),
    manifest: {},
    formatSelector: { constraint: {} },
    mediaSource: { isRestWanted: () => isRestWanted },
    getSourceBuffer: () => null,
    currentTime: 10,
    ...values,
  };
  const buffered = { getSecondsAfter: () => secondsAhead, memoryLimit: new MemoryLimit() };
  const track = { maxAppendedBitrate: 1000, buffered, lastAnswerTime, requests: [] } as unknown as StreamTrack;
  return new ReadaheadLimits(loader as unknown as LoaderContext).getRequestLimit(track) - loader.currentTime;
}

// A rest puts the limit at the current time, which makes the readahead 0. It applies only with
// more than 5 seconds buffered, so 20 seconds lead to a rest and 2 don't.
test.each([
  ['wants media', false, 20, true],
  ['wants to rest', true, 20, false],
  ['wants to rest, with little left to play', true, 2, true],
])('a platform that %s', (_, isRestWanted, secondsAhead, getsMedia) => {
  expect(getReadahead({ lastSeekTime: 0 }, secondsAhead, isRestWanted) > secondsAhead).toBe(getsMedia);
});

test.each([
  ['has its picture', false, 3000, false],
  ['may still show its picture', true, 500, false],
  ['needs more for a picture, as of a slide show', true, 3000, true],
])('after a seek, an element that %s', (_, awaitsPicture, msSinceAnswer, getsMuch) => {
  // The seek is 4 seconds old, past the 1000 ms in which only the picture's own media is
  // requested. The limit that grows after a seek still holds, unless the picture is awaited and
  // the last answer is over 1000 ms old, as in the third row.
  const now = Date.now();
  const readahead = getReadahead({ lastSeekTime: now - 4000, awaitsPicture }, 0, false, now - msSinceAnswer);
  expect(readahead > 60).toBe(getsMuch);
});
