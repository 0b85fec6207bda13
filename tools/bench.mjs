// Compares the player's speed with that of the browser's own player. Both play a clip of 1080p, which is made at the
// first run. With the argument `networks`, measures the first minute on slow networks instead.
import { mkdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { gzipSync } from 'node:zlib';
import { findChromium, giveUp, installPackages, provideChromium } from './set-up.mjs';

installPackages();
if (process.argv[2] === 'networks') {
  const { measureNetworks } = await import('./bench-networks.mjs');
  await measureNetworks(process.argv.slice(3));
  process.exit();
}
provideChromium(false);
const { chromium } = await import('playwright');
const { build, loadService, playerFolder, projectDir } = await import('./build.mjs');
const { findCodec, fragmentedMp4 } = await import('./media-files.mjs');
const { describeClipFile, provideClip, runFfmpeg } = await import('./bench-clip.mjs');

const startRounds = 21;
const playbackRounds = 7;
/** How many milliseconds a request takes on a real network. */
const requestDelay = 50;
/** A phone's processor is this many times slower than this machine's. */
const phoneSlowdown = 6;
const clipSeconds = 60;
/**
 * Times to seek to, in seconds: one in the middle of the video, and one near its end, where the end screen is shown.
 */
const seekTargets = [30, 57];
const buildDir = path.join(projectDir, 'build/bench');
const mediaDir = path.join(buildDir, 'media');
const reportPath = '/report';

/** What is measured in one visit. The first frame is reported at once, the rest some ten seconds later. */
/** @typedef {{ firstFrameAt: number, firstFrame: number, seek?: number, farSeek?: number, heap?: number }} Figures */
/** @typedef {{ own: Figures[], player: Figures[] }} Comparison */
/** @type {{ at: number, body: string | Buffer }[]} */
let scripts = [];
/** @type {(figures: Figures) => void} */
let onReport = () => {};
let delayMs = 0;
let slowdown = 1;

mkdirSync(buildDir, { recursive: true });
await provideClip(mediaDir, clipSeconds, makeClip);
const { HostPageServer, LocalService, sampleVideoId } = await loadService(buildDir);
const service = new LocalService({ projectDir, buildDir, playerFolder, mediaDir });
const host = new HostPageServer(buildDir, service);
for (const server of [service, host]) watchAnswers(server);
await Promise.all([service.listen(), host.listen()]);
await build({ localService: service.origin, outdir: buildDir });
const browser = await chromium.launch({
  executablePath: findChromium(false),
  args: ['--autoplay-policy=no-user-gesture-required', '--enable-precise-memory-info', '--js-flags=--expose-gc'],
});
const session = await browser.newBrowserCDPSession();

const file = `/videoplayback?id=${sampleVideoId}&itag=18`;
host.pages.set(
  '/own',
  `<!DOCTYPE html><head><link rel="icon" href="data:,"></head><video src="${file}" autoplay></video>`,
);
const embedPage = `${service.origin}/embed/${sampleVideoId}?autoplay=1&vq=hd1080`;
const appPage = `${host.origin}/test?quality=hd1080`;

/** Measures both kinds of embed pages: those that request the first picture early, and plain ones. */
for (const isPlain of [false, true]) {
  service.isPlain = isPlain;
  const kind = isPlain ? ', plain page' : '';
  await reportStart(`First frame${kind}`, embedPage);
  delayMs = requestDelay;
  await reportStart(`First frame of the app's page at ${delayMs} ms per request${kind}`, appPage);
  delayMs = 0;
  slowdown = phoneSlowdown;
  await reportStart(`First frame of the app's page, the processor ${slowdown} times slower${kind}`, appPage);
  slowdown = 1;
}
service.isPlain = false;
const playback = await compare(embedPage, playbackRounds);
report('Seek', 'ms', playback, ({ seek = 0 }) => seek);
report('Far seek', 'ms', playback, ({ farSeek = 0 }) => farSeek);
report('Heap after 10 s', 'MB', playback, ({ heap = 0 }) => heap / 1e6);
const { firstFrameAt } = await visit(appPage, true);
const sizes = scripts.filter(({ at }) => at < firstFrameAt).map(({ body }) => gzipSync(body).length);
console.log(
  `Scripts until the first frame, with the app's page: ${(sizes.reduce((a, b) => a + b) / 1000).toFixed(1)} kB gzipped`,
);
await Promise.all([browser.close(), host.close(), service.close()]);

/** @param {string} name @param {string} page */
async function reportStart(name, page) {
  report(name, 'ms', await compare(page, startRounds, true), ({ firstFrame }) => firstFrame);
}

/** @param {string} folder */
async function makeClip(folder) {
  const picture = `testsrc2=s=1920x1080:r=25:d=${clipSeconds},noise=alls=12:allf=t`;
  const videoRate = ['-b:v', '4M', '-maxrate', '4M', '-bufsize', '8M', '-g', '100', '-sc_threshold', '0'];
  runFfmpeg(folder, '-f', 'lavfi', '-i', picture, '-pix_fmt', 'yuv420p', ...videoRate, ...fragmentedMp4, '137.mp4');
  const sound = `sine=frequency=440:sample_rate=48000:duration=${clipSeconds}`;
  const soundRate = ['-b:a', '128k', ...fragmentedMp4, '-frag_duration', '4000000'];
  runFfmpeg(folder, '-f', 'lavfi', '-i', sound, ...soundRate, '140.mp4');
  runFfmpeg(folder, '-i', '137.mp4', '-i', '140.mp4', '-c', 'copy', '-movflags', '+faststart', '18.mp4');

  const adaptive = [
    await describeClipFile(folder, clipSeconds, 137, { size: '1920x1080', fps: 25, quality_label: '1080p' }),
    await describeClipFile(folder, clipSeconds, 140),
  ];
  const type = `video/mp4; codecs="${findCodec(readFileSync(path.join(folder, '18.mp4')))}, mp4a.40.2"`;
  return { adaptive, progressive: [{ itag: 18, file: '18.mp4', type, quality: 'hd1080', size: '1920x1080' }] };
}

/**
 * Adds a script to all pages that measures them. The browser's developer tools aren't used, because they would slow
 * down scripts, and with them only this player.
 * @param {import('../service').LocalService | import('../service').HostPageServer} server
 */
function watchAnswers(server) {
  const answer = server.answer.bind(server);
  server.answer = (request) => {
    if (request.url.pathname === reportPath) {
      onReport(JSON.parse(request.body));
      return { answer: { status: 204 } };
    }
    const result = { ...answer(request), fault: { delayMs } };
    const { type, body = '' } = result.answer;
    if (type?.startsWith('text/javascript')) scripts.push({ at: Date.now(), body });
    if (!type?.startsWith('text/html')) return result;
    const script = `<script>(${measurePage})(${JSON.stringify(seekTargets)}, '${host.origin}${reportPath}')</script>`;
    return { ...result, answer: { ...result.answer, body: String(body).replace('<head>', `<head>${script}`) } };
  };
}

/** Runs in the page. @param {number[]} seekTargets @param {string} reportUrl */
function measurePage(seekTargets, reportUrl) {
  const onLoadStart = async (/** @type {Event} */ { target }) => {
    const video = /** @type {HTMLVideoElement} */ (target);
    const firstFrameAt = performance.timeOrigin + (await waitForFrame(video, 0));
    top?.postMessage({ firstFrameAt }, '*');
    if (document.querySelector('.html5-video-player')) await waitForControls();
    await wait(1000);
    const seek = await seekTo(video, seekTargets[0]);
    await wait(10_000 - performance.now());
    // Collects the garbage twice: the first time doesn't free the buffers of finished requests.
    for (let i = 0; i < 2; i++) await /** @type {any} */ (window).gc({ type: 'major', execution: 'async' });
    const heap = /** @type {any} */ (performance).memory.usedJSHeapSize;
    const farSeek = await seekTo(video, seekTargets[1]);
    top?.postMessage({ firstFrameAt, seek, farSeek, heap }, '*');
  };
  addEventListener('loadstart', onLoadStart, { capture: true, once: true });

  // The outer page also sends the report of the player's frame, because times count from the start of the outer page.
  const onMessage = (/** @type {MessageEvent} */ { data }) => {
    if (!data?.firstFrameAt) return;
    const firstFrame = data.firstFrameAt - performance.timeOrigin;
    fetch(reportUrl, { method: 'POST', mode: 'no-cors', body: JSON.stringify({ ...data, firstFrame }) });
  };
  if (top === window) addEventListener('message', onMessage);

  const wait = (/** @type {number} */ ms) => new Promise((resolve) => setTimeout(resolve, ms));

  const waitForControls = async () => {
    while (!document.querySelector('.zvp-play-button')) await wait(50);
  };

  /** @param {HTMLVideoElement} video @param {number} target */
  const seekTo = async (video, target) => {
    const start = performance.now();
    const player = /** @type {any} */ (document.querySelector('.html5-video-player'));
    if (player) player.seekTo(target, true);
    else video.currentTime = target;
    // Waits for a time one second earlier, because the frame that is shown may begin a little before the target.
    return (await waitForFrame(video, target - 1)) - start;
  };

  /** @param {HTMLVideoElement} video @param {number} time @returns {Promise<number>} */
  const waitForFrame = (video, time) =>
    new Promise((resolve) => {
      const watch = () =>
        video.requestVideoFrameCallback((now, { mediaTime }) => (mediaTime < time ? watch() : resolve(now)));
      watch();
    });
}

/**
 * Opens the page and the browser's own player in turn, several times. The first round isn't counted: it only makes the
 * browser load its own files.
 * @param {string} url @param {number} rounds @param {boolean} [endsWithFirstFrame] @returns {Promise<Comparison>}
 */
async function compare(url, rounds, endsWithFirstFrame) {
  /** @type {Comparison} */
  const results = { own: [], player: [] };
  for (let round = 0; round <= rounds; round++) {
    results.own[round] = await visit(`${host.origin}/own`, endsWithFirstFrame);
    results.player[round] = await visit(url, endsWithFirstFrame);
  }
  return { own: results.own.slice(1), player: results.player.slice(1) };
}

/**
 * Opens a page with an empty cache and returns what was measured. @param {string} url @param {boolean}
 * [endsWithFirstFrame]
 */
async function visit(url, endsWithFirstFrame = false) {
  scripts = [];
  /** @type {Promise<Figures>} */
  const reported = new Promise((resolve) => {
    onReport = (figures) => (endsWithFirstFrame || figures.heap) && resolve(figures);
  });
  const { browserContextId } = await session.send('Target.createBrowserContext');
  const startUrl = slowdown > 1 ? 'about:blank' : url;
  const target = { url: startUrl, browserContextId, width: 1920, height: 1080 };
  const { targetId } = await session.send('Target.createTarget', target);
  if (slowdown > 1) await openSlowed(targetId, url);
  const timer = setTimeout(() => giveUp(`The video doesn't play: ${url}`), 60_000);
  const figures = await reported;
  clearTimeout(timer);
  await session.send('Target.disposeBrowserContext', { browserContextId });
  return figures;
}

/** Only the scripts and the layout are slowed down; pictures are decoded as fast as ever. @param {string} targetId @param {string} url */
async function openSlowed(targetId, url) {
  const { sessionId } = await session.send('Target.attachToTarget', { targetId });
  const commands = [
    { id: 1, method: 'Emulation.setCPUThrottlingRate', params: { rate: slowdown } },
    { id: 2, method: 'Page.navigate', params: { url } },
  ];
  for (const command of commands) {
    await session.send('Target.sendMessageToTarget', { sessionId, message: JSON.stringify(command) });
  }
}

/**
 * Prints the median of one measurement, compared with that of the browser's own player.
 * @param {string} name @param {string} unit @param {Comparison} comparison @param {(figures: Figures) => number} select
 */
function report(name, unit, { own, player }, select) {
  const [ownMedian, median] = [own, player].map(
    (visits) => visits.map(select).sort((a, b) => a - b)[Math.floor(visits.length / 2)],
  );
  const ratio = (median / ownMedian).toFixed(2);
  console.log(
    `${name}: ${median.toFixed(1)} ${unit}, ${ratio} times the browser's own player (${ownMedian.toFixed(1)})`,
  );
}
