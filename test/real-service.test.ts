/*
 * Plays videos through the whole chain, from a host's page through the embed frame to the player,
 * against a service that can be told to misbehave. `beforeEach` gives each test a new page, a
 * service reset by `behave` and an empty request log. Tests choose the kind of page and the faults
 * first, because both shape the answers, and only then open a page. Most then compare three
 * things: what the app was told, what the browser complained about and which odd requests were
 * made.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { brotliDecompressSync } from 'node:zlib';
import type { Page } from 'playwright';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { realAddresses } from '../service/addresses';
import type { Fault } from '../service/faults';
import { coreScripts } from '../src/embed/core-scripts';
import { playerFolder, projectDir } from '../tools/build.mjs';
import { type LocalPages, openRealPages } from './local-pages';

let pages: LocalPages;
let page: Page;
/** The errors that the browser has reported. */
let complaints: string[];

beforeAll(async () => {
  pages = await openRealPages();
});
afterAll(() => pages?.close());

beforeEach(async () => {
  // Closed before the log is emptied, so that late requests of the last test's page do not count
  // for the next one. Before the first test there is no page.
  await page?.close();
  pages.service.behave();
  pages.service.requests.length = 0;
  page = await pages.browser.newPage({ viewport: { width: 1080, height: 800 } });
  complaints = [];
  // Both listeners are set before the page goes anywhere, so errors during loading are noted, too.
  page.on('console', (message) => message.type() === 'error' && complaints.push(message.text()));
  page.on('pageerror', (error) => complaints.push(error.message));
  // Runs in each document before its own scripts. The proxy has a function for any name, so the
  // app's methods need not be listed: `injectedObject.onPlayerStateChange(1, 'hd1080')` adds the
  // line `onPlayerStateChange 1 hd1080`.
  await page.addInitScript(`
    window.heard = [];
    window.injectedObject = new Proxy({}, { get: (_, name) => (...values) => heard.push([name, ...values].join(' ')) });
  `);
});

/**
 * Looks the frame up at each call, since it exists only after the host's page has added it.
 */
const getFrame = () => page.frames().find((frame) => frame.url().includes('/embed/'))!;
/**
 * Returns the addresses of unknown requests and of error reports. Requests of the browser itself have no referrer and
 * are left out.
 */
const listOddRequests = () =>
  pages.service.requests
    .filter(({ kind, url, headers }) => headers.referer && (kind === 'unknown' || url.pathname === '/error_204'))
    .map(({ url }) => url.href);
/**
 * Fits the joined lines from their very beginning, with nothing else in between, such as
 * `onPlayerReady 60.02,onPlayerStateChange 3 unknown,onPlaybackQualityChange hd1080
 * 1,onPlayerStateChange 1 hd1080`. While the video still loads, the quality may be unknown. What
 * follows the start of playback is ignored.
 */
const wholePlayback = (quality: string) =>
  new RegExp(
    `^onPlayerReady 60[.\\d]*,onPlayerStateChange 3 (${quality}|unknown),` +
      `onPlaybackQualityChange ${quality} [.\\d]+,onPlayerStateChange 1 ${quality}`,
  );

/** Returns all that the app is told until the video plays. */
async function visitApp(videoId = 'zvSampleAll'): Promise<string> {
  // Does not wait for the page to finish loading, which a slow file could delay. The next line
  // waits for what counts.
  await page.goto(`${pages.host.origin}/test?videoID=${videoId}&quality=hd1080`, { waitUntil: 'commit' });
  await page.waitForFunction("heard.some((line) => line.startsWith('onPlayerStateChange 1'))");
  // `join` puts commas between the lines, as `wholePlayback` expects.
  return page.evaluate('heard.join()');
}

test.each([
  { kind: 'plain', isPlain: true },
  { kind: 'quick', isPlain: false },
])('the app hears of a playback from a $kind page, whose frame the picture fills', async ({ isPlain }) => {
  pages.service.isPlain = isPlain;
  expect(await visitApp()).toMatch(wholePlayback('hd1080'));
  expect(await getFrame().evaluate("document.querySelector('video').videoHeight")).toBe(1080);
  // A 16:9 picture across the whole viewport of 1080 pixels would be 607.5 high, so more than 580
  // leaves little room for borders.
  expect((await getFrame().locator('video').boundingBox())?.height).toBeGreaterThan(580);
  // Compares both lists at once, so that a failure shows the complaints next to the requests.
  expect([complaints, listOddRequests()]).toEqual([[], []]);
});

