import { type Browser, devices, type Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());

const phone = devices['Pixel 5'];

async function openToolkitPage(ad: string, device: Parameters<Browser['newPage']>[0]): Promise<Page> {
  const page = await pages.browser.newPage(device);
  // The toolkit tries nothing out here.
  await page.addInitScript('window.zvTestRunner = true');
  pages.service.requests.length = 0;
  await page.goto(`${pages.service.origin}/ads/toolkit?ad=${ad}`);
  return page;
}

const waitForEvent = (page: Page, event: string) => page.locator('#events li', { hasText: event }).first().waitFor();
const hurry = (page: Page) =>
  page.evaluate(`for (const video of document.querySelectorAll('#ads video')) video.defaultPlaybackRate = video.playbackRate = 6`);

const getTracked = () =>
  pages.service
    .getRequests('ad')
    .filter(({ url }) => url.pathname === '/ads/track')
    .map(({ url }) => `${url.searchParams.get('ad')} ${url.searchParams.get('event')}`);

const watched = ['impression', 'creativeView', 'start', 'firstQuartile', 'midpoint', 'thirdQuartile', 'complete'];

test('on a phone, an ad plays in an element of its own, and the content goes on', async () => {
  const page = await openToolkitPage('video', phone);
  await page.click('#play');
  await waitForEvent(page, 'start');
  await hurry(page);
  await waitForEvent(page, 'allAdsCompleted');
  await page.waitForFunction(`!document.querySelector('#content').paused`);
  await expect.poll(() => getTracked().sort()).toEqual(watched.map((event) => `own ${event}`).sort());
  await page.close();
});

test('the toolkit in another frame plays an ad in that element', async () => {
  const page = await openToolkitPage('video', phone);
  await page.click('#drive');
  const bridge = page.frames().find((frame) => frame.url().includes('/bridge'))!;
  await bridge.waitForFunction(`heard.includes('timeupdate')`);
  await hurry(page);
  await bridge.waitForFunction(`heard.includes('end')`);
  await page.close();
});

test('a creative of the old plug-in is driven from its first call to its last ping', async () => {
  const page = await openToolkitPage('movie', {});
  await page.click('#play');
  await waitForEvent(page, 'allAdsCompleted');
  await expect.poll(() => getTracked().sort()).toEqual([...watched, 'stop'].map((event) => `movie ${event}`).sort());
  await page.close();
});

test('on a desktop, the ad plays in a player of the service', async () => {
  const page = await openToolkitPage('video', {});
  await page.click('#play');
  await waitForEvent(page, 'start');
  await page.close();
});
