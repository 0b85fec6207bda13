/*
 * Checks film ads in the whole player: when they play, what they report, and that the video starts
 * in spite of ads that fail. The page collects the player's events in `heard`, and the tests
 * compare that order with the requests logged by the service. As this log is shared, some tests
 * empty it or remember a length, so that only what follows counts. The failing cases replace a
 * script, tag or film by a route that is set before the page loads.
 */
import type { Route } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { command, getHeard, openAdPlayer, staySilent, waitForAds, waitForVideo, watchAd, watchAdAt } from './ad-page';
import { expireAddresses } from './expired-addresses';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());

/**
 * These four numbers are the states that `onStateChange` reports.
 */
const ENDED = 0;
const PLAYING = 1;
const PAUSED = 2;
const BUFFERING = 3;

/**
 * Returns the events that the ad's server has received. They are sorted, because the order of those sent at the same
 * time isn't fixed.
 */
const getTracked = (ad: string) =>
  pages.service
    .getRequests('ad')
    .filter(({ url }) => url.pathname === '/ads/track' && url.searchParams.get('ad') === ad)
    .map(({ url }) => url.searchParams.get('event')!)
    .sort();

test('ads play before, in and after a video, which goes on where it stopped', async () => {
  const page = await openAdPlayer(pages, 'zvAds');
  await watchAd(page, 1);
  await watchAdAt(page, 19, 2);
  await waitForVideo(page);
  // The first range that the element has played begins where the video went on after the ad, so
  // its start can be compared with the time at which it was left.
  const [resumedAt, leftAt] = await page.evaluate<[number, number[]]>(
    `[document.querySelector('video').played.start(0), leftAt]`,
  );
  // `toBeCloseTo` checks two decimals, so the times may differ by less than 0.005 seconds.
  expect(resumedAt).toBeCloseTo(leftAt[1]);
  await command(page, 'seekTo(59, true)');
  await watchAd(page, 3);
  // The end of the last ad is followed by one more state. Without this wait, the list could be
  // read before `ENDED` is in it.
  await page.waitForFunction(`heard[heard.length - 1][0] === 'onStateChange'`);

  // Whether and how often the video buffers depends on the machine, so those states are left out.
  const heard = (await getHeard(page)).filter(([, data]) => data !== BUFFERING);
  const steps = heard.map(([name, data]) => (name === 'onStateChange' ? data : name));
  const ad = ['onAdStart', 'onAdEnd'];
  // Merges equal neighbours: playing, buffering, playing has become playing twice above, and
  // counts as one here. This only works after the buffering states are gone.
  expect(steps.filter((step, i) => step !== steps[i - 1])).toEqual([
    ...ad,
    PLAYING,
    PAUSED,
    ...ad,
    PLAYING,
    ...ad,
    ENDED,
  ]);
  const watched = ['impression', 'start', 'firstQuartile', 'midpoint', 'thirdQuartile', 'complete'];
  for (const ad of ['tea', 'rails', 'rails-back']) {
    await expect.poll(() => getTracked(ad).filter((event) => event !== 'creativeView')).toEqual(watched.sort());
  }
  await page.locator('.videowall-endscreen').waitFor();
  await page.close();
});

test('a video whose addresses have expired goes on without another round of ads', async () => {
  const page = await openAdPlayer(pages, 'zvAdBefore');
  await waitForAds(page, 'onAdEnd');
  await waitForVideo(page);
  const count = (await getHeard(page)).length;
  // From here on the log holds only what the expired addresses cause.
  pages.service.requests.length = 0;
  await expireAddresses(page, pages.service);
  // The seek needs data that the player can only get with new addresses, so it has to ask for the
  // video's information again.
  await command(page, 'seekTo(40, true)');
  await page.waitForFunction(`document.querySelector('video').currentTime > 40.3`);
  expect(pages.service.getRequests('videoinfo')).toHaveLength(1);
  expect(pages.service.getRequests('ad')).toEqual([]);
  // Only buffering and playing may follow. An `onAdStart` here would mean another round of ads.
  expect((await getHeard(page)).slice(count)).toEqual([3, 1].map((state) => ['onStateChange', state]));
  await page.close();
});

