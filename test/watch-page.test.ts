/*
 * Drives the watch page as a viewer would and checks what happens around the player: the ad slot,
 * the shelf of products, the dialogs that explain an ad, and the layout of the controls. Each test
 * opens its own page for one video, acts by mouse or keyboard, and then looks at the page or at
 * the requests that the local service logged. That log is shared and is emptied at each opening,
 * so counts cover the current test alone.
 */
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());

/**
 * `query` comes without a question mark, as in `v=zvShelf`. The returned `errors` array keeps
 * filling while the page lives, so it must be checked at the end of a test; the listener is set
 * before loading to catch early errors too.
 */
async function openWatchPage(query: string): Promise<{ page: Page; errors: Error[] }> {
  const page = await pages.browser.newPage({ viewport: { width: 1280, height: 720 } });
  const errors: Error[] = [];
  page.on('pageerror', (error) => errors.push(error));
  pages.service.requests.length = 0;
  await page.goto(`${pages.service.origin}/watch?${query}&autoplay=1`);
  return { page, errors };
}

const countTracked = (event: string) =>
  pages.service.getRequests('ad').filter(({ url }) => url.searchParams.get('event') === event).length;

test('an ad fills the slot beside the player, and a button there tells why it is shown', async () => {
  const { page } = await openWatchPage('v=zvAdBeside');
  await page.frameLocator('#slot iframe').getByRole('img').waitFor();
  const button = page.locator('#reasons').getByRole('button', { name: 'Why this ad?' });
  const dialog = page.locator('#reasons').getByRole('dialog');
  await button.focus();
  await page.keyboard.press('Enter');
  await dialog.getByText('The time of the day').waitFor();
  // From where the focus lands in the open dialog, two tabs lead to the control that closes it.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await dialog.waitFor({ state: 'hidden' });
  // Closing by keyboard must return the focus to the button, or a keyboard user would lose their
  // place.
  expect(await button.evaluate((element) => element === document.activeElement)).toBe(true);
  await button.click();
  await dialog.waitFor();
  // A click outside the dialog must close it as well.
  await page.locator('h1').click();
  await dialog.waitFor({ state: 'hidden' });
  // Loads a video whose first ad has no content for the page's ad slot. The old content must be removed.
  await page.evaluate(`document.querySelector('.html5-video-player').loadVideoById('zvAdScripted')`);
  await page.waitForFunction(`!document.querySelector('#slot > *, #reasons > *')`);
  // Each event is reported once, however often the viewer opens the dialog.
  await expect.poll(() => ['why_this_ad_url', 'why_this_ad_got_it'].map(countTracked)).toEqual([1, 1]);
  await page.close();
});

test('a bumper has no companion; one that a script writes works, but cannot reach the page', async () => {
  const { page } = await openWatchPage('v=zvAdScripted');
  const slot = page.locator('#slot');
  // Waits until the bumper is really running, so that an empty slot means no companion rather than
  // one that has not come yet.
  await page.waitForFunction(
    `document.querySelector('.ad-interrupting') && document.querySelector('video').currentTime > 0.5`,
  );
  expect(await slot.innerHTML()).toBe('');
  await page.evaluate(`document.querySelector('video').playbackRate = 8`);
  // The script's content sits in a frame within the slot's frame, so two steps are needed to reach
  // the link.
  const link = page
    .frameLocator('#slot iframe')
    .frameLocator('iframe')
    .getByRole('link', { name: 'Take the slow train' });
  // The wait for the popup starts before the click; started afterwards, it could miss the event.
  const [timetable] = await Promise.all([page.waitForEvent('popup'), link.click()]);
  await timetable.waitForURL('**/ads/advertiser?ad=rails');
  await expect.poll(() => countTracked('click')).toBe(1);
  await page.close();
});

test('in a page that is written from right to left the player is the same as elsewhere', async () => {
  const { page } = await openWatchPage('v=zvSampleAll');
  // A control that is missing counts as 0 and fails the comparison, so polling goes on until all
  // four are laid out. The first must lie right of 0, and each other one right of the control
  // before it.
  const isInOrder = () =>
    page.evaluate(() => {
      document.dir = 'rtl';
      const names = ['play-button', 'time-display', 'settings-button', 'fullscreen-button'];
      const places = names.map((name) => document.querySelector(`.zvp-${name}`)?.getBoundingClientRect().x ?? 0);
      return places.every((x, i) => x > (places[i - 1] ?? 0));
    });
  await expect.poll(isInOrder).toBe(true);
  // Sends the event straight to the button, without the checks for visibility and position that a
  // real click makes.
  await page.getByTitle('Settings').dispatchEvent('click');
  const row = page.getByRole('menuitem', { name: 'Speed' });
  const [label, value] = await Promise.all(['Speed', 'Normal'].map((text) => row.getByText(text).boundingBox()));
  expect(value!.x).toBeGreaterThan(label!.x);
  await page.close();
});

test('products stand on a shelf, a page per arrow', async () => {
  const { page } = await openWatchPage('v=zvShelf');
  const shelf = page.locator('#shelf');
  const seen = shelf.getByRole('link');
  // Hidden links have no role here, so only products on show are counted: five on the first page,
  // two on the second.
  await expect.poll(() => seen.count()).toBe(5);
  await shelf.getByRole('button', { name: 'Next' }).press('Enter');
  await expect.poll(() => seen.count()).toBe(2);
  // Goes to whatever has the focus. After the last page that must be a control that leads back,
  // which the return to five links proves.
  await page.keyboard.press('Enter');
  await expect.poll(() => seen.count()).toBe(5);
  const [product] = await Promise.all([page.waitForEvent('popup'), seen.first().click()]);
  await product.waitForURL('**/ads/advertiser?ad=tea');
  await shelf.getByRole('button', { name: 'Why this ad?' }).click();
  await shelf.getByText('You are seeing this product').waitFor();
  await page.close();
});

test.for(['zvAdBeside', 'zvShelf'])('a page without places for ads plays %s all the same', async (videoId) => {
  const { page, errors } = await openWatchPage(`v=${videoId}&plain`);
  const skip = page.getByRole('button', { name: 'Skip Ad' });
  // Only this video starts with an ad that has to be skipped; the wait below covers both videos.
  if (videoId === 'zvAdBeside') await skip.click();
  await page.waitForFunction(
    `!document.querySelector('.ad-interrupting') && document.querySelector('video')?.currentTime > 0`,
  );
  expect(errors).toEqual([]);
  await page.close();
});
