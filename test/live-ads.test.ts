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
  // Moves the next ad break a minute away.
  liveSource.breakTime = Date.now();
  const page = await openAdPlayer(pages, 'zvLiveAds');
  /** Seconds since the picture was recorded. */
  const getLag = async () => Date.now() / 1000 - Number(await command(page, 'getMediaReferenceTime()'));
  await waitForVideo(page);
  liveSource.breakTime = Date.now() + 16_000;
  const lag = await getLag();
  await waitForAds(page, 'onAdStart');
  // Slows the ad down to 16 seconds, which the viewer misses of the stream.
  await page.evaluate(`document.querySelector('video').playbackRate = 0.5`);
  await waitForAds(page, 'onAdEnd');
  await waitForVideo(page);
  expect((await getLag()) - lag).toBeLessThan(8);
  await page.close();
});
