/*
 * Works the controls around an ad as a viewer would, with clicks, keys and popups, and checks that
 * the content plays afterwards. Two tests use the embedded player, the last a separate page with
 * its own content video. What the viewer did is confirmed by the tracking requests that reach the
 * service, or by links that are gone once the ad is over.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { command, openAdPlayer, waitForVideo } from './ad-page';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());

const getTracked = () =>
  pages.service
    .getRequests('ad')
    .filter(({ url }) => url.pathname === '/ads/track')
    .map(({ url }) => `${url.searchParams.get('ad')} ${url.searchParams.get('event')}`);

const getCardEvents = () =>
  pages.service
    .getRequests('report')
    .filter(({ url }) => url.searchParams.get('action') === 'sarvel-brand-precap')
    .map(({ url }) => url.searchParams.get('event'));

test('after its card an ad asks how it is liked, and the keyboard is enough to read why it is shown and to stop it', async () => {
  const page = await openAdPlayer(pages, 'zvAdBrand');
  await page.getByRole('button', { name: 'I like this' }).click();
  // Holds the ad still, so that it can't end during the steps below and its time can be compared
  // later.
  await command(page, 'pauseVideo()');
  await page.getByText('Thank you!').waitFor({ state: 'attached' });
  await expect.poll(getCardEvents).toEqual(['impression', 'complete']);
  // The wait for the popup begins before the click; begun afterwards, it could miss the event.
  const [choices] = await Promise.all([
    page.waitForEvent('popup'),
    page.getByRole('link', { name: 'choices' }).click(),
  ]);
  await choices.waitForURL('**/ads/advertiser?ad=rails');
  await choices.close();

  const time = await page.evaluate(`document.querySelector('video').currentTime`);
  // Presses the keys strictly in turn, since each one acts on the focus that the previous one
  // left.
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await page.locator('.videoAdUiAttributionContainer').focus();
  await press('Enter', 'Tab', 'Tab', 'Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await press('Enter', 'Shift+Tab', 'Enter');
  await page.setViewportSize({ width: 360, height: 200 });
  // In a window only 200 pixels high, the button's lower edge must still lie inside. A button
  // without a box is null here and fails the test.
  const { y, height } = (await page.getByRole('button', { name: 'SEND' }).boundingBox())!;
  expect(y + height).toBeLessThanOrEqual(200);
  await page.getByRole('radio', { name: 'Seen too often' }).focus();
  await press('Space', 'ArrowDown');
  expect(await page.getByRole('radio', { name: 'Not for me' }).isChecked()).toBe(true);
  // Space and the arrow key went to the radio buttons: had the player taken them as commands to
  // play or seek, the time would differ.
  expect(await page.evaluate(`document.querySelector('video').currentTime`)).toBe(time);
  await press('Tab', 'Tab', 'Enter');
  await waitForVideo(page);
  const events = ['feedbackShown', 'feedbackLike', 'why_this_ad_url', 'mute_interaction_url', 'mute_url', 'reason2'];
  // Polled because requests may arrive after the video has resumed. Further events and a different
  // order are accepted.
  await expect.poll(getTracked).toEqual(expect.arrayContaining(events.map((event) => `brand ${event}`)));
  expect(getTracked()).toEqual(expect.arrayContaining(['choices view', 'choices click', 'seal view']));
  await page.close();
});

test('an ad ends with a card, then the video plays', async () => {
  const page = await openAdPlayer(pages, 'zvAdCard');
  await page.waitForFunction(`document.querySelector('video')?.currentTime > 0`);
  await page.evaluate(`document.querySelector('video').playbackRate = 8`);
  const link = page.getByRole('link', { name: 'Visit the shop' });
  const [shop] = await Promise.all([page.waitForEvent('popup'), link.click()]);
  await shop.waitForURL('**/ads/advertiser?ad=tea');
  await shop.close();
  await waitForVideo(page);
  // Counting doesn't wait, so this is only meaningful once waitForVideo has seen the ad give way.
  expect(await link.count()).toBe(0);
  await page.close();
});

test('outside the player an ad ends with its companion, which waits for whoever follows its link', async () => {
  const page = await pages.browser.newPage();
  // This page isn't opened by openAdPlayer, so the flag that switches off the ads' experiments is
  // set here, before the page's own scripts run.
  await page.addInitScript('window.zvTestRunner = true');
  await page.goto(`${pages.service.origin}/ads/toolkit?ad=slate`);
  await page.click('#play');
  await page.locator('#events li', { hasText: 'start' }).waitFor();
  await page.evaluate(`for (const video of document.querySelectorAll('#ads video')) video.playbackRate = 6`);
  const link = page.getByRole('link', { name: 'See the timetable' });
  const [timetable] = await Promise.all([page.waitForEvent('popup'), link.click()]);
  await timetable.waitForURL('**/ads/advertiser?ad=rails');
  await timetable.close();
  // The content resumes only after this click, as following the link has kept the companion open.
  await page.getByRole('button', { name: 'Skip Ad' }).click();
  await page.waitForFunction(`!document.querySelector('#content').paused`);
  expect(await link.count()).toBe(0);
  await page.close();
});
