// Measures what a viewer has of the first minute on thin networks: when the first picture comes, how much of the video
// plays, how often it stops, and when the player's own controls are there.
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { describeClipFile, provideClip, runFfmpeg } from './bench-clip.mjs';
import { projectDir } from './build.mjs';
import { fragmentedMp4 } from './media-files.mjs';
import { findChromium, giveUp, provideChromium } from './set-up.mjs';
import { SlowNetwork } from './slow-network.mjs';

const networks = [300, 600, 1200, 2500, 5000];
const delayMs = 40;
const measuredMs = 60_000;
/** A standstill that viewers notice. */
const stopMs = 400;
/** Playbacks at a time: more would take the processor from each other. */
const atOnce = 3;
const presets = /** @type {Record<string, string>} */ ({ '480p': 'large', '720p': 'hd720', '1080p': 'hd1080' });
const clipSeconds = 100;
/** Rates that videos really have, in kbit/s. */
const videoFormats = [
  { itag: 160, size: '256x144', rate: 100 },
  { itag: 133, size: '426x240', rate: 240 },
  { itag: 134, size: '640x360', rate: 500 },
  { itag: 135, size: '854x480', rate: 900 },
  { itag: 136, size: '1280x720', rate: 1800 },
  { itag: 137, size: '1920x1080', rate: 3600 },
];

/**
 * Milliseconds since the page was opened, the second of the video, and whether the player has its controls.
 * @typedef {[time: number, position: number, hasControls: boolean]} Look
 */

/**
 * @param {string[]} args Presets, networks in kbit/s, and the folder of another clone whose player is measured instead.
 */
export async function measureNetworks(args) {
  const wanted = args.filter((arg) => arg in presets);
  const rates = args.map(Number).filter((rate) => rate > 0);
  const clone = args.find((arg) => !(arg in presets || Number(arg) > 0));
  provideChromium();
  const buildDir = path.join(projectDir, 'build/bench-networks');
  const mediaDir = path.join(buildDir, 'media');
  mkdirSync(buildDir, { recursive: true });
  await provideClip(mediaDir, clipSeconds, makeClip);
  const player = await buildPlayer(path.resolve(clone ?? projectDir), mediaDir);
  for (const preset of wanted.length ? wanted : ['1080p']) {
    console.log(
      `\nPreset ${preset}, ${delayMs} ms per request: first picture, seconds played of the first 60, stops, controls`,
    );
    const waiting = rates.length ? rates : [...networks];
    const results = new Map();
    const measureNext = async () => {
      for (let rate = waiting.shift(); rate; rate = waiting.shift()) {
        results.set(rate, describe(await player.visit(presets[preset], rate)));
      }
    };
    await Promise.all(Array.from({ length: atOnce }, measureNext));
    for (const [rate, result] of [...results].sort(([a], [b]) => a - b)) console.log(`${rate} kbit/s: ${result}`);
  }
  await player.close();
}

/** @param {string} folder */
async function makeClip(folder) {
  const adaptive = [];
  for (const { itag, size, rate } of videoFormats) {
    const picture = `testsrc2=s=${size}:r=25:d=${clipSeconds},noise=alls=6:allf=t`;
    const limits = ['-b:v', `${rate}k`, '-maxrate', `${rate}k`, '-bufsize', `${2 * rate}k`];
    const encoder = ['-preset', 'veryfast', '-pix_fmt', 'yuv420p', ...limits, '-g', '110', '-sc_threshold', '0'];
    runFfmpeg(folder, '-f', 'lavfi', '-i', picture, ...encoder, ...fragmentedMp4, `${itag}.mp4`);
    const quality_label = `${size.split('x')[1]}p`;
    adaptive.push(await describeClipFile(folder, clipSeconds, itag, { size, fps: 25, quality_label }));
  }
  // A pure tone would need less than its rate.
  const sound = `anoisesrc=color=pink:amplitude=0.3:sample_rate=48000:duration=${clipSeconds}`;
  const soundRate = ['-ac', '2', '-b:a', '128k', ...fragmentedMp4, '-frag_duration', '5000000'];
  runFfmpeg(folder, '-f', 'lavfi', '-i', sound, ...soundRate, '140.mp4');
  adaptive.push(await describeClipFile(folder, clipSeconds, 140));
  return { adaptive, progressive: [] };
}

