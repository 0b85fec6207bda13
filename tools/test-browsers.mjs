// Plays the app's page in Firefox and WebKit. Checks what viewers see and what the app is told, and counts the results.
import { setTimeout as wait } from 'node:timers/promises';
import { makeTemporaryFolder } from './folders.mjs';
import { giveUp, installPackages, provideDebianPackages } from './set-up.mjs';

installPackages();
provideDebianPackages([
  ...['firefox-esr', 'webkit2gtk-driver', 'xvfb', 'pulseaudio'],
  // These packages contain the codecs that iPhones have.
  ...['gstreamer1.0-libav', 'gstreamer1.0-plugins-bad'],
]);
// Calls `process.exit`, because that also ends the browsers and servers that this process has started.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => process.exit(1));
setTimeout(() => giveUp('The browsers take too long.'), 600_000).unref();
const { build, loadService, playerFolder, projectDir } = await import('./build.mjs');
const { launchFirefox, launchWebKit, startDesktop } = await import('./web-drivers.mjs');

/**
 * Each check may fail twice, because WebKit's version for Linux freezes at one seek in thirty, whatever it plays.
 * Faults of the player fail every time.
 */
const tries = 3;
const buildDir = makeTemporaryFolder('browsers');
const { HostPageServer, LocalService } = await loadService(buildDir);
const service = new LocalService({ projectDir, buildDir, playerFolder });
const host = new HostPageServer(buildDir, service);
await Promise.all([service.listen(), host.listen()]);
await build({ localService: service.origin, outdir: buildDir });
const desktop = await startDesktop();

/** @typedef {import('./web-drivers.mjs').WebDriver} WebDriver */
/** @typedef {{ name: string, launch: () => Promise<WebDriver>, check: (page: WebDriver) => Promise<void>, isManaged?: boolean }} Playback */
const launchWebKitThere = () => launchWebKit(desktop.env);
/** @type {Playback[]} */
const playbacks = [
  { name: 'Firefox, a video', launch: launchFirefox, check: checkVideo },
  { name: 'Firefox, a live stream', launch: launchFirefox, check: checkLive },
  { name: 'Firefox, the last reports', launch: launchFirefox, check: checkLastReports },
  { name: 'WebKit, a video', launch: launchWebKitThere, check: checkVideo },
  { name: 'WebKit, a live stream', launch: launchWebKitThere, check: checkLive },
  { name: 'WebKit as on iPhones, a video', launch: launchWebKitThere, check: checkPhoneVideo, isManaged: true },
];

let isManagedAlone = false;
for (const server of [host, service]) prepareFrames(server);
let failed = 0;
try {
  for (const playback of playbacks) if (!(await succeeds(playback))) failed++;
} finally {
  await Promise.all([desktop.close(), host.close(), service.close()]);
}
console.log(`${playbacks.length - failed} passed, ${failed} failed`);
process.exit(failed ? 1 : 0);

/** @param {Playback} playback */
async function succeeds(playback) {
  isManagedAlone = playback.isManaged ?? false;
  for (let attempt = 1; attempt <= tries; attempt++) {
    const start = performance.now();
    const error = await play(playback).catch((reason) => reason);
    const seconds = ((performance.now() - start) / 1000).toFixed();
    console.log(`${playback.name}: ${error ? `FAILED, ${error.message}` : 'passed'} (${seconds} s)`);
    if (!error) return true;
  }
  return false;
}

/** @param {Playback} playback */
async function play({ launch, check }) {
  const page = await launch();
  try {
    await check(page);
  } finally {
    await page.close();
  }
}

/** @param {WebDriver} page */
async function checkVideo(page) {
  await open(page, 'zvSampleAll', 'hd1080');
  // Waits for second 3, because WebKit's version for Linux stops playback for a second before that.
  await page.waitFor('document.querySelector("video").currentTime > 3', true);
  // The duration may be a little over 60 seconds: the media is 8 ms longer than declared, and the player may have
  // noticed.
  await expectHeard(page, /^ready 60(\.\d+)?, state 3 (hd1080|unknown), quality hd1080, state 1 hd1080/);
  await expectValue(page, 'document.querySelector("video").videoHeight', 1080);

  await page.evaluate('heard.splice(0)');
  await page.click(await findPlace(page, '.zvp-progress-bar'));
  await expectHeard(page, /^state 2 hd1080, state 3 hd1080, state 1 hd1080/);
  await page.waitFor('Math.abs(document.querySelector("video").currentTime - 32) < 2', true);

  await page.click(await findPlace(page, '.zvp-settings-button'));
  // Clicks the menu's row, below which Firefox shows a button of its own on the video. The row must get the click.
  await page.click(await findPlace(page, '.zvp-settings-menu [aria-haspopup="true"]'));
  await page.click(await findPlace(page, '.zvp-settings-menu [role="menuitemradio"]:last-child'));
  await page.waitFor('document.querySelector("video").playbackRate === 2', true);

  await page.evaluate('player.seekTo(58, true)');
  await expectHeard(page, /state 0 hd1080$/);
}

