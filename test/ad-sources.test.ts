/*
 * Checks where ads come from, when they are requested and how the video gives way to them. Each
 * test opens its own page through openAdPlayer, steers playback with seeks, and then compares the
 * ads heard in the page with the tag requests that reached the service. The request list is
 * emptied whenever a page opens, so counts start from zero there.
 */
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { command, getHeard, openAdPlayer, waitForAds, waitForVideo, watchAd, watchAdAt } from './ad-page';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());

const ENDED = 0;

/**
 * Reads the service's list anew on each call, so it can be polled. Other ad requests, such as
 * those to /ads/track, don't count.
 */
const getTagRequests = () =>
  pages.service
    .getRequests('ad')
    .filter(({ url }) => url.pathname === '/ads/tag')
    .map(({ url }) => url.searchParams);

const waitForTime = (page: Page, seconds: number) =>
  page.waitForFunction(`document.querySelector('.html5-video-player').getCurrentTime() > ${seconds}`);

test('an ad comes with the video, or from an address that somebody tries out', async () => {
  for (const [videoId, tagRequests] of [
    ['zvAdGiven', 0],
    ['zvAdForced', 1],
  ] as const) {
    const page = await openAdPlayer(pages, videoId);
    await watchAd(page);
    await waitForVideo(page);
    expect(getTagRequests()).toHaveLength(tagRequests);
    await page.close();
  }
});

test('ads that are fetched ahead start without a wait, and none comes too soon after another', async () => {
  const page = await openAdPlayer(pages, 'zvAdsAhead');
  await waitForVideo(page);
  // Both requests must arrive before the first seek, which shows that they don't depend on
  // reaching a break.
  await expect.poll(() => getTagRequests().length).toBe(2);
  await command(page, 'seekTo(9, true)');
  await watchAd(page);
  expect(getTagRequests()).toHaveLength(2);
  await waitForVideo(page);
  await command(page, 'seekTo(19, true)');
  // Playing on past 21 gives a second ad time to start; a check straight after the seek could pass
  // too early.
  await waitForTime(page, 21);
  expect((await getHeard(page)).filter(([name]) => name === 'onAdStart')).toHaveLength(1);
  await page.close();
});

test('a video fades out before its ad and in after it; whoever pauses or seeks sees and hears it', async () => {
  const page = await openAdPlayer(pages, 'zvAdFades');
  const waitForPicture = (condition: string) =>
    page.waitForFunction(`(() => {
      const video = document.querySelector('video');
      const opacity = Number(getComputedStyle(video).opacity);
      return ${condition};
    })()`);
  const isWhole = 'opacity === 1 && video.volume === 1';
  const isFading = 'opacity < 1 && video.volume < 1';
  await waitForVideo(page);
  for (const interruption of ['pauseVideo()', 'seekTo(2, true)']) {
    await command(page, 'seekTo(7.5, true)');
    // The first round leaves the video paused, and without this call the second would never reach
    // the fade.
    await command(page, 'playVideo()');
    await waitForPicture(isFading);
    await command(page, interruption);
    await waitForPicture(isWhole);
  }
  await command(page, 'seekTo(7.5, true)');
  await waitForPicture(isFading);
  await waitForAds(page, 'onAdStart');
  await waitForPicture(isWhole);
  await watchAd(page);
  // The fade has to be seen first, because waiting only for the whole picture would also pass if
  // the video came back abruptly.
  await waitForPicture(isFading);
  await waitForPicture(isWhole);
  await page.close();
});

test('a schedule plays its breaks, and those that it writes down once', async () => {
  const page = await openAdPlayer(pages, 'zvAdSchedule');
  await watchAd(page, 1);
  await watchAdAt(page, 17, 2);
  await watchAdAt(page, 57, 3);
  await expect.poll(() => getHeard(page)).toContainEqual(['onStateChange', ENDED]);
  // The whole list is compared, so a break that is requested twice fails the test. A missing index
  // reads as null, as for the preroll.
  expect(getTagRequests().map((params) => [params.get('vpos'), params.get('index')])).toEqual([
    ['preroll', null],
    ['midroll', '1'],
    ['postroll', '2'],
  ]);
  await page.close();
});
