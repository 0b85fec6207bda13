/*
 * Drives the player in a real browser against a local service and checks what lies over the
 * picture: play button, error screens, suggestions, subscribe buttons, statistics and the slate of
 * a live event. One set of pages, opened before the first test, serves the whole file, and with it
 * one request log and one live event. Each test therefore begins with `openPlayer`, which empties
 * the log, and the tests must run one after another. They act by real input or by `command`, then
 * wait for what the page shows or what the service has logged.
 */
import type { BrowserContextOptions, Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type LocalPages, openLocalPages } from './local-pages';
import { letPageRun, stopPageTime } from './page-time';

let pages: LocalPages;

beforeAll(async () => {
  pages = await openLocalPages();
});
// If opening the pages has failed, `pages` is still undefined, and a plain call would add a second
// error to the real one.
afterAll(() => pages?.close());

async function openPlayer(path: string, options: BrowserContextOptions = {}): Promise<Page> {
  // Must come before the page loads, so that what a test later reads from the log begins with its
  // own player.
  pages.service.requests.length = 0;
  // `newPage` on the browser also makes a new context, so no cookies or storage pass between
  // tests. The options come last: a test's `viewport` replaces the default one.
  const page = await pages.browser.newPage({ viewport: { width: 640, height: 360 }, ...options });
  await page.goto(`${pages.service.origin}/embed/${path}`);
  return page;
}

/** Calls a method of the player's element. */
const command = (page: Page, text: string) => page.evaluate(`document.querySelector('.html5-video-player').${text}`);
/**
 * Asks only whether the position is above 0. It returns at once for a video that is already under
 * way, so after a change of video the old position can satisfy it.
 */
const waitToPlay = (page: Page) => page.waitForFunction(() => (document.querySelector('video')?.currentTime ?? 0) > 0);

/**
 * Looks before each press, so an element that already has the focus costs none. The locator
 * contains `:focus` and is looked up anew at each count.
 */
async function tabTo(page: Page, selector: string): Promise<void> {
  const target = page.locator(`${selector}:focus`);
  for (let stop = 0; stop < 20 && !(await target.count()); stop++) await page.keyboard.press('Tab');
  // Stops the test if 20 presses were not enough. Otherwise the keys that follow would go to some
  // other element.
  expect(await target.count()).toBe(1);
}

test.each<[how: string, options: BrowserContextOptions, start: (page: Page) => Promise<void>]>([
  ['click', {}, (page) => page.mouse.click(200, 100)],
  ['tap', { hasTouch: true, isMobile: true }, (page) => page.touchscreen.tap(320, 180)],
  [
    'key',
    {},
    async (page) => {
      await tabTo(page, '.zvp-large-play-button');
      await page.keyboard.press('Enter');
    },
  ],
])('a cued video starts by %s', async (_how, options, start) => {
  const page = await openPlayer('zvSampleAll', options);
  const button = page.locator('.zvp-large-play-button');
  // Clicks and taps at coordinates wait for no element, so the button must be visible before
  // `start` runs.
  await button.waitFor();
  await start(page);
  await waitToPlay(page);
  await button.waitFor({ state: 'hidden' });
  await page.close();
});

test.each(['zvRefused', 'zvRefusedMore'])(
  '%s: also the smallest player says why, and its link can be tapped',
  async (id) => {
    const page = await openPlayer(`${id}?autoplay=1`, { viewport: { width: 200, height: 110 }, hasTouch: true });
    const content = page.locator('.zvp-error-content');
    const link = content.getByText('watch it on Zuvio');
    await link.waitFor();
    // The content is as high as its box at most, so no line of the message is cut off or needs
    // scrolling.
    expect(await content.evaluate((element) => element.scrollHeight <= element.clientHeight)).toBe(true);
    // Listens for the popup before the tap, because a popup that opened in between would be
    // missed.
    const [video] = await Promise.all([page.waitForEvent('popup'), link.tap()]);
    // Holds for both rows, as `zvRefusedMore` begins with `zvRefused`.
    expect(video.url()).toContain('/watch?v=zvRefused');
    await page.close();
  },
);

test('a refused video says why and offers others; the next one plays as if nothing had been', async () => {
  const page = await openPlayer('zvRefusedMore?autoplay=1', { viewport: { width: 1280, height: 720 } });
  const screen = page.locator('.zvp-error');
  await screen.getByText('who keep it to their own pages').waitFor();
  // The error's icon must be visible, because this player is large enough.
  await screen.locator('.zvp-error-icon-container').waitFor();
  await page.locator('.zvp-menu-shown').waitFor();
  const [suggestion] = await Promise.all([
    page.waitForEvent('popup'),
    screen.getByText('Night train to the coast').click(),
  ]);
  expect(suggestion.url()).toContain('/watch?v=zvMore00002');
  await command(page, "loadVideoById('zvSampleAll')");
  await waitToPlay(page);
  // Counts elements, hidden ones included: the error screen must be gone from the document, not
  // just out of sight.
  expect(await screen.count()).toBe(0);
  await page.close();
});

