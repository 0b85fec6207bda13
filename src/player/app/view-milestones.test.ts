/*
 * Checks which milestones a video gets, where they lie in milliseconds, and which addresses are
 * pinged when one is reached. `start` loads a video and hands back the cue ranges in the
 * milestones' namespace; the second test passes one of them to `handleViewMilestone` by hand
 * instead of playing up to it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { CueRange } from '../cues/cue-range';
import { FakeApplication } from './fake-application';

/**
 * The end of ranges that have no end within the video, equal to `AFTER_MEDIA_END`.
 */
const END = 2 ** 51;
const CONVERSION = 'https://www.zuvio.com/sitead/conversion';

let application: FakeApplication;

/** Loads a video and returns the cue ranges of its milestones. */
function start(videoArgs: Record<string, unknown>): CueRange[] {
  application = new FakeApplication();
  const { loading, players } = application;
  loading.loadVideoFromVars({ video_id: 'a', length_seconds: '200', ...videoArgs });
  players.mainPlayer.videoData.hlsvp = '//x';
  players.mainPlayer.raiseVideoDataChange();
  players.mainPlayer.raiseVideoDataChange();
  return players.mainPlayer.cueRanges.getCueRanges().filter(({ namespace }) => namespace === 'appad');
}

afterEach(() => {
  application.dispose();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

// A length of 200 seconds puts the first quarter at 0.25 * 200,000 = 50,000. A live video gets no
// milestones that depend on the length, and its delay of 10 seconds moves `engagedview` to 10,000.
test.for<[name: string, videoArgs: Record<string, unknown>, expected: [id: string, start: number, end: number][]]>([
  [
    'a video on demand',
    { pzv_billable_url: CONVERSION },
    [
      ['part2viewed', 1, END],
      ['engagedview', 1, END],
      ['videoplaytime25', 50_000, 200_000],
      ['videoplaytime50', 100_000, 200_000],
      ['videoplaytime75', 150_000, 200_000],
      ['videoplaytime100', 200_000, END],
      ['conversionview', 200_000, END],
    ],
  ],
  [
    'a live video',
    { pzv_billable_url: CONVERSION, live_playback: '1', delay: '10' },
    [
      ['part2viewed', 1, END],
      ['engagedview', 10_000, END],
    ],
  ],
  ['a video that nobody pays for', { pzv_conv_url: CONVERSION }, []],
])('%s has its milestones, each once', ([, videoArgs, expected]) => {
  // `start` raises the data change twice, so a milestone added again would appear here as a
  // duplicate.
  expect(start(videoArgs).map(({ id, start, end }) => [id, start, end])).toEqual(expected);
});

test('reaching a milestone pings its addresses and forgets it', () => {
  const images = vi.fn();
  // Pings are sent by setting an image's `src`, so this class records the addresses and requests
  // nothing.
  vi.stubGlobal(
    'Image',
    class {
      set src(url: string) {
        images(url);
      }
    },
  );
  const ranges = start({
    pzv_billable_url: CONVERSION,
    pzv_conv_url: `${CONVERSION}?a=1`,
    pzv_quartile50_beacon_url: '//x/half',
    adpings: 'videoplaytime50=%2F%2Fx%2Fad&videoplaytime50ondrel=%2F%2Fx%2Frel',
  });
  const half = ranges.find(({ id }) => id === 'videoplaytime50')!;
  application.milestones.handleViewMilestone(half);
  // The order is that of `handleViewMilestone`: the milestone's own address, the conversion
  // address with its label, then both kinds of ad pings. The missing masthead address causes no
  // ping.
  expect(images.mock.calls.flat()).toEqual([
    '//x/half',
    `${CONVERSION}?a=1&label=videoplaytime50`,
    '//x/ad',
    '//x/rel',
  ]);
  expect(application.players.mainPlayer.cueRanges.getCueRanges()).not.toContain(half);
});
