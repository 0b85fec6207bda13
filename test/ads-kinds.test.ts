/*
 * Checks ads other than plain film ads in a whole player: overlays beside a playing video, large
 * overlays that stop it, overlays after its end, and surveys. Each test opens a page with
 * `openAdPlayer`, acts as a viewer by mouse, key or player command, and then compares what the
 * ads' server has logged. That log belongs to the one service in `pages`, which all tests here
 * share. `expectTracked` reads it again and again, because the reports may arrive later than the
 * change on the screen.
 */
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { command, openAdPlayer, staySilent, waitForVideo } from './ad-page';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;

beforeAll(async () => {
  pages = await openLocalPages();
});
// If the setup fails, `pages` is still undefined. The `?.` then keeps this hook from adding an
// error of its own.
afterAll(() => pages?.close());

/** Waits until the ads' server has received exactly these events for each ad. */
const expectTracked = (ads: Record<string, string>) =>
  expect
    .poll(() => {
      const tracked = pages.service.getRequests('ad').filter(({ url }) => url.pathname === '/ads/track');
      const getEvents = (ad: string) =>
        tracked.filter(({ url }) => url.searchParams.get('ad') === ad).map(({ url }) => url.searchParams.get('event'));
      // An ad without reports gives an empty string, so `text2: ''` demands that nothing was
      // reported for it. Repeated events stay in the list, so an impression that is sent twice
      // fails the test.
      return Object.fromEntries(Object.keys(ads).map((ad) => [ad, getEvents(ad).sort().join(' ')]));
    })
    .toEqual(ads);

/** Returns whether the player has the focus, and so gets the keys. */
const hasKeys = (page: Page) => page.evaluate<boolean>(`document.activeElement.matches('.html5-video-player')`);

/**
 * While there is no video element, the comparison with undefined is false, and the wait goes on.
 */
const waitForTime = (page: Page, seconds: number) =>
  page.waitForFunction(`document.querySelector('video')?.currentTime > ${seconds}`);

test('overlays leave video and controls usable, a large one stops the video, and one without room never shows', async () => {
  const page = await openAdPlayer(pages, 'zvAdOverlays');
  const picture = page.locator('.ad-overlay .image-container img');
  await picture.waitFor();
  const time = await page.evaluate<number>(`document.querySelector('video').currentTime`);
  // The video has to advance by half a second while the picture is up, which shows that this
  // overlay doesn't stop it.
  await waitForTime(page, time + 0.5);
  // Pauses the video by a click. While it is paused, the bars and the overlay stay, so that a slow machine has time to
  // click them.
  const room = (await page.locator('.ad-overlay .image-container').boundingBox())!;
  await page.mouse.click(room.x + room.width - 5, room.y + room.height - 20);
  await page.waitForFunction(`document.querySelector('video').paused`);
  // The wait for the popup has to start before the click, or a page that opens quickly would be
  // missed.
  const [advertiser] = await Promise.all([page.waitForEvent('popup'), picture.click()]);
  await advertiser.close();
  await page.locator('.zvp-play-button').click();
  await page.waitForFunction(`!document.querySelector('video').paused`);
  await command(page, 'pauseVideo()');
  // Closes by key, so that the check below can tell whether the focus went back to the player when
  // the button vanished.
  await page.getByRole('button', { name: 'Close' }).press('Enter');
  await picture.waitFor({ state: 'detached' });
  expect(await hasKeys(page)).toBe(true);
  await command(page, 'playVideo()');

  // This seek and the two below land 0.1 seconds before 15, 30 and 45, so that playback itself
  // crosses those times.
  await command(page, 'seekTo(14.9, true)');
  await page.getByRole('link', { name: 'Paper Boat Tea' }).waitFor();
  await waitForTime(page, 16);
  await command(page, 'seekTo(29.9, true)');
  await page.getByRole('button', { name: 'Skip Ad' }).click();
  await waitForVideo(page);
  await waitForTime(page, 30);
  await command(page, 'seekTo(44.9, true)');
  await waitForTime(page, 46);
  expect(await page.locator('.ad-container > *').count()).toBe(0);
  await expectTracked({
    banner: 'click close impression start',
    text1: 'impression start',
    text2: '',
    large: 'close impression start',
    huge: 'error501',
  });
  await page.close();
});

