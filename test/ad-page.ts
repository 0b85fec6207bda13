import type { Page, Route } from 'playwright';
import type { LocalPages } from './local-pages';

type HostEvent = [name: string, data: unknown];

/** Keeps what the page's host hears, and where each picture stood when another took its place. */
const keepEvents = `
  // Without it the ads try something out on a few of a hundred pages.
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

/** A page whose video starts by itself, and has ads. `video`: its id, perhaps with player arguments. */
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

/** Never answers. The page needn't wait as long as it would: it must have a clock installed. */
export const staySilent = (route: Route) => route.request().frame().page().clock.runFor(15_000);

/** Goes on to the next ad of a video that plays. */
export async function watchAdAt(page: Page, seconds: number, count: number): Promise<void> {
  await waitForVideo(page);
  await command(page, `seekTo(${seconds}, true)`);
  await watchAd(page, count);
}

/** Watches the ad in little time. */
export async function watchAd(page: Page, count = 1): Promise<void> {
  await waitForAds(page, 'onAdStart', count);
  await page.evaluate(`document.querySelector('video').playbackRate = 6`);
  await waitForAds(page, 'onAdEnd', count);
}