/** @param {string} sourceDir @param {string} mediaDir */
async function buildPlayer(sourceDir, mediaDir) {
  const builder = path.join(sourceDir, 'tools/build.mjs');
  const { build, loadService, playerFolder } = await import(pathToFileURL(builder).href).catch((error) =>
    giveUp(`No clone of the player: ${sourceDir} (${error.message})`),
  );
  // Two clones can be measured side by side.
  const buildDir = mkdtempSync(path.join(tmpdir(), 'zuvio-networks-'));
  const { HostPageServer, LocalService } = await loadService(buildDir);
  const service = new LocalService({ projectDir: sourceDir, buildDir, playerFolder, mediaDir });
  const host = new HostPageServer(buildDir, service);
  for (const server of [service, host]) addReport(server);
  await Promise.all([service.listen(), host.listen()]);
  await build({ localService: service.origin, outdir: buildDir });
  const { chromium } = await import('playwright');
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: ['--autoplay-policy=no-user-gesture-required'],
  });
  const session = await browser.newBrowserCDPSession();

  /** @param {string} quality @param {number} rate in kbit/s @returns {Promise<Look[]>} */
  const visit = async (quality, rate) => {
    const network = new SlowNetwork((rate * 1000) / 8, delayMs);
    const proxyServer = await network.listen();
    // Browsers would spare this machine the proxy.
    const proxy = { proxyServer, proxyBypassList: '<-loopback>' };
    const { browserContextId } = await session.send('Target.createBrowserContext', proxy);
    /** @type {Promise<Look[]>} */
    const reported = new Promise((resolve) => reports.set(`${rate}`, resolve));
    const url = `${host.origin}/test?quality=${quality}&rate=${rate}`;
    await session.send('Target.createTarget', { url, browserContextId, width: 1920, height: 1080 });
    const looks = await reported;
    await session.send('Target.disposeBrowserContext', { browserContextId });
    network.close();
    return looks;
  };
  const close = async () => {
    await Promise.all([browser.close(), host.close(), service.close()]);
    rmSync(buildDir, { recursive: true });
  };
  return { visit, close };
}

/** By the rate of the network. @type {Map<string, (looks: Look[]) => void>} */
const reports = new Map();

/** @param {import('../service').LocalService | import('../service').HostPageServer} server */
function addReport(server) {
  const answer = server.answer.bind(server);
  server.answer = (request) => {
    const { url, body } = request;
    if (url.pathname === '/report') {
      reports.get(url.searchParams.get('rate') ?? '')?.(JSON.parse(body));
      return { answer: { status: 204 } };
    }
    const result = answer(request);
    const page = result.answer;
    if (!page.type?.startsWith('text/html')) return result;
    const script = `<script>(${watchPage})(${measuredMs})</script>`;
    return { ...result, answer: { ...page, body: String(page.body).replace('<head>', `<head>${script}`) } };
  };
}

/** Runs in the page and in the player's frame, which tells the page where its video stands. @param {number} endMs */
function watchPage(endMs) {
  const tell = (/** @type {number} */ position) => {
    // What stands in for the controls has no menus.
    const hasControls = !!document.querySelector('.zvp-settings-button');
    top?.postMessage({ at: Date.now(), position, hasControls }, '*');
  };
  const onLoadStart = (/** @type {Event} */ { target }) => {
    const video = /** @type {HTMLVideoElement} */ (target);
    video.requestVideoFrameCallback(() => {
      tell(0);
      setInterval(() => tell(video.currentTime), 50);
    });
  };
  addEventListener('loadstart', onLoadStart, { capture: true, once: true });
  if (top !== window) return;
  /** @type {Look[]} */
  const looks = [];
  addEventListener('message', ({ data }) => {
    if (data?.position >= 0) looks.push([data.at - performance.timeOrigin, data.position, data.hasControls]);
  });
  const report = () => fetch(`/report${location.search}`, { method: 'POST', body: JSON.stringify(looks) });
  setTimeout(report, endMs - performance.now());
}

/** @param {Look[]} looks */
function describe(looks) {
  if (!looks.length) return 'never';
  let stops = 0;
  let [movedAt, last] = looks[0];
  let isStanding = true;
  for (const [time, position] of looks) {
    if (position !== last) {
      [movedAt, last] = [time, position];
      isStanding = false;
    } else if (!isStanding && time - movedAt > stopMs) {
      stops++;
      isStanding = true;
    }
  }
  const [[firstPicture]] = looks;
  const controls = looks.find(([, , hasControls]) => hasControls);
  const inSeconds = (/** @type {number} */ time) => `${(time / 1000).toFixed(1)} s`;
  return [
    inSeconds(firstPicture),
    `${last.toFixed(0)} s`,
    stops || 'none',
    controls ? inSeconds(controls[0]) : '--',
  ].join(', ');
}
