import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { qualityFromSize, qualityHeights, qualityOrder } from '../src/media/quality-names';
import { SlowNetwork } from '../tools/slow-network.mjs';
import { type LocalPages, openLocalPages } from './local-pages';
import { busyOptions } from './page-time';

let pages: LocalPages;

beforeAll(async () => {
  pages = await openLocalPages();
});
afterAll(() => pages?.close());

/**
 * The heights of the formats that the player uses. It plays H.264 up to 1440p, or up to 1080p at 50 frames a second.
 */
const upTo1080 = [144, 240, 360, 480, 720, 1080];
const upTo1440 = [...upTo1080, 1440];
const ladders = [
  { id: 'zvLadderH264', heights: upTo1440 },
  { id: 'zvRealRates', heights: [...upTo1440, 2160] },
  { id: 'zvLadderFast', heights: upTo1080 },
  { id: 'zvLadderGap', heights: [360, 1080] },
  { id: 'zvLadderUpright', heights: upTo1440 },
  { id: 'zvLadderWide', heights: upTo1440 },
];

/**
 * Runs in the page and in the player's frame. Records the qualities that the app is told, and the sizes of the picture.
 */
const recorder = `
  window.heard = [];
  if (window === top) {
    window.injectedObject = {
      onPlayerReady() {},
      onPlayerStateChange: (state, quality) => heard.push(quality),
      onPlaybackQualityChange: (quality) => heard.push(quality),
      onPlayerError: (code) => heard.push('error ' + code),
    };
  }
  const noteSize = ({ target: { videoWidth, videoHeight } }) => heard.push(videoWidth + 'x' + videoHeight);
  for (const type of ['loadeddata', 'resize', 'timeupdate']) document.addEventListener(type, noteSize, true);
`;
/** Stores the result of an earlier measurement, on a network of 160 kbit/s. */
const badPlace = `localStorage['zv-player-bandwidth'] = JSON.stringify({
  data: JSON.stringify({ delay: 0.5, stall: 0, byterate: 20000, init: 1 }),
  creation: Date.now(),
  expiration: Date.now() + 1e9,
});`;
const places = [
  { place: 'a new web view', init: '' },
  { place: 'one that comes from a bad place', init: badPlace },
];
const cases = ladders.flatMap((ladder) => places.map((place) => ({ ...ladder, ...place })));

test.concurrent.each(cases)('every quality of $id begins as itself in $place', async ({ id, heights, init }) => {
  const told: string[] = [];
  const wanted: string[] = [];
  for (const name of qualityOrder) {
    const height = Math.max(heights[0]!, ...heights.filter((height) => height <= qualityHeights[name]));
    const best = qualityOrder.find((other) => qualityHeights[other] === height);
    const right = `hears ${best}, sees ${best}, fetches each byte once`;
    let result = '';
    // On a busy machine, the player measures a slow network, and may rightly begin lower, or go on lower.
    for (let tries = 0; tries < 5 && result !== right; tries++) result = await measure(id, name, init);
    wanted.push(`${name}: ${right}`);
    told.push(`${name}: ${result}`);
  }
  expect(told).toEqual(wanted);
});

/**
 * Runs in the page. Calls `onMoment` as soon as `seconds` of the picture are buffered. `longestStand` is the longest
 * time, in seconds, by which the visible picture has been behind the playback position.
 */
const pictureWatch = (seconds: number) => `
  const { addSourceBuffer } = MediaSource.prototype;
  MediaSource.prototype.addSourceBuffer = function (type) {
    const buffer = addSourceBuffer.call(this, type);
    const look = () => {
      if (!buffer.buffered.length || buffer.buffered.end(0) < ${seconds}) return;
      buffer.removeEventListener('updateend', look);
      onMoment();
    };
    if (type.startsWith('video')) buffer.addEventListener('updateend', look);
    return buffer;
  };
  window.longestStand = 0;
  document.addEventListener('loadstart', ({ target: video }) => {
    let shown = 0;
    const onFrame = (now, { mediaTime }) => {
      shown = mediaTime;
      video.requestVideoFrameCallback(onFrame);
    };
    video.requestVideoFrameCallback(onFrame);
    video.ontimeupdate = () => {
      longestStand = Math.max(longestStand, video.currentTime - shown);
    };
  }, { capture: true, once: true });
`;

