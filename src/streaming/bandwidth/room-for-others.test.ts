import { expect, test } from 'vitest';
import type { LoaderContext } from '../loader-context';
import { areOthersDue, grantRoomFor } from './room-for-others';

/** Makes a loader with these seconds of buffered media. The network carries 1000 bytes per second. */
function makePlayingLoader(pictureAhead: number, soundAhead: number, expectedSound = 0) {
  const makeTrack = (seconds: number) => ({
    buffered: { getSecondsAfter: () => seconds },
    getExpectedBytes: () => expectedSound,
    requests: [{}],
  });
  const arrivals = { isQuiet: () => false, othersEnd: 0, restEnd: 0 };
  return {
    bandwidthEstimator: { arrivals, getPredictedByteRate: () => 1000, getDelayEstimate: () => 0 },
    mediaSource: { mediaSource: {} },
    videoTrack: makeTrack(pictureAhead),
    audioTrack: makeTrack(soundAhead),
    manifest: {},
    currentTime: 0,
  } as unknown as LoaderContext;
}

test.each([
  ['a short script comes while the media lasts', 500, 1, 1, 0, true, false],
  ['a short script waits if less is buffered', 500, 1, 0.4, 0, false, false],
  ['a short script waits while the picture has to wait for sound', 500, 1, 1, 600, false, false],
  ['a long script needs more media, and gets the network to itself', 2000, 4, 4, 0, true, true],
  ['a long script waits if less is buffered', 2000, 4, 2, 0, false, false],
  ['a long script goes first once nearly enough is buffered', 2000, 4, 3.3, 0, false, false],
  ['the picture must last until the sound on its way has come, too', 2000, 4, 4, 1000, false, false],
])('%s', (_, bytes, pictureAhead, soundAhead, expectedSound, hasRoom, mediaRests) => {
  const loader = makePlayingLoader(pictureAhead, soundAhead, expectedSound);
  const { arrivals } = loader.bandwidthEstimator;
  expect(grantRoomFor(bytes, loader)).toBe(hasRoom);
  expect(arrivals.restEnd > Date.now()).toBe(mediaRests);
  if (hasRoom && !mediaRests) expect(grantRoomFor(bytes, loader)).toBe(false);
  // If the page is waiting for a download that can nearly start, no more media is requested.
  const isNearlyThere = areOthersDue(loader);
  expect(isNearlyThere).toBe(!hasRoom && soundAhead > 3 && !expectedSound);
});

test('scripts that come together keep the network busy for as long as all of them take', () => {
  const loader = makePlayingLoader(10, 10);
  const start = Date.now();
  for (const bytes of [600, 200]) expect(grantRoomFor(bytes, loader)).toBe(true);
  expect(loader.bandwidthEstimator.arrivals.othersEnd - start).toBeGreaterThanOrEqual(2390);
});

test.each([
  ['nobody waits for a picture that comes no nearer', 0, 0, 500, true],
  ['a picture whose media was requested from a far server comes first', 0, 1, 500, false],
  ['a picture whose media is there has the processor to itself', 1, 0, 500, false],
  ['but not for ever', 1, 1, 3000, true],
])('%s', (_, pictureAhead, requestCount, quietMs, hasRoom) => {
  const track = { buffered: { getSecondsAfter: () => pictureAhead }, requests: Array(requestCount) };
  const arrivals = { isQuiet: (milliseconds = 300) => quietMs > milliseconds };
  const loader = {
    awaitsPicture: true,
    bandwidthEstimator: { arrivals },
    videoTrack: track,
    audioTrack: track,
  };
  expect(grantRoomFor(500, loader as unknown as LoaderContext)).toBe(hasRoom);
});
