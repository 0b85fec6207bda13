/*
 * Plays videos with several ad breaks in a browser page and checks which breaks run and what the
 * ad servers are asked. Ad numbers given to the helpers are running totals for a page, matched
 * exactly. The tests share one service whose request list openAdPlayer empties, so they must run
 * one after another.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { command, openAdPlayer, waitForAds, waitForVideo, watchAd, watchAdAt } from './ad-page';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());

test('breaks that are passed during an ad are skipped, and a list waits for those at the end of a video', async () => {
  const page = await openAdPlayer(pages, 'zvAdBreaks?playlist=zvSampleAll');
  for (const ad of [1, 2]) await watchAd(page, ad);
  await waitForVideo(page);
  await command(page, 'seekTo(15, true)');
  await waitForAds(page, 'onAdStart', 3);
  // Sent after ad 3 has started and before its end is awaited, so the breaks before 57 are passed
  // during an ad.
  await command(page, 'seekTo(57, true)');
  await watchAd(page, 3);
  await watchAdAt(page, 59, 4);
  await waitForVideo(page);
  expect(await command(page, 'getVideoData()')).toMatchObject({ video_id: 'zvSampleAll' });
  await page.close();
});

test('each kind of ad server is asked in its own way', async () => {
  const page = await openAdPlayer(pages, 'zvAdServers');
  await watchAd(page, 1);
  await watchAdAt(page, 14, 2);
  await watchAdAt(page, 34, 3);
  await watchAdAt(page, 57, 4);
  const asked = pages.service.getRequests('ad').map(({ url }) => url.pathname + url.search);
  // Paths under /ads/ are dropped; the four that remain must match in number and order.
  expect(asked.filter((address) => !address.startsWith('/ads/'))).toEqual([
    expect.stringMatching(/^\/sitead\/ads\?sdkv=.*&client=ca-clock&.*&image_size=450x50.*&ad_type=video_image&/),
    expect.stringMatching(/^\/ad\/clock;sz=640x360;dc_output=xml_vast3;dc_sdkv=.*;ord=\d+$/),
    '/ad/g/1?nw=10613',
    expect.stringMatching(/^\/wospad\/ads\?iu=\/7\/clock&output=xml_vast3&sdkv=/),
  ]);
  await page.close();
});
