/*
 * Drives the end screen on a fake application with faked timers and no real playback. `parse`
 * turns one raw video card into end screen data, `open` builds the end screen from it and returns
 * the card's element, and `enter` publishes a cue range's `onEnter` by hand, as playback would.
 * The stubbed `Image` collects requested addresses in `pinged`. The cases cover size classes,
 * placement, skipping, clicks and disposal.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayerModuleApi } from '../../../player/api/module-api';
import { FakeApplication } from '../../../player/app/fake-application';
import { VideoData } from '../../../videodata/video-data';
import { CreatorEndscreen } from './creator-endscreen';
import { chooseSizeClass, placeElement } from './element-layout';
import { parseEndscreenRenderer } from './endscreen-data';

let application: FakeApplication;
let api: PlayerModuleApi;
let endscreen: CreatorEndscreen | undefined;
let pinged: { src?: string }[];

beforeEach(() => {
  vi.useFakeTimers();
  application = new FakeApplication();
  const { rootView, players } = application;
  // Appends to the fake root directly, so that `open` can find the card with a selector and the
  // last test can compare `innerHTML`.
  rootView.insertIntoPlayerLayer = (element) => void rootView.element.appendChild(element);
  players.mainPlayer.videoData = new VideoData({ is_dni: '1' });
  // The space and the slash show how the nonce is escaped in a ping: the space becomes `%20`, the
  // slash stays.
  players.mainPlayer.videoData.clientPlaybackNonce = 'a b/c';
  api = new PlayerModuleApi(application);
  pinged = [];
  vi.stubGlobal(
    'Image',
    class {
      constructor() {
        pinged.push(this);
      }
    },
  );
});

afterEach(() => {
  // `endscreen` keeps its value between tests, and the last test disposes it itself, so `dispose`
  // has to bear repeated calls.
  endscreen?.dispose();
  application.dispose();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const element = {
  style: 'VIDEO',
  endpoint: { watchEndpoint: { videoId: 'next' }, loggingUrls: [{ baseUrl: '/click?[CPN]&%5BMT%5D&%5bMT%5d&[NAME]' }] },
  left: 0.7,
  top: 0.1,
  width: 0.25,
  aspectRatio: 16 / 9,
  startMs: 1000,
  endMs: 2000,
};

const parse = (extras = {}) =>
  parseEndscreenRenderer({ elements: [{ endscreenElementRenderer: element }], startMs: 1000, ...extras }, 'current');

function open(extras = {}): HTMLElement {
  endscreen = new CreatorEndscreen(api, parse(extras));
  return application.rootView.element.querySelector<HTMLElement>('.zvp-ce-element')!;
}

function enter(id: string): void {
  const ranges = application.players.mainPlayer.cueRanges.getCueRanges();
  ranges.find((range) => range.id === id)!.publish('onEnter');
}

// 604 is 34 away from 570 and 36 from 640. 605 is 35 away from both, so the larger one wins.
// Widths outside the list get its first or last entry.
test.each([
  [300, 346],
  [604, 570],
  [605, 640],
  [2500, 1920],
])('a player %i px wide has the sizes for %i px', (width, expected) => {
  expect(chooseSizeClass(width)).toBe(`zvp-ce-size-${expected}`);
});

test('a card has its place on the picture, not in the player', () => {
  // The left edge is 0.7 * 480 = 336 and the top is 45 + 0.1 * 270 = 72. Picture and card have the
  // same aspect ratio, so the height is also a quarter: 67.5, rounded to 68.
  expect(placeElement(parse().elements[0], { left: 0, top: 45, width: 480, height: 270 })).toEqual({
    rect: { left: 336, top: 72, width: 120, height: 68 },
    quadrantClass: 'zvp-ce-top-right-quad',
  });
});

test.each([
  ['playing', 1, false],
  ['paused', 2, true],
])('a creator who wants no end screen ends the video, unless it is %s', (_state, playerState, isShown) => {
  vi.spyOn(api, 'getPlayerState').mockReturnValue(playerState);
  const seekTo = vi.spyOn(api, 'seekTo').mockImplementation(() => {});
  const card = open({ skipEndscreen: true });
  // This range has to be entered first, because it decides about skipping, and the card's range
  // only reads the result.
  enter('zvp-ce-in-endscreen');
  enter('zvp-ce-element-element-0');
  expect(card.classList.contains('zvp-ce-element-show')).toBe(isShown);
  expect(seekTo).toHaveBeenCalledTimes(isShown ? 0 : 1);
});

test('a click waits a second for its reports, then the next video plays in the player', () => {
  const openVideo = vi.spyOn(application.loading, 'openVideo').mockImplementation(() => {});
  const card = open();
  enter('zvp-ce-element-element-0');
  card.click();
  expect(pinged.map(({ src }) => src)).toEqual(['/click?a%20b/c&0.00&%5bMT%5d&[NAME]']);
  // The stubbed images never finish loading, so only the limit of 1000 ms can open the target: not
  // yet after 900 ms, and exactly once afterwards.
  vi.advanceTimersByTime(900);
  expect(openVideo).not.toHaveBeenCalled();
  vi.advanceTimersByTime(5000);
  expect(openVideo).toHaveBeenCalledTimes(1);
  expect(openVideo.mock.calls[0][0]).toBe('next');
});

test('nothing stays behind', () => {
  const countRanges = () => application.players.mainPlayer.cueRanges.getCueRanges().length;
  const rangesBefore = countRanges();
  open();
  // Showing a card sets a class on the player's root, which gives the `className` check below
  // something to find.
  enter('zvp-ce-element-element-0');
  endscreen!.dispose();
  expect(countRanges()).toBe(rangesBefore);
  expect(application.rootView.element.innerHTML).toBe('');
  expect(application.rootView.element.className).toBe('');
});