test.each([
  { kind: 'plain', isPlain: true, host: 'https://www.zuvio.com' },
  { kind: 'quick', isPlain: false, host: 'https://www.zuvio-nocookie.com' },
])('any site steers the player of a $kind page on $host', async ({ isPlain, host }) => {
  pages.service.isPlain = isPlain;
  // The icon with an empty `data:` address keeps the browser from asking for one. `player` is
  // assigned without a declaration and so becomes a global, which the expressions below use.
  pages.host.pages.set(
    '/blog',
    `<!DOCTYPE html><link rel="icon" href="data:,"><div id="player"></div>
    <script>
      function onZuvioIframeAPIReady() {
        const events = { onReady: () => player.playVideo() };
        player = new ZV.Player('player', { host: '${host}', videoId: 'zvSampleAll', events });
      }
    </script>
    <script src="https://www.zuvio.com/player_api"></script>`,
  );
  await page.goto(`${pages.host.origin}/blog`);
  // Until the script assigns it, `window.player` is the element with that id, which has no such
  // method. Hence the optional call.
  await page.waitForFunction('window.player?.getPlayerState?.() === 1');
  await page.evaluate('player.seekTo(30, true)');
  // The time must be beyond 30, not just at it: the video has to go on after the seek.
  await page.waitForFunction('player.getPlayerState() === 1 && player.getCurrentTime() > 30');
  await page.evaluate('player.pauseVideo()');
  await page.waitForFunction('player.getPlayerState() === 2');
  // The API's answer alone would not prove that the picture stands still, so the video element is
  // asked as well.
  expect(await getFrame().evaluate("document.querySelector('video').paused")).toBe(true);
  expect([complaints, listOddRequests()]).toEqual([[], []]);
});

const rewrite = (kind: Fault['kind'], change: (body: string) => string, headers = {}): Fault => ({
  kind,
  // Keeps status and type, turns the body into text for `change`, and lets the given headers
  // replace those of the same name.
  change: (answer) => ({ ...answer, body: change(String(answer.body)), headers: { ...answer.headers, ...headers } }),
});

const leaveOutCharset = (kind: Fault['kind']): Fault => ({
  kind,
  // Cuts the type at its first semicolon: `text/html; charset=utf-8` becomes `text/html`.
  change: (answer) => ({ ...answer, type: answer.type?.replace(/;.*/, '') }),
});

/**
 * Counts on through all answers, so that no two addresses ever get the same signature.
 */
let signature = 0;
/** Adds a signature to all media addresses in a text, even if they are URL-encoded once or twice. */
const sign = (body: string) =>
  body.replace(/(&|%26|%2526)source(=|%3D|%253D)/g, (all, and, is) => `${and}signature${is}${++signature}${all}`);

/** Returns the address of the player script that the page names, or of a part of it. */
const findCore = (body: string, name = 'base') => /"js":"(.*?)"/.exec(body)![1].replace('base.js', `${name}.js`);

const scriptPolicy = "script-src 'nonce-n0'";
/**
 * With the policy above, the browser refuses scripts without the nonce. The page's own tags get it
 * here, and the player gets it through its settings for the scripts that it adds itself.
 */
const addNonces = (body: string) =>
  body.replaceAll('<script', '<script nonce="n0"').replace('"args":{', '"args":{"csp_nonce":"n0",');

