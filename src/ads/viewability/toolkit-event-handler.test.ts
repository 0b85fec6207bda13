/*
 * Takes a `ToolkitEventHandler` through whole ad lives on a page with real layout, using a fake
 * clock and a hand-made video state, and checks the reports. `beforeEach` renews the handler,
 * element, video and list of impressions, while the shared `toolkit` object reads these variables
 * only when called. `sendEvent` passes in an event and parses the returned report; `play` moves
 * media time and clock between events. Impressions take another path: the handler calls
 * `onImpression`, which collects them. An ad is tracked from its first event on, so tests send one
 * before they play time.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { VideoState } from './measured-ad';
import { type AdsToolkit, ToolkitEventHandler } from './toolkit-event-handler';

let handler: ToolkitEventHandler;
let element: HTMLElement;
let video: VideoState;
let impressions: [name: string, queryId: string, report: string][];
/** True while the ad's media time doesn't move. */
let isStalled = false;

const toolkit: AdsToolkit = {
  isTvOrConsole: false,
  // The inner function reads the variable anew at each call. This matters because `play` replaces
  // the `video` object instead of changing it.
  findVideoState: () => () => video,
  onImpression: (...impression) => impressions.push(impression),
};

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML = '<div style="position: fixed; left: 0; top: 0; width: 160px; height: 90px"></div>';
  element = document.body.firstElementChild as HTMLElement;
  video = { currentTime: 0, duration: 8, isVpaid: false, isZuvio: true, volume: 1 };
  impressions = [];
  isStalled = false;
  handler = new ToolkitEventHandler(toolkit);
});

