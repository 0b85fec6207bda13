/*
 * Checks that an ad in the player reports truthfully how much of it could be seen, read from the
 * requests that the local service logs. A test opens a page, scrolls it or acts on the player,
 * then picks an event out of the log and inspects the visibility report that came with it. One set
 * of local pages and one log serve the whole suite, so tests that count or search events empty the
 * log before they load a page.
 */
import type { Frame, Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type LocalPages, openLocalPages } from './local-pages';

let pages: LocalPages;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());

const PLAYER = { width: 640, height: 360 };
const size = `width: ${PLAYER.width}px; height: ${PLAYER.height}px`;

/**
 * Opens a page that can be scrolled, with the player at its top. With `isFramed`, the player is in a frame of another
 * site.
 */
async function openHostPage(videoId: string, isFramed: boolean): Promise<{ page: Page; player: Frame }> {
  const page = await pages.browser.newPage({ viewport: { width: 1000, height: 700 } });
  pages.service.requests.length = 0;
  const address = `${pages.service.origin}/embed/${videoId}?autoplay=1`;
  if (isFramed) {
    const frame = `<iframe id="player" src="${address}" allow="autoplay" style="${size}; border: 0"></iframe>`;
    pages.host.pages.set('/host', `<!DOCTYPE html><body style="height: 3000px; margin: 0">${frame}`);
    await page.goto(`${pages.host.origin}/host`);
  } else {
    const css = [
      'html, body { height: 3000px; overflow: visible !important }',
      `#player { ${size} !important }`,
      '.zvp-fills-window { position: relative !important }',
    ].join(' ');
    // The init script runs before the page's own scripts, and a constructed style sheet needs no
    // element to hang on. The rules stand inside single quotes there, so `css` must contain
    // neither a single quote nor a line break.
    await page.addInitScript(`
      const sheet = new CSSStyleSheet();
      sheet.replaceSync('${css}');
      document.adoptedStyleSheets = [sheet];`);
    await page.goto(address);
  }
  // `frames()` also lists the main frame, so the same search finds the player whether or not it is
  // framed.
  const player = page.frames().find((frame) => frame.url().startsWith(address))!;
  // Without a running ad, a later command such as `mute()` would not cause an ad event.
  await player.waitForFunction(`document.querySelector('.ad-showing video')?.currentTime > 0`);
  return { page, player };
}

/**
 * `text` is source code appended to the player element, such as `pauseVideo()`, and is evaluated
 * inside the player's frame.
 */
const command = (player: Frame, text: string) =>
  player.evaluate(`document.querySelector('.html5-video-player').${text}`);

/**
 * Waits until the ad's server has received an event. Returns the event's report about how much of the ad was visible.
 */
async function takeReport(event: string): Promise<URLSearchParams> {
  // Takes the first match, so a second event of the same name in one test would give the old
  // report again. Names from the log are put in lower case first, so `event` must be given in
  // lower case.
  const find = () =>
    pages.service.getRequests('ad').find(({ url }) => url.searchParams.get('event')?.toLowerCase() === event);
  await expect.poll(find).toBeDefined();
  return new URLSearchParams(find()!.url.searchParams.get('acvw') ?? '');
}

const readList = (report: URLSearchParams, key: string) => report.get(key)!.split(',').map(Number);

/**
 * Scrolls so that this share of the player is visible, and waits. Returns how many milliseconds the wait really took.
 */
async function show(page: Page, share: number, milliseconds: number): Promise<number> {
  // A share of 1 scrolls to 0, 0.6 to 360 * 0.4 = 144 and 0 to 360, where the player has just left
  // the window. The time is taken inside the page because a timer may fire late.
  return page.evaluate(
    async ([top, time]) => {
      scrollTo(0, top);
      const start = performance.now();
      await new Promise((resolve) => setTimeout(resolve, time));
      return performance.now() - start;
    },
    [PLAYER.height * (1 - share), milliseconds],
  );
}

const countEvents = (name: string) =>
  pages.service.getRequests('ad').filter(({ url }) => url.searchParams.get('event') === name).length;

/**
 * By how many milliseconds a measured time may be wrong. The player measures at least five times a second; the rest is
 * for busy machines.
 */
const TOLERANCE = 600;