/** Unusual things that real services do. Each service does some of them. */
const habits: { habit: string; faults: Fault[]; isPlain?: boolean; videoId?: string; quality?: string }[] = [
  { habit: 'takes its time for one script', faults: [{ kind: 'script', file: 'core-streaming.js', delayMs: 3000 }] },
  {
    habit: 'adds a version to the address of the player script',
    faults: [rewrite('embed', (body) => body.replace('base.js"', 'base.js?v=7"'))],
  },
  {
    habit: 'has the player script preloaded',
    faults: [
      rewrite('embed', (body) =>
        body.replace('<script', `<link rel="preload" as="script" href="${findCore(body)}"><script`),
      ),
    ],
  },
  {
    habit: 'has the parts of the player script preloaded',
    faults: [
      rewrite('embed', (body) => {
        // Each link must name the very address that the player asks for later. Otherwise the file
        // would be loaded twice.
        const links = coreScripts.map((name) => `<link rel="preload" as="script" href="${findCore(body, name)}">`);
        return body.replace('</body>', `${links.join('')}</body>`);
      }),
    ],
    isPlain: false,
  },
  { habit: 'takes its time for the answer about a video', faults: [{ kind: 'videoinfo', delayMs: 1500 }] },
  { habit: 'begins an answer with "&"', faults: [rewrite('videoinfo', (body) => `&${body}`)] },
  { habit: 'begins an answer with a new line', faults: [rewrite('videoinfo', (body) => `\n${body}`)] },
  { habit: 'encodes names', faults: [rewrite('videoinfo', (body) => body.replace('status', '%73tatus'))] },
  {
    habit: 'signs addresses anew for each answer',
    faults: [rewrite('videoinfo', sign), rewrite('embed', sign)],
    isPlain: false,
  },
  {
    habit: 'allows no scripts but its own',
    faults: [
      rewrite('embed', addNonces, {
        'Content-Security-Policy': `${scriptPolicy}; media-src blob:; worker-src 'none'; object-src 'none'`,
      }),
    ],
  },
  {
    habit: 'trusts no text',
    faults: [
      rewrite('embed', String, {
        'Content-Security-Policy': "require-trusted-types-for 'script'; trusted-types zuvio-player",
      }),
    ],
  },
  { habit: 'tells no charset', faults: [leaveOutCharset('embed'), leaveOutCharset('script')] },
  { habit: 'forbids "unload"', faults: [rewrite('embed', String, { 'Permissions-Policy': 'unload=()' })] },
  {
    habit: 'lets no page read why a file is late',
    faults: [
      { kind: 'media', method: 'GET', status: 503, count: 3 },
      { kind: 'media', method: 'HEAD', status: 503, isUnreadable: true },
    ],
    videoId: 'zvSampleOne',
    quality: 'medium',
  },
  {
    habit: 'answers no HEAD for a file that is late',
    faults: [
      { kind: 'media', method: 'GET', status: 503, count: 3 },
      { kind: 'media', method: 'HEAD', status: 405 },
    ],
    videoId: 'zvSampleOne',
    quality: 'medium',
  },
];

test.each(habits)('the video plays from a service that $habit', async (row) => {
  // Rows without these fields use the plain page and expect `hd1080`.
  const { faults, isPlain = true, videoId, quality = 'hd1080' } = row;
  pages.service.isPlain = isPlain;
  for (const fault of faults) pages.service.misbehave(fault);
  expect(await visitApp(videoId)).toMatch(wholePlayback(quality));
  // Waits for the controls, so that the checks below also cover the requests made after playback
  // has begun.
  await getFrame().waitForSelector('.zvp-settings-button', { state: 'attached' });
  // There must be only one video element: a second one would cover the player.
  expect(await getFrame().locator('video').count()).toBe(1);
  // Ignores the browser's own messages about refused requests.
  expect(complaints.filter((text) => !/^Failed to load|CORS policy/.test(text))).toEqual([]);
  // Counts both names of the main script together: however the page names or preloads it, it may
  // be fetched just once.
  const cores = pages.service.getRequests('script').filter(({ url }) => /(base|core-player)\.js/.test(url.pathname));
  expect(cores).toHaveLength(1);
  // Gives one text per request, such as `1 0-99`, and the empty list drops requests without a
  // range.
  const ranges = pages.service.getRequests('media').flatMap(({ url: { searchParams: query } }) => {
    return query.has('range') ? `${query.get('itag')} ${query.get('range')}` : [];
  });
  // Compares the ranges with the same list freed of duplicates: `1 0-99` asked for twice would
  // fail, since no part of a file may be loaded again.
  expect([ranges, listOddRequests()]).toEqual([[...new Set(ranges)], []]);
});