afterEach(() => {
  handler.measurement.tracker.reset();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * Runs 20 steps of 50 ms per second. The media time moves before the clock, so a timer that fires
 * in a step already sees the new time. While `isStalled`, only the clock moves.
 */
function play(seconds: number): void {
  for (let step = 0; step < 20 * seconds; step++) {
    if (!isStalled) video = { ...video, currentTime: video.currentTime! + 0.05 };
    vi.advanceTimersByTime(50);
  }
}

/**
 * Ads with different `queryId`s still share one element here, so starting a second ad removes the
 * first.
 */
const sendEvent = (event: string, queryId = 'ad1') => {
  const { viewability } = handler.handleAdViewabilityEvent(queryId, { opt_adElement: element }, event);
  return new URLSearchParams(viewability);
};

/** Times in a report, rounded to tenths of a second. */
const readTimes = (report: URLSearchParams, key: string) =>
  report
    .get(key)!
    .split(',')
    .map((time) => Math.round(Number(time) / 100) / 10);

/**
 * Replacing the getter fires nothing by itself, so the event is dispatched by hand.
 */
function setHidden(isHidden: boolean): void {
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue(isHidden ? 'hidden' : 'visible');
  document.dispatchEvent(new Event('visibilitychange'));
}

test('an ad from its start to its end: what shows, what is heard, what stands still', () => {
  const start = sendEvent('start');
  expect(Object.fromEntries(start)).toMatchObject({ sv: '654', cb: 'j', e: '0', nas: '1', avms: 'geo', c: '1' });
  expect([start.get('sdk'), start.get('qi'), start.has('qmt')]).toEqual(['h', 'ad1', false]);
  play(2);
  const quarter = sendEvent('FirstQuartile');
  expect(readTimes(quarter, 'tos')).toEqual([2, 0, 0, 0, 0]);
  expect(readTimes(quarter, 'dvpt')).toEqual([2]);

  // Two thirds of the ad move out of view.
  element.style.left = `${-160 / 1.5}px`;
  // Elapsed time is credited by the old share or the lower of both, so an event right at the move
  // separates the 2 seconds in full view from those that follow.
  sendEvent('progress');
  play(1);
  video = { ...video, volume: 0 };
  sendEvent('mute');
  play(1);
  const half = sendEvent('midpoint');
  // A third of the width stays visible, which reaches 0.3 but not 0.5. The sums per threshold are
  // 2, 2, 2, 4, 4 seconds, and subtracting each one's left neighbour gives these bands.
  expect(readTimes(half, 'tos')).toEqual([2, 0, 0, 2, 0]);
  // Sound was on for 2 + 1 of the 4 seconds. `dvpt` counts from the first quartile; the progress
  // and mute events in between don't restart it.
  expect([readTimes(half, 'at'), readTimes(half, 'vpt'), readTimes(half, 'dvpt')]).toEqual([[3], [4], [2]]);
  expect([half.get('pt'), half.get('a'), half.get('tcm')]).toEqual(['100,100,33', '0', '1']);

  element.style.left = '0';
  sendEvent('progress');
  isStalled = true;
  play(3);
  isStalled = false;
  play(2);
  sendEvent('pause');
  // Only the clock moves here, because `play` would also move the media time of a paused video.
  vi.advanceTimersByTime(20_000);
  sendEvent('resume');
  play(2);
  const end = sendEvent('complete');
  // 8 is 2 + 1 + 1 + 2 + 2 seconds of playing. The 3 stalled seconds appear in `bt` alone, and the
  // 20 paused ones in neither.
  expect([readTimes(end, 'vpt'), readTimes(end, 'bt'), end.get('e'), end.get('nas')]).toEqual([[8], [3], '4', '1']);
  // The list has five entries although no third quartile event was sent.
  expect(end.get('pt')?.split(',')).toHaveLength(5);
  expect(vi.getTimerCount()).toBe(0);
});

test('impressions are told once, each with the whole report', () => {
  sendEvent('start');
  play(1.5);
  expect(impressions.map(([name]) => name)).toEqual(['measurable_impression']);
  // Many more updates follow, but `afterUpdate` skips a criterion whose `isRaised` is set, so
  // neither name comes twice.
  play(4);
  expect(impressions.map(([name, queryId]) => `${name} ${queryId}`)).toEqual([
    'measurable_impression ad1',
    'viewable_impression ad1',
  ]);
  const told = new URLSearchParams(impressions[1][2]);
  expect([told.get('pngs'), told.get('c')]).toEqual(['9s,15s', '1']);
  // The report to the toolkit doesn't count as sent: the event "viewable_impression" reports the same state bits again.
  expect(sendEvent('viewable_impression').get('ic')).toBe(told.get('ic'));
});

test('a hidden page is no view; its time is told', () => {
  sendEvent('start');
  play(1);
  setHidden(true);
  expect(vi.getTimerCount()).toBe(0);
  play(3);
  setHidden(false);
  play(1);
  const report = sendEvent('midpoint');
  expect(readTimes(report, 'vht')).toEqual([3]);
  // Hiding sets the stored exposure to 0, so the 3 hidden seconds reach no threshold. What remains
  // is two separate runs of 1 second.
  expect(readTimes(report, 'tos')).toEqual([2, 0, 0, 0, 0]);
  expect(impressions.map(([name]) => name)).toEqual(['measurable_impression']);
});

test('a look that is due when the page gets hidden does not start the next ones', () => {
  sendEvent('start');
  play(1);
  window.dispatchEvent(new Event('scroll'));
  // Leaves at most one frame between scroll and hiding, too little to change a time rounded to
  // tenths.
  vi.advanceTimersToNextFrame();
  setHidden(true);
  play(3);
  expect(vi.getTimerCount()).toBe(0);
  expect(readTimes(sendEvent('midpoint'), 'tos')).toEqual([1, 0, 0, 0, 0]);
});

test('an ad at the edge of a window that stands between two pixels shows as a whole', () => {
  // Cancels the frame's own offset, so that the element's top edge lies on that of the outer
  // window.
  element.style.top = `${-window.frameElement!.getBoundingClientRect().top}px`;
  vi.spyOn(window.top!, 'scrollY', 'get').mockReturnValue(100.33);
  expect(sendEvent('start').get('c')).toBe('1');
});

// 480.8 of 481.6 pixels is a share of 0.998 and must still count as whole. 266 of 270 rows is
// 0.985 and must fall into the band from 0.75 to 1.
test.each([
  ['cut off by a part of a pixel', new DOMRect(0, 0, 481.6, 270.4), new DOMRect(0, 0, 480.8, 270.4), [1, 0]],
  ['cut off by some rows', new DOMRect(0, 0, 480, 270), new DOMRect(0, 0, 480, 266), [0, 1]],
])('an observed ad, %s', (_, boundingClientRect, intersectionRect, times) => {
  // Keeps the browser from delivering entries of its own; the test passes in the only one.
  vi.spyOn(IntersectionObserver.prototype, 'observe').mockReturnValue();
  handler.measurement.state.isInIframe = true;
  sendEvent('start');
  const { observation } = handler.measurement.tracker.allTracked()[0];
  observation.handleIntersectionEntries([{ boundingClientRect, intersectionRect, time: 1 }]);
  play(1);
  expect(readTimes(sendEvent('progress'), 'tos').slice(0, 2)).toEqual(times);
});

test('ads in one place have numbers of their own', () => {
  sendEvent('start');
  play(2);
  // The 2 seconds of the first ad must not carry over, although the element is the same.
  expect(readTimes(sendEvent('start', 'ad2'), 'vpt')).toEqual([0]);
  play(1);
  const report = sendEvent('firstquartile', 'ad2');
  expect([readTimes(report, 'vpt'), report.get('nas')]).toEqual([[1], '1']);
});

test.each([
  ['by geometry', false, 3],
  ['by an observer', true, 2],
])('measured %s, fifty ads leave nothing behind', (_, isInIframe, count) => {
  const active = new Set<unknown>();
  for (const target of [window, document]) {
    vi.spyOn(target, 'addEventListener').mockImplementation((_: string, listener: unknown) => active.add(listener));
    vi.spyOn(target, 'removeEventListener').mockImplementation((_: string, listener) => active.delete(listener));
  }
  // Needs a `function`, not an arrow, because `this` is the observer to record.
  vi.spyOn(IntersectionObserver.prototype, 'observe').mockImplementation(function (this: unknown) {
    active.add(this);
  });
  vi.spyOn(IntersectionObserver.prototype, 'disconnect').mockImplementation(function (this: unknown) {
    active.delete(this);
  });
  handler.measurement.state.isInIframe = isInIframe;
  // Ads whose number leaves a remainder of 2 get no ending. The next start removes them, because
  // the element is the same, so `active` must not grow.
  for (let ad = 0; ad < 50; ad++) {
    sendEvent('start', `ad${ad}`);
    play(0.5);
    expect(active.size).toBe(count);
    // Some ads end with an event. After an error or a change of the video, only `releaseAd` is called.
    if (ad % 3 === 0) sendEvent('complete', `ad${ad}`);
    else if (ad % 3 === 1) handler.releaseAd(`ad${ad}`);
  }
  handler.releaseAd('ad49');
  expect([active.size, vi.getTimerCount()]).toEqual([0, 0]);
});

test('what cannot be measured is told once, and the ad goes on', () => {
  const pings: string[] = [];
  // The ping is sent by the outermost window that can be read.
  const { HTMLImageElement: TopImage } = window.top as typeof globalThis & Window;
  vi.spyOn(TopImage.prototype, 'src', 'set').mockImplementation((url) => pings.push(url));
  for (const name of ['visibilityState', 'webkitVisibilityState']) {
    vi.spyOn(document, name as 'visibilityState', 'get').mockReturnValue('' as DocumentVisibilityState);
  }
  sendEvent('start');
  sendEvent('midpoint');
  // Two events were sent, but the failure is reported only once.
  expect(pings).toHaveLength(1);
  expect(pings[0]).toMatch(/\/sitead\/gen_204\?id=tavrelvf&v=654v&r=pv&.*&url=http/);
  expect(vi.getTimerCount()).toBe(0);
});

test.each([
  ['an unknown event', 'instreamAdComplete', {}, ''],
  ['an ad without its element', 'start', {}, 'sv=654&cb=j&e=0&nas=0&msg=nf'],
  ['an overlay', 'start', { opt_bounds: { width: 1, height: 1 } }, 'sv=654&cb=j&e=0&nas=0&msg=ol'],
])('%s has no numbers', (_, event, options, report) => {
  // Calls the handler directly, because `sendEvent` would add an element. The last two cases both
  // lack one; `opt_bounds` alone turns `nf` into `ol`.
  expect(handler.handleAdViewabilityEvent('ad1', options, event).viewability).toBe(report);
});
