import type { Page, Route } from 'playwright';
import type { LocalPages } from './local-pages';

type HostEvent = [name: string, data: unknown];

/**
 * Runs in the page before the player. Records the events that the host page gets, and the position at which each video
 * was replaced by another one.
 */
const keepEvents = `
  // Switches off the ads' experiments, which otherwise run on a few per cent of all pages.
  window.zvTestRunner = true;
  window.heard = [];
  const timer = setInterval(() => {
    const player = document.querySelector('.html5-video-player');
    if (!player?.getPlayerState) return;
    clearInterval(timer);
    for (const name of ['onStateChange', 'onAdStart', 'onAdEnd']) {
      player.addEventListener(name, (data) => heard.push([name, data]));
    }
  }, 1);
  window.leftAt = [];
  const { load } = HTMLMediaElement.prototype;
  HTMLMediaElement.prototype.load = function () {
    if (this.currentTime) leftAt.push(this.currentTime);
    load.call(this);
  };`;

/** Opens a page whose video has ads and starts by itself. `video` is the video's id, perhaps with player arguments. */
export async function openAdPlayer(
  pages: LocalPages,
  video: string,
  prepare?: (page: Page) => Promise<unknown>,
): Promise<Page> {
  const page = await pages.browser.newPage({ viewport: { width: 640, height: 360 } });
  await prepare?.(page);
  await page.addInitScript(keepEvents);
  pages.service.requests.length = 0;
  const separator = video.includes('?') ? '&' : '?';
  await page.goto(`${pages.service.origin}/embed/${video}${separator}autoplay=1`, { waitUntil: 'commit' });
  return page;
}

export const command = (page: Page, text: string) =>
  page.evaluate(`document.querySelector('.html5-video-player').${text}`);

export const getHeard = (page: Page) => page.evaluate<HostEvent[]>('heard');

export const waitForAds = (page: Page, event: string, count = 1) =>
  page.waitForFunction(`window.heard?.filter(([name]) => name === '${event}').length === ${count}`);

export const waitForVideo = (page: Page) =>
  page.waitForFunction(`!document.querySelector('.ad-showing') && document.querySelector('video')?.currentTime > 0
    && document.querySelector('.html5-video-player').getPlayerState() === 1`);

/** Leaves a request without a response, and lets 15 seconds pass in the page. The page's clock must be a mocked one. */
export const staySilent = (route: Route) => route.request().frame().page().clock.runFor(15_000);

/** Seeks to the time of the next ad and watches the ad. */
export async function watchAdAt(page: Page, seconds: number, count: number): Promise<void> {
  await waitForVideo(page);
  await command(page, `seekTo(${seconds}, true)`);
  await watchAd(page, count);
}

/** Waits for an ad and watches it at six times its speed. */
export async function watchAd(page: Page, count = 1): Promise<void> {
  await waitForAds(page, 'onAdStart', count);
  await page.evaluate(`document.querySelector('video').playbackRate = 6`);
  await waitForAds(page, 'onAdEnd', count);
}
