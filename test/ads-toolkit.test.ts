/*
 * Runs the ads toolkit on a small page of its own, without the player around it, on a desktop and
 * as a phone. Some tests press the page's buttons and follow its list of events. Others send
 * commands from the bridge frame, whose `heard` list shows what came back from the video elements
 * of the outer page. The reports at the ads' server are the final proof. They are read from a log
 * that `openToolkitPage` empties, so each test sees only its own.
 */
import { type BrowserContextOptions, devices, type Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());

const phone = devices['Pixel 5'];

/**
 * The init script and the emptied log both have to come before `goto`: the script must run ahead
 * of the page's own, and the first requests of the page must be kept.
 */
async function openToolkitPage(ad: string, device: BrowserContextOptions = {}): Promise<Page> {
  const page = await pages.browser.newPage(device);
  // Switches off the experiments of the ads toolkit.
  await page.addInitScript('window.zvTestRunner = true');
  pages.service.requests.length = 0;
  await page.goto(`${pages.service.origin}/ads/toolkit?ad=${ad}`);
  return page;
}

/**
 * The text matches any part of an entry, and several entries can match, so the first one is taken.
 */
const waitForEvent = (page: Page, event: string) => page.locator('#events li', { hasText: event }).first().waitFor();
/**
 * Reaches only the elements that exist now. A later load puts an element back to its default
 * speed, so this has to be called once the ad is loaded.
 */
const hurry = (page: Page) =>
  page.evaluate(`for (const video of document.querySelectorAll('#ads video')) video.playbackRate = 6`);

const getTracked = () =>
  pages.service
    .getRequests('ad')
    .filter(({ url }) => url.pathname === '/ads/track')
    .map(({ url }) => `${url.searchParams.get('ad')} ${url.searchParams.get('event')}`)
    .sort();

const watched = ['impression', 'creativeView', 'start', 'firstQuartile', 'midpoint', 'thirdQuartile', 'complete'];

test.each<[string, string, BrowserContextOptions, string[]]>([
  ['on a phone, in an element of its own', 'video', phone, watched.map((event) => `own ${event}`)],
  ['on a desktop, in a player of the service', 'video', {}, watched.map((event) => `own ${event}`)],
  ['in the place of one that fails', 'replaced', phone, ['gone error', ...watched.map((event) => `spare ${event}`)]],
])('an ad plays %s, and the content goes on', async (_, ad, device, events) => {
  const page = await openToolkitPage(ad, device);
  await page.click('#play');
  await waitForEvent(page, 'start');
  await hurry(page);
  await waitForEvent(page, 'allAdsCompleted');
  await page.waitForFunction(`!document.querySelector('#content').paused`);
  const own = page.locator('#ads video[title=Advertisement]');
  // `offsetParent` is null for an element that isn't displayed, so the list holds only ad videos
  // that would still cover the content.
  expect(await own.evaluateAll((videos) => videos.filter((video) => (video as HTMLElement).offsetParent))).toEqual([]);
  await expect.poll(getTracked).toEqual(events.sort());
  // Surely found, because the poll above has just seen a `complete` in each of the cases.
  const seen = pages.service.getRequests('ad').find(({ url }) => url.searchParams.get('event') === 'complete')!;
  // The parameter holds a whole query string of its own. The first parse decodes it, and this one
  // splits it.
  const report = new URLSearchParams(seen.url.searchParams.get('acvw')!);
  expect(Object.fromEntries(report)).toMatchObject({ avms: 'geo', c: '1' });
  await page.close();
});

test('the toolkit in another frame plays ads in the elements of this one, one loaded ahead', async () => {
  const page = await openToolkitPage('video', phone);
  // Locators look up their element at each use, so these stand for the first and second place in
  // the page.
  const [first, second] = [0, 1].map((index) => page.locator('#ads video').nth(index));
  await page.click('#drive');
  const bridge = page.frames().find((frame) => frame.url().includes('/bridge'))!;
  await bridge.waitForFunction(`heard.includes('timeupdate')`);
  // Pauses in the outer page itself, to see that the toolkit in the other frame learns of it.
  await page.evaluate(`document.querySelector('#ads video').pause()`);
  await bridge.waitForFunction(`heard.includes('pause')`);
  await page.click('#ads');
  await bridge.waitForFunction(`heard.includes('videoClick')`);

  // Loads the second element while the first is still to be played, so that the swap below finds
  // its film ready.
  await bridge.evaluate(`
    send('displayContainer', 'getPreloadDisplay');
    send('preloadVideoDisplay', 'load', { videoUrl: '/ads/tea.mp4', mimeType: 'video/mp4' });
    send('videoDisplay', 'play')`);
  await hurry(page);
  await bridge.waitForFunction(`heard.includes('end')`);
  await first.waitFor({ state: 'hidden' });
  // Empties the list first. Otherwise the `timeupdate` of the first film would satisfy the next
  // wait.
  await bridge.evaluate(`
    heard = [];
    send('displayContainer', 'swapVideoDisplays');
    send('videoDisplay', 'startTracking');
    send('displayContainer', 'showVideo');
    send('videoDisplay', 'play')`);
  await bridge.waitForFunction(`heard.includes('timeupdate')`);
  await second.waitFor({ state: 'visible' });
  await page.close();
});

test('the page sees what the viewer does in the frame above it', async () => {
  const page = await openToolkitPage('video');
  const bridge = page.frames().find((frame) => frame.url().includes('/bridge'))!;
  // Not awaited yet: the listener has to be there before the bridge sends the press.
  const place = page.evaluate(`new Promise((resolve) =>
    document.querySelector('#ads').addEventListener('mousedown', (event) => resolve([event.clientX, event.clientY])))`);
  const { x = 0, y = 0 } = (await page.locator('#ads').boundingBox()) ?? {};
  await bridge.evaluate(`send('mouse', 'mousedown', { clientX: 10, clientY: 20 })`);
  // The frame's coordinates count from the corner of `#ads`. With a left edge at 8.5, a press at
  // 10 has to arrive at 18.
  expect(await place).toEqual([Math.floor(x + 10), Math.floor(y + 20)]);
  await page.close();
});

test('a movie of the old plug-in is driven from its first call to its last ping', async () => {
  const page = await openToolkitPage('movie');
  await page.click('#play');
  await waitForEvent(page, 'allAdsCompleted');
  // Unlike the other ads here, the movie also reports `stop` after `complete`.
  await expect.poll(getTracked).toEqual([...watched, 'stop'].map((event) => `movie ${event}`).sort());
  expect(await page.locator('embed').count()).toBe(0);
  await page.close();
});
