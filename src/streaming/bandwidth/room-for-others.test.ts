/*
 * Checks when a page may download something else beside the media, by calling grantRoomFor on
 * hand-made loaders. While media plays, the answer depends on the buffered seconds and on earlier
 * grants, which grantRoomFor records in the shared arrivals object, so the order of calls matters.
 * Before the first picture shows, only requests, buffered media and the quiet time count.
 */
import { expect, test } from 'vitest';
import type { LoaderContext } from '../loader-context';
import { LivePicture } from '../quality/live-picture';
import { RecordedPicture } from '../quality/recorded-picture';
import type { RequestScheduler } from '../requests/request-scheduler';
import { grantRoomFor } from './room-for-others';

/** Makes a loader with these seconds of buffered media. The network carries 1000 bytes per second. */
function makePlayingLoader(pictureAhead: number, soundAhead: number, expectedSound = 0, isLive = false) {
  const makeTrack = (seconds: number) => ({
    buffered: { getSecondsAfter: () => seconds },
    getExpectedBytes: () => expectedSound,
    getArrivingBytes: () => 0,
    requests: [{ info: { fragments: [{ stream: {} }] } }],
  });
  // With isQuiet false and no readyState on the media source, only an ample buffer can give room.
  // Both times start in the past, as if no download had been granted yet.
  const arrivals = { isQuiet: () => false, othersEnd: 0, restEnd: 0 };
  const loader = {
    bandwidthEstimator: { arrivals, getDelayEstimate: () => 0 },
    requestSizer: { getCurrentByteRate: () => 1000, playbackRate: 1 },
    mediaSource: { mediaSource: {} },
    videoTrack: makeTrack(pictureAhead),
    audioTrack: makeTrack(soundAhead),
    manifest: { getAverageSegmentDuration: () => 5 },
    formatSelector: { getNeededByteRate: () => 100 },
    currentTime: 0,
  } as unknown as LoaderContext;
  // The picture gets the loader before the loader has a picture. Object.assign then adds it to
  // that same object, so both see the same tracks.
  const picture = new (isLive ? LivePicture : RecordedPicture)(loader, {} as RequestScheduler);
  return Object.assign(loader, { picture });
}

test.each([
  ['a script gets the network to itself while the media lasts', 2000, 4, 4, 0, false, true, true],
  ['a script waits if less is buffered', 2000, 4, 2, 0, false, false, false],
  ['a script waits while the picture has to wait for sound', 2000, 3.5, 3.5, 1000, false, false, false],
  ['with less media, a script may load, but the next one has to wait', 500, 1.8, 1.8, 0, true, true, false],
  ['a script waits if hardly anything is left beside a live segment', 500, 1, 1, 0, true, false, false],
])('%s', (_, bytes, pictureAhead, soundAhead, expectedSound, isLive, hasRoom, mediaRests) => {
  const loader = makePlayingLoader(pictureAhead, soundAhead, expectedSound, isLive);
  const { arrivals } = loader.bandwidthEstimator;
  expect(grantRoomFor(bytes, loader)).toBe(hasRoom);
  expect(arrivals.restEnd > Date.now()).toBe(mediaRests);
  // Only the fourth row gets here. Its first grant of 500 bytes moved othersEnd 1500 ms ahead,
  // which counts as another 0.5 seconds of download, so the same buffer is no longer ample.
  if (hasRoom && !mediaRests) expect(grantRoomFor(bytes, loader)).toBe(false);
});

test('scripts that come together keep the network busy for as long as all of them take', () => {
  const loader = makePlayingLoader(10, 10);
  const start = Date.now();
  for (const bytes of [600, 200]) expect(grantRoomFor(bytes, loader)).toBe(true);
  // The grants add up: 600 bytes take 0.6 seconds alone and count as 1800 ms, and 200 bytes add
  // 600 ms, which makes 2400.
  expect(loader.bandwidthEstimator.arrivals.othersEnd - start).toBeGreaterThanOrEqual(2390);
});

test.each([
  ['nobody waits for a picture that comes no nearer', 0, 0, 500, true],
  ['a picture whose media was requested from a far server comes first', 0, 1, 500, false],
  ['a picture whose media is there has the processor to itself', 1, 0, 500, false],
  ['but not for ever', 1, 1, 3000, true],
])('%s', (_, pictureAhead, requestCount, quietMs, hasRoom) => {
  const track = { buffered: { getSecondsAfter: () => pictureAhead }, requests: Array(requestCount) };
  // The default of 300 applies when grantRoomFor passes undefined, as it does if no media is
  // coming. Otherwise it passes 2000, so 500 quiet milliseconds are enough only in the first row.
  const arrivals = { isQuiet: (milliseconds = 300) => quietMs > milliseconds };
  const loader = {
    awaitsPicture: true,
    bandwidthEstimator: { arrivals },
    videoTrack: track,
    audioTrack: track,
  };
  expect(grantRoomFor(500, loader as unknown as LoaderContext)).toBe(hasRoom);
});
