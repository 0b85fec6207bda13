/*
 * Runs the ad video player against a mock element on a fake clock and compares the events it
 * reports with those expected, in order. Each test starts tracking before it loads a file, because
 * the player hears the element only from then on.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AdVideoElement } from './ad-video-element';
import { MockVideoElement } from './mock-video-element';

const IPHONE = 'Mozilla/5.0 (iPhone; CPU iPhone OS 12_0 like Mac OS X)';
const IPAD = 'Mozilla/5.0 (iPad; CPU OS 12_0 like Mac OS X) Version/12.0 Safari/604.1';
let mock: MockVideoElement;
let player: AdVideoElement;
let heard: string[];

beforeEach(() => {
  vi.useFakeTimers();
  Object.assign(window, { vak: { testConfig: { videoElementMockDuration: 10 } } });
  mock = new MockVideoElement();
  player = new AdVideoElement(mock.element);
  heard = [];
  for (const type of ['loaded', 'start', 'play', 'pause', 'end', 'mediaLoadTimeout']) {
    // Looks up `heard` at each event, so a test that assigns a new array finds the later events
    // there.
    player.listen(type, () => heard.push(type));
  }
});

afterEach(() => {
  player.dispose();
  mock.dispose();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test('an ad is told of in order, once', () => {
  player.startTracking();
  player.load('a.mp4');
  player.play();
  vi.advanceTimersByTime(2000);
  player.pause();
  player.play();
  // 2 s before the pause and 9 s after it exceed the ad's 10 s, so it ends. The second `play`
  // brings no second "start".
  vi.advanceTimersByTime(9000);
  expect(heard).toEqual(['loaded', 'play', 'start', 'pause', 'play', 'end']);
  expect([player.hasPlayedTo(10), player.getDuration()]).toEqual([true, 10]);
});

test('an ad that never plays is given up once, after its time', () => {
  player.startTracking();
  mock.element.play = () => Promise.reject(new Error('Expected'));
  player.load('a.mp4');
  player.play();
  vi.advanceTimersByTime(9000);
  player.play();
  // 9000 + 999 ms is 1 ms short of the default limit of 10,000. The second `play` must not restart
  // the running timer.
  vi.advanceTimersByTime(999);
  expect(heard).toEqual(['loaded']);
  vi.advanceTimersByTime(10_000);
  expect(heard).toEqual(['loaded', 'mediaLoadTimeout']);
});

test('where the viewer can drag the ad, it goes back to what was seen', () => {
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(IPHONE);
  player.startTracking();
  player.load('a.mp4');
  player.play();
  vi.advanceTimersByTime(4000);
  // 4 s were seen, so jumps up to 4 + 1.5 = 5.5 are allowed: 6 is undone, while 5 below is kept.
  mock.element.currentTime = 6;
  expect(mock.element.currentTime).toBeCloseTo(4, 1);
  mock.element.currentTime = 5;
  expect(mock.element.currentTime).toBeCloseTo(5, 1);
});

test.each<[string, () => void, string[]]>([
  ['the toolkit plays it', () => player.play(), ['play', 'start']],
  ['the viewer plays it', () => void mock.element.play(), ['play', 'start']],
  [
    'it plays, even if it is paused at once',
    () => {
      player.play();
      player.pause();
    },
    ['play', 'start', 'pause'],
  ],
])('on an iPad, an ad that was loaded early starts only when %s', (_, play, events) => {
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(IPAD);
  player.startTracking();
  // The second file shows that `load` clears the state of the first; otherwise "loaded" and
  // "start" would be missing.
  for (const url of ['a.mp4', 'b.mp4']) {
    heard = [];
    player.load(url);
    vi.advanceTimersByTime(4000);
    expect(heard).toEqual(['loaded']);
    play();
    vi.advanceTimersByTime(1000);
    expect(heard).toEqual(['loaded', ...events]);
  }
});
