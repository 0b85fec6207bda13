import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { command, getHeard, openAdPlayer, waitForAds, waitForVideo, watchAd } from './ad-page';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());

const ENDED = 0;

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
  await expect.poll(() => getTagRequests().length).toBe(2);
  await command(page, 'seekTo(9, true)');
  await watchAd(page);
  expect(getTagRequests()).toHaveLength(2);
  await waitForVideo(page);
  await command(page, 'seekTo(19, true)');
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
  await waitForPicture(isFading);
  await waitForPicture(isWhole);
  await page.close();
});

test('a schedule plays its breaks, and those that it writes down once', async () => {
  const page = await openAdPlayer(pages, 'zvAdSchedule');
  await watchAd(page, 1);
  await waitForVideo(page);
  await command(page, 'seekTo(17, true)');
  await watchAd(page, 2);
  await waitForVideo(page);
  await command(page, 'seekTo(57, true)');
  await watchAd(page, 3);
  await expect.poll(() => getHeard(page)).toContainEqual(['onStateChange', ENDED]);
  expect(getTagRequests().map((params) => [params.get('vpos'), params.get('index')])).toEqual([
    ['preroll', null],
    ['midroll', '1'],
    ['postroll', '2'],
  ]);
  await page.close();
});

test('a list waits for the ads that a schedule has at the end of a video', async () => {
  const page = await openAdPlayer(pages, 'zvAdBreaks?playlist=zvSampleAll');
  for (const ad of [1, 2]) await watchAd(page, ad);
  await waitForVideo(page);
  await command(page, 'seekTo(57, true)');
  await watchAd(page, 3);
  await waitForVideo(page);
  await command(page, 'seekTo(59, true)');
  await watchAd(page, 4);
  await waitForVideo(page);
  expect(await command(page, 'getVideoData()')).toMatchObject({ video_id: 'zvSampleAll' });
  await page.close();
});

test('each kind of ad server is asked in its own way', async () => {
  const page = await openAdPlayer(pages, 'zvAdServers');
  await watchAd(page, 1);
  await waitForVideo(page);
  await command(page, 'seekTo(14, true)');
  await watchAd(page, 2);
  await waitForVideo(page);
  await command(page, 'seekTo(34, true)');
  await watchAd(page, 3);
  await waitForVideo(page);
  await command(page, 'seekTo(57, true)');
  await watchAd(page, 4);
  const asked = pages.service.getRequests('ad').map(({ url }) => url.pathname + url.search);
  expect(asked.filter((address) => !address.startsWith('/ads/'))).toEqual([
    expect.stringMatching(/^\/sitead\/ads\?sdkv=.*&client=ca-clock&.*&image_size=450x50.*&ad_type=video_image&/),
    expect.stringMatching(/^\/ad\/clock;sz=640x360;dc_output=xml_vast3;dc_sdkv=.*;ord=\d+$/),
    '/ad/g/1?nw=10613',
    expect.stringMatching(/^\/wospad\/ads\?iu=\/7\/clock&output=xml_vast3&sdkv=/),
  ]);
  await page.close();
});

test('a live stream stops for the breaks that it announces, and is back at its head afterwards', async () => {
  const page = await openAdPlayer(pages, 'zvLiveAds');
  /** Seconds since the picture was recorded. */
  const getLag = async () => Date.now() / 1000 - Number(await command(page, 'getMediaReferenceTime()'));
  await waitForVideo(page);
  pages.service.liveSource.breakTime = Date.now() + 14_000;
  const lag = await getLag();
  await waitForAds(page, 'onAdStart');
  // The viewer misses 16 seconds of the stream.
  await page.evaluate(`document.querySelector('video').playbackRate = 0.5`);
  await waitForAds(page, 'onAdEnd');
  await waitForVideo(page);
  expect((await getLag()) - lag).toBeLessThan(8);
  await page.close();
});