/** @param {WebDriver} page */
async function checkPhoneVideo(page) {
  await checkVideo(page);
  // The video must have this attribute: without it, real iPhones don't open the media source.
  await expectValue(page, 'document.querySelector("video").hasAttribute("disableremoteplayback")', true);
}

/** @param {WebDriver} page */
async function checkLive(page) {
  await open(page, 'zvLive', 'hd720');
  await page.waitFor('document.querySelector("video").currentTime > 3', true);
  await expectHeard(page, /^ready 0, state 3 (hd720|unknown), quality hd720, state 1 hd720/);
  await expectValue(page, 'document.querySelector("video").videoHeight', 720);
}

/**
 * Checks that the last reports arrive when the page removes the player's frame. Firefox then ends the frame's process
 * and aborts the script that is running there.
 * @param {WebDriver} page
 */
async function checkLastReports(page) {
  // Opens the page under another host name than the service's ("localhost"). Only a frame of another site has a process
  // of its own.
  await open(page, 'zvSampleAll', 'hd720', `http://${host.address}`);
  await page.waitFor('document.querySelector("video").currentTime > 1', true);
  // Makes the first report so slow that the browser would always abort it. The player must prevent this.
  await page.evaluate(`void (${delayRequests})()`, true);
  service.requests.length = 0;
  await page.evaluate('document.querySelector("iframe").remove()');
  const findMissing = () => {
    const arrived = service.getRequests('report').map((/** @type {{ url: URL }} */ { url }) => url.pathname);
    return ['watchtime', 'qoe'].filter((name) => !arrived.includes(`/api/stats/${name}`));
  };
  for (const end = Date.now() + 5000; findMissing().length && Date.now() < end; ) await wait(50);
  if (findMissing().length) throw new Error(`missing: ${findMissing().join(', ')}`);
}

/** Runs in the player's frame. Makes each request take 100 ms to start. */
function delayRequests() {
  const { fetch } = window;
  window.fetch = (...args) => {
    for (const end = performance.now() + 100; performance.now() < end; );
    return fetch(...args);
  };
}

/** @param {WebDriver} page @param {string} video @param {string} quality */
async function open(page, video, quality, hostOrigin = host.origin) {
  await page.open(`${hostOrigin}/test?videoID=${video}&quality=${quality}`);
  await page.waitFor('document.querySelector(".zvp-settings-button")', true);
}

/** @param {WebDriver} page @param {RegExp} expected */
async function expectHeard(page, expected) {
  await page.waitFor(`${expected}.test(heard.join(", "))`).catch(async () => {
    throw new Error(`the app heard ${await page.evaluate('heard.join(", ")')}`);
  });
}

/** @param {WebDriver} page @param {string} expression @param {unknown} expected */
async function expectValue(page, expression, expected) {
  const value = await page.evaluate(expression, true);
  if (value !== expected) throw new Error(`${expression} is ${value}`);
}

/**
 * Waits until the element is visible and no menu moves. Returns the element's middle. @param {WebDriver} page @param
 * {string} selector
 */
async function findPlace(page, selector) {
  const isThere = `document.querySelector(${JSON.stringify(selector)})?.offsetWidth`;
  await page.waitFor(`${isThere} && !document.querySelector(".zvp-popup-animating")`, true);
  return page.evaluate(
    `(({ x, y, width, height }) => ({ x: Math.round(x + width / 2), y: Math.round(y + height / 2) }))(
      document.querySelector(${JSON.stringify(selector)}).getBoundingClientRect())`,
    true,
  );
}

/** @param {import('../service').LocalService | import('../service').HostPageServer} server */
function prepareFrames(server) {
  const answer = server.answer.bind(server);
  server.answer = (request) => {
    const result = answer(request);
    const { type, body } = result.answer;
    if (!type?.startsWith('text/html')) return result;
    const script = `<script>(${preparePage})(${isManagedAlone})</script>`;
    return { ...result, answer: { ...result.answer, body: String(body).replace('<head>', () => `<head>${script}`) } };
  };
}

/**
 * Runs first in each page. `isManagedAlone` removes the media source that iPhones lack.
 * @param {boolean} isManagedAlone
 */
function preparePage(isManagedAlone) {
  /** @type {any} */
  const page = window;
  /** @type {string[]} */
  const heard = [];
  page.heard = heard;
  page.injectedObject = {
    onPlayerReady: (/** @type {number} */ duration) => heard.push(`ready ${duration}`),
    onPlayerStateChange: (/** @type {number} */ state, /** @type {string} */ quality) =>
      heard.push(`state ${state} ${quality}`),
    onPlaybackQualityChange: (/** @type {string} */ quality) => heard.push(`quality ${quality}`),
    onPlayerError: (/** @type {number} */ code) => heard.push(`error ${code}`),
  };
  if (isManagedAlone) delete page.MediaSource;
}