test('videos leave no element and no listener behind, neither those that play nor those that fail', async () => {
  const page = await openPlayer('zvSampleAll?autoplay=1');
  // The controls must exist before the first count, or their elements would look like something
  // left behind.
  await page.locator('.zvp-chrome-bottom').waitFor({ state: 'attached' });
  const devtools = await page.context().newCDPSession(page);
  const loadOthers = async (rounds: number) => {
    for (let round = 0; round < rounds; round++) {
      await command(page, "loadVideoById('zvRefused')");
      // Without this wait the next video could replace the refused one before its error screen was
      // ever built.
      await page.waitForFunction(() => document.querySelector('.zvp-error') !== null);
      await command(page, "loadVideoById('zvSampleVp9')");
      await waitToPlay(page);
    }
  };
  // Collects garbage first, because elements that are merely waiting for removal from memory would
  // be counted, too.
  const count = async () => {
    await devtools.send('HeapProfiler.collectGarbage');
    const { nodes, jsEventListeners } = await devtools.send('Memory.getDOMCounters');
    return nodes + jsEventListeners;
  };
  // These rounds bring into being whatever is created once and then kept, so that it belongs to
  // the starting value.
  await loadOthers(3);
  // Only the garbage collection of this call matters; the starting value is taken after a second
  // one.
  await count();
  const before = await count();
  const rounds = 8;
  await loadOthers(rounds);
  // One element or listener left per round is enough to fail: from 900, eight rounds would lead to
  // 908, and only 907 or less passes. Polling gives late clean-up its time.
  await expect.poll(count).toBeLessThan(before + rounds);
  await page.close();
});

test('on a paused video, the buttons below the suggestions have no background of their own', async () => {
  const page = await openPlayer('zvSampleAll?autoplay=1');
  await waitToPlay(page);
  await command(page, 'pauseVideo()');
  await page.getByText('More videos').first().waitFor();
  // The two pictures below are taken one after the other, so anything still fading would make them
  // differ.
  await letPageRun(page, 700);
  const { x, y } = (await page.locator('.zvp-fullscreen-button').boundingBox())!;
  // Takes a picture of 2x2 pixels of the button. The icon is empty in its middle, which must look like the button's
  // edge.
  const look = (left: number) => page.screenshot({ clip: { x: x + left, y: y + 18, width: 2, height: 2 } });
  // Compares the files byte by byte: 2 pixels from 17 to the right of the button's left edge with
  // 2 pixels from 1, both 18 below its top.
  expect((await look(17)).equals(await look(1))).toBe(true);
  await page.close();
});

test('on a paused video, Tab brings each suggested video into view', async () => {
  const page = await openPlayer('zvSuggests?autoplay=1');
  await waitToPlay(page);
  await command(page, 'pauseVideo()');
  await page.locator('.zvp-suggestion-link').first().waitFor();
  await tabTo(page, '.zvp-suggestion-link');
  const { x, width } = (await page.locator('.zvp-suggestions').boundingBox())!;
  // The first tile already has the focus, so seven presses visit the second to the eighth. If Tab
  // left the suggestions, the focused link would not be found and the test would fail.
  for (let tile = 1; tile < 8; tile++) {
    await page.keyboard.press('Tab');
    const box = (await page.locator('.zvp-suggestion-link:focus').boundingBox())!;
    expect(box.x + box.width).toBeLessThanOrEqual(x + width);
  }
  await page.close();
});

test('until the first pause nothing is asked for but the video', async () => {
  // Reads the log anew at each call, so that it can also be polled.
  const countPictures = () =>
    pages.service.getRequests('image').filter(({ url }) => url.pathname.includes('zvMore')).length;
  const page = await openPlayer('zvSuggests?autoplay=1');
  await waitToPlay(page);
  expect(countPictures()).toBe(0);
  await command(page, 'pauseVideo()');
  await page.getByText('More videos').first().waitFor();
  // The pictures arrive one by one after the pause, hence the polling; at least four must be asked
  // for.
  await expect.poll(countPictures).toBeGreaterThan(3);
  await page.close();
});

test.each([
  ['zvSubInline', '.zvp-inline-subscribe-button'],
  ['zvSubCorner', '.zvp-sb-subscribe'],
  ['zvSubPanel', '.zvp-sb-subscribe'],
])('%s: viewers subscribe by the keyboard alone, and have the bell next to it', async (id, button) => {
  const page = await openPlayer(id);
  await page.locator('.zvp-title-channel-name').waitFor();
  // Asks only that the button exists, not that it is visible. `tabTo` then shows that the keyboard
  // reaches it.
  await page.locator(button).waitFor({ state: 'attached' });
  await tabTo(page, button);
  await page.keyboard.press('Enter');
  // One press must lead from the subscribe button straight to the bell, which Space then operates.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Space');
  // Joins query and body, so it does not matter which of them carries a parameter.
  const getSent = () => pages.service.getRequests('action').map(({ url, body }) => url.search + body);
  // The list must match as a whole: exactly two requests, the subscription first.
  await expect
    .poll(getSent)
    .toEqual([
      expect.stringContaining('action_create_subscription_to_channel=1&c=UClocalChannel'),
      expect.stringContaining('receive_all_updates=true'),
    ]);
  await page.close();
});