test('an overlay makes room for the suggestions, and is there again when the video is played again', async () => {
  const page = await openAdPlayer(pages, 'zvAdOver');
  const picture = page.locator('.ad-overlay .image-container img');
  await picture.waitFor();
  await command(page, 'seekTo(59.5, true)');
  await page.locator('.zvp-videowall-still').first().waitFor();
  // A hidden picture is enough here, as the overlay has to come back after `playVideo()`.
  await picture.waitFor({ state: 'hidden' });
  await command(page, 'playVideo()');
  await picture.waitFor();
  await page.close();
});

test.each([
  ['break', 'zvAds'],
  ['schedule', 'zvAdBreaks'],
  ['schedule that fetches its ads early', 'zvAdSchedule'],
])('an overlay that a %s has after the video is only shown where no suggestions hide it', async (_, video) => {
  const { service } = pages;
  // The loop value is also the expected report: with suggestions the overlay ends in `error500`,
  // without them it is shown and reports `impression start`.
  for (const banner of ['error500', 'impression start']) {
    const isHidden = banner === 'error500';
    // Cuts the parameter up to the next "&": "a=1&rvs=x&b=2" becomes "a=1&b=2".
    const removeSuggestions = (text: string) => (isHidden ? text : text.replace(/&rvs=[^&]*/, ''));
    // Has to be set before the player opens, because the change applies to the answer that
    // describes the video.
    service.misbehave({
      kind: 'videoinfo',
      change: (info) => ({ ...info, body: removeSuggestions(String(info.body)) }),
    });
    const page = await openAdPlayer(pages, video, (opened) =>
      opened.route('**/ads/tag?*', (route) => {
        const { origin, searchParams } = new URL(route.request().url());
        // Only the request for the place after the video gets the overlay. The others get `empty`,
        // so that no other ad adds to the reports.
        const name = searchParams.get('vpos') === 'postroll' ? 'overlay' : 'empty';
        return route.continue({ url: `${origin}/ads/tag?name=${name}` });
      }),
    );
    await waitForVideo(page);
    await command(page, 'seekTo(57, true)');
    await page.waitForFunction(`heard.some(([name, data]) => name === 'onStateChange' && data === 0)`);
    await page
      .locator(isHidden ? '.zvp-videowall-still' : '.ad-overlay .image-container img')
      .first()
      .waitFor();
    expect(await page.locator('.ad-container > *').count()).toBe(isHidden ? 0 : 1);
    await expectTracked({ banner });
    await page.close();
    service.behave();
  }
});

// These two can run at the same time because neither reads the request log that the pages share.
test.concurrent.each<[how: string, skip: (page: Page) => Promise<unknown>]>([
  ['its button', (page) => page.getByRole('button', { name: 'Skip Ad' }).click()],
  ['"play", as soon as that button shows', (page) => command(page, 'playVideo()')],
])('a large overlay before the video is skipped by %s, even after a pause', async (_, skip) => {
  const page = await openAdPlayer(pages, 'zvAdLarge');
  await page.locator('.fullslot-autoclose').waitFor();
  await command(page, 'pauseVideo()');
  await skip(page);
  await waitForVideo(page);
  await page.close();
});

test('a survey is answered or skipped before the video, or never loads', async () => {
  for (const [button, survey] of [
    ['Now and then', 'answer complete impression start survey_question_displayed'],
    ['Skip survey', 'impression skip start survey_question_displayed'],
  ]) {
    const page = await openAdPlayer(pages, 'zvAdSurvey');
    const answer = page.frameLocator('.ad-container iframe').getByRole('button', { name: button });
    await answer.waitFor();
    // While the survey is shown, the key for "play" must do nothing.
    await page.locator('.html5-video-player').press('k');
    await answer.press('Enter');
    await waitForVideo(page);
    // The answer was given inside the survey's frame, so the focus has to return from there to the
    // player.
    expect(await hasKeys(page)).toBe(true);
    await expectTracked({ survey });
    await page.close();
  }
  const page = await openAdPlayer(pages, 'zvAdSurvey', async (opened) => {
    // The clock has to be in place before the player's scripts start their timers.
    await opened.clock.install();
    await opened.route('**/survey_en.html*', staySilent);
  });
  await waitForVideo(page);
  await expectTracked({ survey: 'error402' });
  await page.close();
});
