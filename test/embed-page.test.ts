import type { Page } from 'playwright';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;
let page: Page;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());

beforeEach(async () => {
  await page?.close();
  page = await pages.browser.newPage({ viewport: { width: 1080, height: 800 } });
  await page.addInitScript(`
    window.heard = [];
    window.injectedObject = new Proxy({}, { get: (_, name) => (...values) => heard.push([name, ...values].join(' ')) });
  `);
});

const waitToHear = (text: string) => page.waitForFunction(`heard.some((line) => line.startsWith('${text}'))`);

test('the app hears that the video plays, however quickly it started', async () => {
  // From the second visit on the scripts are there at once.
  for (const quality of ['hd720', 'large']) {
    await page.goto(`${pages.host.origin}/test?quality=${quality}`);
    await waitToHear('onPlayerReady 60');
    await waitToHear(`onPlayerStateChange 1 ${quality}`);
    await waitToHear(`onPlaybackQualityChange ${quality}`);
  }
});

test('the app hears why a video can not be played, and the frame plays the next one', async () => {
  await page.goto(`${pages.host.origin}/test?videoID=unknown`);
  await waitToHear('onPlayerError 150');
  await page.evaluate("player.loadVideoById('zvSampleAll', 20)");
  await waitToHear('onPlayerStateChange 1');
  expect(await page.evaluate('player.getCurrentTime()')).toBeGreaterThanOrEqual(20);
});

test('when the page goes, the player ends with a last report', async () => {
  await page.goto(`${pages.host.origin}/test`);
  await waitToHear('onPlayerStateChange 1');
  const report = page.waitForRequest(/\/api\/stats\/watchtime/);
  await page.evaluate("document.querySelector('iframe').src = 'about:blank'");
  await report;
});