test.each([
  ['in a frame of another site', true, 'nio'],
  ['in the page itself', false, 'geo'],
])('%s an ad tells what its page has shown of it', async (_, isFramed, method) => {
  const { page, player } = await openHostPage('zvAdMinute', isFramed);
  expect((await takeReport('start')).get('avms')).toBe(method);
  // With the ad out of sight, its visible time stands still while the first report is taken.
  await show(page, 0, 1000);
  await command(player, 'mute()');
  const before = await takeReport('mute');
  // The entries are awaited one after another. Band 0 gets the time at full view, band 2 the time
  // at 0.6 and band 3 the time at 0.4; bands 1 and 4 must stay near 0.
  const truth = [await show(page, 1, 3000), 0, await show(page, 0.6, 3000), await show(page, 0.4, 3000), 0];
  // This second out of sight falls between the two reports. Counted in any band, it would exceed
  // `TOLERANCE`.
  await show(page, 0, 1000);
  await command(player, 'pauseVideo()');
  const after = await takeReport('pause');
  // The lists hold running totals, so the difference leaves only what was added between the mute
  // and the pause.
  const measured = readList(after, 'tos').map((time, band) => time - readList(before, 'tos')[band]);
  for (const [band, time] of measured.entries()) expect(Math.abs(time - truth[band])).toBeLessThan(TOLERANCE);
  expect(['measurable_impression', 'viewable_impression'].map(countEvents)).toEqual([1, 1]);
  await page.close();
});

test('with another player and its overlay further down, an ad tells about its own place', async () => {
  const { page, player } = await openHostPage('zvAdMinute', false);
  // The second player sits at least 1000 pixels down, below the 700 pixel window. If the first ad
  // measured that one instead, its reported place would no longer start at 0,0.
  await page.evaluate(`(() => {
    const { args, assets } = zv.config_.PLAYER_CONFIG;
    const root = document.body.appendChild(document.createElement('div'));
    root.style.cssText = 'position: relative; top: 1000px; ${size}';
    void zv.player.Application.create(root, { args: { ...args, video_id: 'zvAdOver' }, assets, attrs: { id: 'other' } });
  })()`);
  await page.locator('#other .ad-container img').waitFor();
  await command(player, 'pauseVideo()');
  const report = await takeReport('pause');
  expect([report.get('p'), report.get('c')]).toEqual([`0,0,${PLAYER.height},${PLAYER.width}`, '1']);
  await page.close();
});

test('where a page does not tell whether it is visible, the ad plays and its servers hear of it', async () => {
  const page = await pages.browser.newPage({ viewport: { width: 640, height: 360 } });
  // The getters must be in place before the player's scripts first read them.
  await page.addInitScript(`
    for (const name of ['visibilityState', 'webkitVisibilityState']) {
      Object.defineProperty(Document.prototype, name, { get: () => undefined });
    }`);
  pages.service.requests.length = 0;
  await page.goto(`${pages.service.origin}/embed/zvAdBefore?autoplay=1`);
  await page.waitForFunction(`document.querySelector('.ad-showing video')?.currentTime > 0`);
  // Shortens the wait for the `complete` event.
  await page.evaluate(`document.querySelector('video').playbackRate = 6`);
  await takeReport('complete');
  const pings = pages.service.getRequests('report').filter(({ url }) => url.searchParams.get('id') === 'tavrelvf');
  // Comparing the whole list also proves that exactly one such ping was sent.
  expect(pings.map(({ url }) => url.searchParams.get('r'))).toEqual(['pv']);
  await page.close();
});

test('a toolkit in a frame of its own asks the page how its ad is seen', async () => {
  const page = await pages.browser.newPage({ viewport: { width: 640, height: 600 } });
  await page.goto(`${pages.service.origin}/ads/toolkit`);
  await page.click('#drive');
  const toolkit = page.frames().find((frame) => frame.url().includes('/bridge'))!;
  const report = await toolkit.evaluate<string>(`new Promise((resolve) => {
    addEventListener('message', ({ data }) => {
      const { type, data: answer } = JSON.parse(data.slice('vak://'.length));
      if (type === 'viewability') resolve(answer.viewabilityData.viewability);
    });
    send('activityMonitor', 'reportVastEvent', { queryId: 'ad1', vastEvent: 'start', osdId: 'ads', eventId: 1 });
  })`);
  expect(Object.fromEntries(new URLSearchParams(report))).toMatchObject({ qi: 'ad1', avms: 'geo', c: '1' });
  await page.close();
});