test.concurrent.each([
  ['it has begun to arrive', 0.01, 0],
  ['it could start', 0.5, 0],
  ['it could start, and the viewer pauses', 0.5, 2500],
])(
  'the picture never stands while the sound plays on, if the network turns slow when %s',
  busyOptions,
  async (_, seconds, pauseMs) => {
    const network = new SlowNetwork(1_000_000, 20);
    const context = await pages.browser.newContext({
      proxy: { server: await network.listen(), bypass: '<-loopback>' },
    });
    await context.exposeFunction('onMoment', () => {
      network.bytesPerSecond = 60_000;
    });
    await context.addInitScript(pictureWatch(seconds));
    const page = await context.newPage();
    await page.goto(`${pages.host.origin}/test?videoID=zvLadderH264&quality=hd1080`);
    const frame = await (await page.waitForSelector('iframe')).contentFrame();
    if (pauseMs) {
      await frame!.waitForFunction('document.querySelector("video")?.currentTime > 0.1');
      await frame!.evaluate('document.querySelector(".html5-video-player").pauseVideo()');
      await page.waitForTimeout(pauseMs);
      expect(await frame!.evaluate('document.querySelector(".html5-video-player").getPlayerState()')).toBe(2);
      await frame!.evaluate('document.querySelector(".html5-video-player").playVideo()');
    }
    await frame!.waitForFunction('document.querySelector("video")?.currentTime > 4.5');
    const stand = await frame!.evaluate('longestStand');
    await context.close();
    network.close();
    expect(stand).toBeLessThan(0.4);
  },
);

/** Makes this browser as unable to show a picture before the player as old ones and WebKit are. */
const makeOld = 'delete HTMLVideoElement.prototype.requestVideoFrameCallback;';

/** From the second measurement on, the player's scripts are in the cache. */
test.concurrent.each([
  { id: 'zvLadderH264', quality: 'hd1080', speed: 500_000, visits: 1, browser: 'new' },
  { id: 'zvRealRates', quality: 'hd2160', speed: 1_000_000, visits: 1, browser: 'new' },
  { id: 'zvRealRates', quality: 'hd2160', speed: 1_750_000, visits: 1, browser: 'new' },
  { id: 'zvLadderH264', quality: 'hd1080', speed: 250_000, visits: 2, browser: 'new' },
  { id: 'zvRealRates', quality: 'hd2160', speed: 1_000_000, visits: 2, browser: 'new' },
  { id: 'zvRealRates', quality: 'hd2160', speed: 1_000_000, visits: 1, browser: 'old' },
  { id: 'zvLadderH264', quality: 'hd1080', speed: 250_000, visits: 2, browser: 'old' },
])(
  'on a network too slow for $id in $quality, visit $visits, $browser browser, the app hears only the quality that plays',
  async (row) => {
    const network = new SlowNetwork(5_000_000, 50);
    const context = await pages.browser.newContext({
      proxy: { server: await network.listen(), bypass: '<-loopback>' },
    });
    await context.addInitScript(row.browser === 'old' ? recorder + makeOld : recorder);
    const page = await context.newPage();
    if (row.visits > 1) await play(page, row.id, row.quality);
    network.bytesPerSecond = row.speed;
    const { heard, shown } = await play(page, row.id, row.quality);
    expect(heard.filter((name) => name !== 'unknown')).toEqual(shown.slice(-1));
    await context.close();
    network.close();
  },
);

async function measure(id: string, quality: string, init: string): Promise<string> {
  const context = await pages.browser.newContext();
  await context.addInitScript(recorder + init);
  const page = await context.newPage();
  const fetched: string[] = [];
  page.on('request', (request) => {
    const { pathname, searchParams } = new URL(request.url());
    if (pathname === '/videoplayback') fetched.push(`${searchParams.get('itag')}-${searchParams.get('range')}`);
  });
  const { heard, shown } = await play(page, id, quality);
  await context.close();
  return `hears ${heard.join(' and ')}, sees ${shown.join(' and ')}, fetches ${describeWaste(fetched)}`;
}

/** Plays a second of the video. Returns the qualities that the app was told, and those that were shown. */
async function play(page: Page, id: string, quality: string): Promise<{ heard: string[]; shown: string[] }> {
  await page.goto(`${pages.host.origin}/test?videoID=${id}&quality=${quality}`);
  const frame = await (await page.waitForSelector('iframe')).contentFrame();
  await frame!.waitForFunction('document.querySelector("video")?.currentTime > 1');
  const [heard, sizes] = await Promise.all(page.frames().map((frame) => frame.evaluate<string[]>('heard')));
  const shown = sizes!.map((size) => qualityFromSize(...(size.split('x').map(Number) as [number, number])));
  return { heard: [...new Set(heard)], shown: [...new Set(shown)] };
}

/**
 * Returns "each byte once" if only one video format and one sound format were fetched, and no byte of them twice. In
 * any other case, returns the requests.
 */
function describeWaste(fetched: string[]): string {
  const ends = new Map<string, number>();
  for (const request of fetched) {
    const [itag, start, end] = request.split('-');
    if (Number(start) < (ends.get(itag!) ?? 0)) return fetched.join(' ');
    ends.set(itag!, Number(end));
  }
  return ends.size === 2 ? 'each byte once' : fetched.join(' ');
}
