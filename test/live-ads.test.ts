import { afterAll, beforeAll, expect, test } from 'vitest';
import { command, openAdPlayer, waitForAds, waitForVideo } from './ad-page';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());

test('a live stream stops for the breaks that it announces, and is back at its head afterwards', async () => {
  const { liveSource } = pages.service;
  // Lets an ad break begin now, when it is too late to announce it. So the first announced break comes in a minute.
  liveSource.breakTime = Date.now();
  const page = await openAdPlayer(pages, 'zvLiveAds');
  /** Returns how many seconds ago the current picture was recorded. */
  const getLag = async () => Date.now() / 1000 - Number(await command(page, 'getMediaReferenceTime()'));
  await waitForVideo(page);
  liveSource.breakTime = Date.now() + 16_000;
  const lag = await getLag();
  await waitForAds(page, 'onAdStart');
  // Slows the ad down, so that it takes 16 seconds. The stream goes on during this time.
  await page.evaluate(`document.querySelector('video').playbackRate = 0.5`);
  await waitForAds(page, 'onAdEnd');
  await waitForVideo(page);
  expect((await getLag()) - lag).toBeLessThan(8);
  await page.close();
});
