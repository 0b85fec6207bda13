/*
 * Plays embedded videos in a real browser and checks which requests about the viewer reach the
 * local service, and when. Each test opens a page and then reads the service's request log, which
 * `getIdentityRequests` narrows down to three paths. The tests share this log, so each one empties
 * it before loading its page and relies on no other test running meanwhile.
 */
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { viewerIds } from '../service/ads/identity';
import { type LocalPages, openLocalPages } from './local-pages';
import { stopPageTime } from './page-time';

let pages: LocalPages;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());

const identityPaths = ['/sitead/id', '/adsid/integrator.js'];

async function playVideo(videoId: string): Promise<Page> {
  const page = await pages.browser.newPage({ viewport: { width: 640, height: 360 } });
  // `playing` events don't bubble, so the document can hear them only in the capture phase, which
  // the `true` asks for. `??=` keeps the time of the first one when playback stalls and goes on.
  await page.addInitScript(`document.addEventListener('playing', () => (window.playedAt ??= performance.now()), true)`);
  pages.service.requests.length = 0;
  await page.goto(`${pages.service.origin}/embed/${videoId}?autoplay=1`);
  await page.waitForFunction(`document.querySelector('video')?.currentTime > 1`);
  return page;
}

const getIdentityRequests = () =>
  pages.service.requests.filter(({ url }) => [...identityPaths, '/ad_data_204'].includes(url.pathname));

test('the service hears who watches, but not before the first picture', async () => {
  const page = await playVideo('zvAdIds');
  await expect.poll(() => getIdentityRequests().length).toBe(3);
  const startedAt = await page.evaluate<number[]>(
    `performance.getEntriesByType('resource').filter(({ name }) => /sitead.id|adsid/.test(name)).map((r) => r.startTime)`,
  );
  expect(startedAt.length).toBeGreaterThan(1);
  // The requests are sent after the first picture, or after five seconds if there is no picture by then.
  expect(Math.min(...startedAt)).toBeGreaterThan(await page.evaluate<number>('Math.min(playedAt, 5000)'));

  const [ping] = getIdentityRequests().filter(({ url }) => url.pathname === '/ad_data_204');
  // `getTimezoneOffset` is negative east of Greenwich, so the sign is turned: two hours ahead
  // gives -120 and is sent as `120`. In UTC, the offset is zero, and the field must be empty
  // instead of `0`.
  const { width, timeOffset } = await page.evaluate<Record<string, number>>(
    '({ width: screen.width, timeOffset: -new Date().getTimezoneOffset() })',
  );
  expect(ping.method).toBe('POST');
  expect(Object.fromEntries(new URLSearchParams(ping.body))).toMatchObject({
    bid: viewerIds.wafrel,
    anid: viewerIds.ketra,
    ca_type: 'image',
    u_w: String(width),
    u_tz: timeOffset ? String(timeOffset) : '',
  });
  await page.close();
});

test.each([
  { silences: 0, delay: 5000 },
  { silences: 1, delay: 10_500 },
])('it hears of viewers who never play the video, too, after $silences lost requests', async ({ silences, delay }) => {
  const page = await pages.browser.newPage();
  // The handler neither answers nor passes the request on, so it hangs. `times` lets later
  // requests through. With one lost request, the log must still be empty after 9.5 seconds of page
  // time and fill up once 10.5 have passed.
  if (silences) await page.route('**/reports.js', () => {}, { times: silences });
  pages.service.requests.length = 0;
  await stopPageTime(page);
  await page.goto(`${pages.service.origin}/embed/zvAdIds`);
  await page.clock.runFor(delay - 1000);
  expect(getIdentityRequests()).toEqual([]);
  await page.clock.runFor(1000);
  await page.clock.resume();
  await expect.poll(() => getIdentityRequests().length).toBe(3);
  await page.close();
});

test('a private page tells advertisers nothing', async () => {
  const page = await playVideo('zvSampleAll');
  expect(getIdentityRequests()).toEqual([]);
  await page.close();
});