test('the viewer pauses, mutes, follows and skips an ad, and leaves one for another video', async () => {
  const page = await openAdPlayer(pages, 'zvAdBefore');
  await waitForAds(page, 'onAdStart');
  await command(page, 'pauseVideo()');
  await command(page, 'playVideo()');
  await command(page, 'mute()');
  const link = page.getByRole('button', { name: 'Visit Advertiser' });
  const [advertiser] = await Promise.all([page.waitForEvent('popup'), link.click()]);
  await advertiser.waitForURL('**/ads/advertiser?ad=tea');
  // The advertiser's page must have no handle on the page with the player.
  expect(await advertiser.evaluate('opener')).toBeNull();
  await advertiser.close();
  expect(await page.evaluate(`document.querySelector('video').paused`)).toBe(true);
  await command(page, 'playVideo()');
  // Clicks twice. The second click must not reach the video below the button.
  await page.getByRole('button', { name: 'Skip Ad' }).dblclick();
  await waitForVideo(page);
  // A double click on the video would have switched to full screen.
  expect(await page.evaluate('document.fullscreenElement')).toBeNull();
  // Each is expected once, although the ad stops twice, by the command and by the click on the
  // link. The second stop must not add another `pause` or `resume`.
  const events = ['impression', 'creativeView', 'start', 'pause', 'resume', 'mute', 'click', 'skip'];
  // Leaves out the events that say how far the ad got, because they differ between machines.
  const getDeeds = () => getTracked('tea').filter((event) => !/quartile|midpoint/i.test(event));
  await expect.poll(getDeeds).toEqual(events.sort());

  await command(page, `loadVideoById('zvAds')`);
  await waitForAds(page, 'onAdStart', 2);
  await command(page, `loadVideoById('zvSampleVp9')`);
  // Leaving the ad for another video has to count as its end, or a host page would wait for
  // `onAdEnd` in vain.
  await waitForAds(page, 'onAdEnd', 2);
  await waitForVideo(page);
  expect(await page.locator('.videoAdUi').count()).toBe(0);
  // One request for `zvAdBefore` and one for `zvAds`. The last video must not add a third.
  expect(pages.service.requests.filter(({ url }) => url.search.includes('vpos=preroll'))).toHaveLength(2);
  await page.close();
});

test('an ad that comes again is reported again, even if its server answers with pictures', async () => {
  const page = await openAdPlayer(pages, 'zvAdBefore');
  await waitForAds(page, 'onAdStart');
  // Loads the video again only after the first `start` has arrived, because an ad that is left
  // earlier might not report it.
  await expect.poll(() => getTracked('tea')).toContain('start');
  await command(page, `loadVideoById('zvAdBefore')`);
  const getStarts = () => getTracked('tea').filter((event) => /impression|start/.test(event));
  await expect.poll(getStarts).toEqual(['impression', 'impression', 'start', 'start']);
  await page.close();
});

test('a video that is paused after an ad without its file shows its picture', async () => {
  const page = await openAdPlayer(pages, 'zvAds', (opened) =>
    opened.route('**/rails.mp4', async (route) => {
      // Pauses while the ad's file is still awaited, and only then lets it fail. The player thus
      // has to return to a video that must not play.
      await command(opened, 'pauseVideo()');
      await route.abort();
    }),
  );
  await watchAd(page);
  await waitForVideo(page);
  await Promise.all([page.waitForRequest('**/rails.mp4'), command(page, 'seekTo(19, true)')]);
  // A `readyState` above 1 means that the frame at the current time is there to be shown.
  await page.waitForFunction(`!document.querySelector('.ad-showing') && document.querySelector('video').readyState > 1
    && document.querySelector('.html5-video-player').getPlayerState() === ${PAUSED}`);
  await page.close();
});

const answer = (body: string) => (route: Route) => route.fulfill({ body });

// `for` hands over each row as one array, unlike `each`, and the title takes its first two items.
// In the last four rows the ads themselves are at fault, so their route does nothing.
test.concurrent.for<[videoId: string, what: string, address: string, handler: (route: Route) => void]>([
  ['zvAdBefore', 'a script that doesn’t come', '**/ad.js', (route) => route.abort()],
  ['zvAdBefore', 'a silent script', '**/ad.js', staySilent],
  ['zvAdBefore', 'a broken script', '**/ad.js', answer('throw 1')],
  ['zvAdBefore', 'a tag that doesn’t answer', '**/ads/tag?*', (route) => route.abort()],
  ['zvAdBefore', 'a silent tag', '**/ads/tag?*', staySilent],
  ['zvAdBefore', 'a silent file', '**/tea.mp4', staySilent],
  ['zvAdBefore', 'a broken file', '**/tea.mp4', answer('nonsense')],
  ['zvAdBreaks', 'a broken file before another ad', '**/tea.mp4', answer('nonsense')],
  ...['zvAdNone', 'zvAdBroken', 'zvAdEndless', 'zvAdNoFile'].map((id): [string, string, string, () => void] => [
    id,
    'such ads',
    'about:blank',
    () => {},
  ]),
])('%s starts by itself in spite of %s', async ([videoId, , address, handler]) => {
  const page = await openAdPlayer(pages, videoId, async (opened) => {
    // Only the silent cases need the clock. The handler is compared by identity, so a row has to
    // pass `staySilent` itself and not a function that wraps it.
    if (handler === staySilent) await opened.clock.install();
    await opened.route(address, handler);
  });
  await waitForVideo(page);
  await page.close();
});

test('an ad that is a video of the service plays without ads of its own', async () => {
  const page = await openAdPlayer(pages, 'zvAdOwn');
  await waitForAds(page, 'onAdStart');
  // A second tag request would mean that the ad, being a video of the service, had asked for ads
  // itself.
  expect(pages.service.requests.filter(({ url }) => url.pathname === '/ads/tag')).toHaveLength(1);
  await page.close();
});

test('without ads nothing is asked for', async () => {
  const page = await openAdPlayer(pages, 'zvSampleAll');
  await waitForVideo(page);
  expect(pages.service.requests.filter(({ url }) => /\/ads\/|\/ad\.(js|css)/.test(url.pathname))).toEqual([]);
  await page.close();
});