test('the embed page of the README needs no more', async () => {
  const readme = readFileSync(path.join(projectDir, 'README.md'), 'utf8');
  // Takes the first HTML block that begins with a doctype. If the README loses it, the test fails
  // here.
  const [, printed] = /```html\n(<!DOCTYPE html>[\s\S]*?)```/.exec(readme)!;
  // The order matters: the last step replaces every `…` that is left, so the longer patterns that
  // contain one must come before it.
  const embedPage = printed
    .replace("'…'", "'zvSampleAll'")
    .replace('https://page-around.example', pages.host.origin)
    .replaceAll('player-…', playerFolder)
    .replaceAll('…', `${realAddresses.scripts}/zvs/jsbin`);
  // Ignores the service's own page and sends the printed one in its place.
  pages.service.misbehave(rewrite('embed', () => embedPage));
  expect(await visitApp()).toMatch(wholePlayback('hd1080'));
  await getFrame().waitForSelector('.zvp-settings-button', { state: 'attached' });
  // Without this attribute, iPhones would show the video in their own fullscreen player.
  expect(await getFrame().locator('video[playsinline]').count()).toBe(1);
  expect([complaints, listOddRequests()]).toEqual([[], []]);
});

test('a page starts the player by itself, as soon as the script that its settings name has run', async () => {
  // Turns the page into one that starts the player itself: its first script address becomes that
  // of the player script, the settings go into a constant, and the call that wrote the embed
  // becomes a direct call of the create function.
  const startByHand = (body: string) =>
    body
      .replace(/src=".*?"/, `src="${findCore(body)}"`)
      .replace('zv.setConfig(', 'const settings = (')
      .replace('writeEmbed()', "zv.player.Application.create('player', settings.PLAYER_CONFIG)");
  pages.service.isPlain = true;
  pages.service.misbehave(rewrite('embed', startByHand));
  // Opens the embed page directly, without an app around it, so playback is read from the video
  // element.
  await page.goto(`${pages.service.origin}/embed/zvSampleAll?autoplay=1`);
  expect(complaints).toEqual([]);
  await page.waitForFunction("document.querySelector('video')?.currentTime > 0");
});

/** The scripts of the previous release, by their names. `tools/keep-release.mjs` has stored them. */
const release: Record<string, string> = JSON.parse(
  String(brotliDecompressSync(readFileSync(path.join(projectDir, 'test/fixtures/release-before.json.br')))),
);
/**
 * These names include the folder, as in `player-…/base.js`. The test below takes the folder from
 * the first of them.
 */
const oldPlayer = Object.keys(release).filter((name) => name.startsWith('player-'));
const keep = (name: string): Fault => ({
  kind: 'script',
  file: path.basename(name),
  // Does not look at the service's own answer. So the old file arrives with status 200 even where
  // the service would have none.
  change: () => ({
    status: 200,
    type: name.endsWith('.css') ? 'text/css' : 'text/javascript',
    body: release[name],
  }),
});

// Each row mixes one old piece with the pieces of today. The old player needs two changes: the
// page must name its folder, and its files must be answered. In the last row the new text comes
// from a function, because a plain replacement text would give a special meaning to any `$` in the
// script.
test.each([
  { what: 'the script of its page, kept by the browser,', isPlain: true, faults: [keep('www-embed-player.js')] },
  {
    what: 'the script of its page, kept by the browser,',
    isPlain: false,
    faults: [keep('www-embed-player-rest.js')],
  },
  {
    what: 'the player, which its page still names,',
    isPlain: false,
    faults: [
      rewrite('embed', (body) => body.replace(/player-\d[\w.-]+/g, path.dirname(oldPlayer[0]))),
      ...oldPlayer.map(keep),
    ],
  },
  {
    what: "the script in its page's text",
    isPlain: false,
    faults: [
      rewrite('embed', (body) =>
        body.replace(
          /(presetting_video_quality = .*\n)[\s\S]*?(?=<.script>)/,
          (_, start) => start + release['early-request.js'],
        ),
      ),
    ],
  },
])('a player of today plays with $what from the release before (plain page: $isPlain)', async ({ isPlain, faults }) => {
  pages.service.isPlain = isPlain;
  for (const fault of faults) pages.service.misbehave(fault);
  expect(await visitApp()).toMatch(wholePlayback('hd1080'));
  // Leaves out the browser's own messages about files that did not load; errors thrown by the
  // scripts still count.
  expect(complaints.filter((text) => !/^Failed to load/.test(text))).toEqual([]);
});