test.each([
  [256, 144],
  [320, 180],
])(
  'on a phone the whole large button of a %i x %i player plays, also next to the channel’s name',
  async (width, height) => {
    const page = await openPlayer('zvSubInline', { viewport: { width, height }, hasTouch: true, isMobile: true });
    await page.locator('.zvp-inline-subscribe-button').waitFor({ state: 'attached' });
    // Probes three points 4 pixels below the upper edge. For a button at 100 with a width of 80
    // they lie at 108, 140 and 172. `contains` also accepts the button's own icon as the topmost
    // element.
    const isUpperEdgeFree = page.locator('.zvp-large-play-button').evaluate((button) => {
      const { top, left, width } = button.getBoundingClientRect();
      return [0.1, 0.5, 0.9].every((share) =>
        button.contains(document.elementFromPoint(left + share * width, top + 4)),
      );
    });
    expect(await isUpperEdgeFree).toBe(true);
    await page.close();
  },
);

test('a tap opens the channel’s panel, and only the next one its page', async () => {
  const page = await openPlayer('zvSubPanel', { hasTouch: true, isMobile: true });
  const picture = page.locator('.zvp-title-channel-logo');
  await picture.waitFor();
  // Stops the page's clock. Even with touches, Chromium has a mouse, which is outside the panel after the tap: the
  // panel would close half a second later.
  await stopPageTime(page);
  await picture.tap();
  await page.locator('.zvp-sb-subscribe').tap();
  await page.getByRole('button', { name: 'Subscribed' }).waitFor();
  // The same picture is tapped again, but with the panel open it now leads to the channel's page.
  const [channel] = await Promise.all([page.waitForEvent('popup'), picture.tap()]);
  expect(channel.url()).toContain('/channel/UClocalChannel');
  await page.close();
});

test('the statistics agree with what the service was asked for, after a seek and for another video, too', async () => {
  const page = await openPlayer('zvSampleAll?autoplay=1');
  await waitToPlay(page);
  await page.locator('.zvp-chrome-bottom').waitFor({ state: 'attached' });
  await command(page, 'showVideoInfo()');
  const panel = page.locator('.html5-video-info-panel');
  const expectAgreement = async (id: string) => {
    await panel.getByText(`${id} / `).waitFor();
    // Read only after the panel names the video, so that its requests are already in the log.
    const media = pages.service.getRequests('media').filter(({ url }) => url.searchParams.get('id') === id);
    for (const type of ['video', 'audio']) {
      // Takes the latest request of the type, since the quality may have changed since the first
      // one.
      const { url } = media.filter((request) => request.url.searchParams.get('mime')?.startsWith(type)).pop()!;
      await expect.poll(() => panel.innerText()).toContain(`(${url.searchParams.get('itag')})`);
    }
  };
  await expectAgreement('zvSampleAll');
  await command(page, 'seekTo(40, true)');
  await expectAgreement('zvSampleAll');
  await command(page, "loadVideoById('zvSampleVp9')");
  // The old video stands near 40 seconds and would satisfy `waitToPlay`. A position below 5 shows
  // that the new one has taken over.
  await page.waitForFunction(() => document.querySelector('video')!.currentTime < 5);
  await waitToPlay(page);
  await expectAgreement('zvSampleVp9');
  await page.close();
});

test('a live event counts down in the smallest player, leaves the service in peace, and starts by itself', async () => {
  const { liveEvent } = pages.service;
  // Set before the page opens. The countdown pattern matches 0:00 to 0:09, so the checks begin
  // about six seconds later and still have time before the start.
  liveEvent.startTime = Date.now() + 15_000;
  const page = await openPlayer('zvLiveEvent?autoplay=1', { viewport: { width: 200, height: 110 } });
  const slate = page.locator('.zvp-offline-slate');
  const countdown = slate.getByText(/^0:0\d$/);
  await countdown.waitFor();
  // A negative value would mean that the countdown is cut off at the top of this low player.
  expect((await countdown.boundingBox())!.y).toBeGreaterThanOrEqual(0);
  expect(await page.locator('.zvp-title').isVisible()).toBe(false);
  expect(await page.locator('.zvp-progress-bar').getAttribute('tabindex')).toBe('-1');
  await waitToPlay(page);
  await slate.waitFor({ state: 'hidden' });
  // Picks the media requests that arrived before the start. There must be exactly two, so a player
  // that kept asking during the countdown would fail.
  const early = pages.service.getRequests('media').filter(({ receivedAt }) => receivedAt < liveEvent.startTime);
  expect(early).toHaveLength(2);
  expect(Date.now()).toBeGreaterThan(liveEvent.startTime);
  // The duration must be that of the broadcast so far, not the much longer one of the media source.
  expect(await command(page, 'getDuration()')).toBeLessThan(60);
  await page.close();
});
