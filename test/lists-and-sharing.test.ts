/*
 * Checks the playlist menu and the share dialog of an embedded player, by keyboard, by touch and
 * for screen readers. `playList` opens a video together with a list and leaves its page in the
 * shared variable `page`, from which the other helpers read. A test that opens its page itself
 * must store it there too, because the cleanup after each test closes that page's whole context.
 */
import type { BrowserContextOptions, Page } from 'playwright';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;
let page: Page;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());
afterEach(async () => {
  pages.service.behave();
  await page.context().close();
});

async function playList(list: string, options?: BrowserContextOptions): Promise<void> {
  const context = await pages.browser.newContext(options);
  page = await context.newPage();
  await page.goto(`${pages.service.origin}/embed/zvSampleAll?autoplay=1&list=${list}`);
  // Waits for the video only. The list may still be on its way, so a test that needs it at once
  // has to wait for it separately.
  await page.waitForFunction(`document.querySelector('video')?.currentTime > 0.1`);
}

const getTitle = () => page.evaluate<string>(`document.querySelector('.html5-video-player').getVideoData().title`);

test('a long list that gets lost at first is played by keys alone, also shuffled under the open menu', async () => {
  // Must come before the page loads. Only one request fails, so the list can appear only if the
  // player asks again.
  pages.service.misbehave({ kind: 'list', status: 503, count: 1 });
  await playList('PLlocalHundreds');
  await page.waitForFunction(`document.querySelector('.html5-video-player').getPlaylist()?.length`);
  const button = page.getByRole('button', { name: 'Playlist' });
  await button.press('Enter');
  await page.getByRole('dialog', { name: 'Playlist' }).waitFor();
  await page.evaluate(`document.querySelector('.html5-video-player').setShuffle(true)`);
  await page.keyboard.press('ArrowDown');
  // Shuffling has changed the order, so the title can't be known beforehand. The test reads the
  // label of the focused entry, and Enter must then play exactly this one.
  const title = await page.evaluate<string>(`document.activeElement.getAttribute('aria-label')`);
  await page.keyboard.press('Enter');
  await expect.poll(getTitle).toBe(title);
  await page.keyboard.press('Escape');
  // Closing the menu must give the focus back to the button that opened it. Otherwise, keyboard
  // users would lose their place.
  await expect.poll(() => button.evaluate((element) => element === document.activeElement)).toBe(true);
});

test('on a phone, fingers choose from the list and find the link, though the service keeps silent', async () => {
  await playList('PLlocalSamples', { viewport: { width: 360, height: 203 }, hasTouch: true, isMobile: true });
  await page.getByRole('button', { name: 'Playlist' }).tap();
  await page.getByRole('menuitemradio', { name: 'Night train to the coast' }).tap();
  await expect.poll(getTitle).toBe('Night train to the coast');
  await page.getByRole('button', { name: 'Close' }).tap();

  // The service won't answer the share request, so the dialog must show a link without its help.
  // The link has to be selected already, and name the video chosen above as well as the list.
  pages.service.misbehave({ kind: 'action', noAnswer: true });
  await page.getByRole('button', { name: 'Share' }).tap();
  expect(await page.evaluate('String(getSelection())')).toMatch(/\/zvMore00002\?list=PLlocalSamples$/);
});

test('a button refers screen readers to its menu, but not before the menu exists', async () => {
  page = await pages.browser.newPage();
  await page.goto(`${pages.service.origin}/embed/zvSampleAll`);
  const button = page.locator('.zvp-share-button');
  await button.waitFor();
  expect(await button.getAttribute('aria-owns')).toBeNull();
  await button.click();
  await page.getByRole('dialog', { name: 'Share' }).waitFor();
  // The attribute must hold the id of an element that exists by now and is the dialog itself.
  expect(await page.locator(`#${await button.getAttribute('aria-owns')}`).getAttribute('role')).toBe('dialog');
});
