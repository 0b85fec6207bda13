// Measures the first minute of a playback on slow networks: when the first picture comes, how much of the video plays,
// how often it stops, and when the player's own controls are there. On networks whose speed changes, also the mean
// height of the picture, and when the preset quality is back.
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { describeClipFile, provideClip, runFfmpeg } from './bench-clip.mjs';
import { makeTemporaryFolder, projectDir } from './folders.mjs';
import { fragmentedMp4 } from './media-files.mjs';
import { findChromium, giveUp, provideChromium } from './set-up.mjs';
import { SlowNetwork } from './slow-network.mjs';

/**
 * The networks' speeds in kbit/s. `5000-700@15-5000@25` means: 5000 at first, 700 from second 15 on, and 5000 again
 * from second 25 on. `live:` plays a live stream. `again:` stands for a second visit, after a first one on a fast
 * network.
 */
const networks = [
  ...['300', '600', '1200', '2500', '5000', '700-8000@25', '5000-700@15-5000@25', '1500-8000@20'],
  ...['live:700', 'live:1500', 'live:5000', 'again:700', 'again:1500'],
];
const networkPattern = /^(live:|again:)?\d+(-\d+@\d+)*$/;
/** The speed of the first visit, and how many seconds it lasts. */
const fastNetwork = { rate: 50_000, seconds: 8 };
const delayMs = 40;
/** Returns for how many seconds to measure: longer if the network's speed changes. */
const getMeasuredSeconds = (/** @type {string} */ network) => (network.includes('@') ? 90 : 60);
/** Playback counts as stopped after this many milliseconds. Viewers don't notice shorter stops. */
const stopMs = 400;
/** The number of playbacks that are measured at the same time. More of them would slow each other down. */
const atOnce = 3;
const presets = /** @type {Record<string, string>} */ ({ '480p': 'large', '720p': 'hd720', '1080p': 'hd1080' });
const clipSeconds = 100;
/** The local service's live streams repeat segments of this length. */
const segmentSeconds = 4;
/** The clip's formats, with typical bitrates in kbit/s. */
const videoFormats = [
  { itag: 160, size: '256x144', rate: 100 },
  { itag: 133, size: '426x240', rate: 240 },
  { itag: 134, size: '640x360', rate: 500 },
  { itag: 135, size: '854x480', rate: 900 },
  { itag: 136, size: '1280x720', rate: 1800 },
  { itag: 137, size: '1920x1080', rate: 3600 },
];

/**
 * One report of the page: milliseconds since it was opened, position in the video, height of the picture, and whether
 * the player has its controls.
 * @typedef {[time: number, position: number, height: number, hasControls: boolean]} Look
 */

/**
 * @param {string[]} args Presets, networks in kbit/s, and the folder of another clone whose player is measured instead.
 */
export async function measureNetworks(args) {
  const wanted = args.filter((arg) => arg in presets);
  const chosen = args.filter((arg) => networkPattern.test(arg));
  const clone = args.find((arg) => !(arg in presets || networkPattern.test(arg)));
  provideChromium();
  const buildDir = path.join(projectDir, 'build/bench-networks');
  const mediaDir = path.join(buildDir, `media-${segmentSeconds}s`);
  mkdirSync(buildDir, { recursive: true });
  await provideClip(mediaDir, clipSeconds, makeClip);
  const player = await buildPlayer(path.resolve(clone ?? projectDir), mediaDir);
  for (const preset of wanted.length ? wanted : ['1080p']) {
    console.log(
      `\nPreset ${preset}, ${delayMs} ms per request: first picture, seconds played of the first 60, stops, controls`,
    );
    console.log('On changing networks: of the first 90, mean height of the picture, when the preset quality was back');
    const waiting = chosen.length ? chosen : networks;
    /** @type {string[]} */
    const results = [];
    let next = 0;
    const measureNext = async () => {
      while (next < waiting.length) {
        const index = next++;
        results[index] = describe(await player.visit(presets[preset], waiting[index]), waiting[index], preset);
      }
    };
    await Promise.all(Array.from({ length: atOnce }, measureNext));
    for (const [i, result] of results.entries()) console.log(`${waiting[i]} kbit/s: ${result}`);
  }
  await player.close();
}

/** @param {string} folder */
async function makeClip(folder) {
  const adaptive = [];
  for (const { itag, size, rate } of videoFormats) {
    const picture = `testsrc2=s=${size}:r=25:d=${clipSeconds},noise=alls=6:allf=t`;
    const limits = ['-b:v', `${rate}k`, '-maxrate', `${rate}k`, '-bufsize', `${2 * rate}k`];
    const segments = ['-g', `${25 * segmentSeconds}`, '-sc_threshold', '0'];
    const encoder = ['-preset', 'veryfast', '-pix_fmt', 'yuv420p', ...limits, ...segments];
    runFfmpeg(folder, '-f', 'lavfi', '-i', picture, ...encoder, ...fragmentedMp4, `${itag}.mp4`);
    const quality_label = `${size.split('x')[1]}p`;
    adaptive.push(await describeClipFile(folder, clipSeconds, itag, { size, fps: 25, quality_label }));
  }
  // The sound is noise, because its encoder uses the whole bitrate. For a pure tone, it would use less.
  const sound = `anoisesrc=color=pink:amplitude=0.3:sample_rate=48000:duration=${clipSeconds}`;
  const soundRate = ['-ac', '2', '-b:a', '128k', ...fragmentedMp4, '-frag_duration', `${segmentSeconds}000000`];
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
  // Builds into a new folder, so that two clones can be measured at the same time.
  const buildDir = makeTemporaryFolder('networks');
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

  let visits = 0;
  /** @param {string} query @param {number} seconds @param {string} browserContextId @returns {Promise<Look[]>} */
  const openPage = async (query, seconds, browserContextId) => {
    const id = `${++visits}`;
    /** @type {Promise<Look[]>} */
    const reported = new Promise((resolve) => reports.set(id, resolve));
    const url = `${host.origin}/test?${query}&visit=${id}&seconds=${seconds}`;
    const page = { url, browserContextId, width: 1920, height: 1080 };
    const { targetId } = await session.send('Target.createTarget', page);
    const looks = await reported;
    await session.send('Target.closeTarget', { targetId });
    return looks;
  };
  /** @param {string} quality @param {string} network @param {number} [seconds] @returns {Promise<Look[]>} */
  const visit = async (quality, network, seconds = getMeasuredSeconds(network)) => {
    const [speeds, kind] = network.split(':').reverse();
    const [first, ...changes] = speeds.split('-').map((part) => part.split('@').map(Number));
    const toByteRate = (/** @type {number} */ rate) => (rate * 1000) / 8;
    const line = new SlowNetwork(toByteRate(first[0]), delayMs);
    const proxyServer = await line.listen();
    // Without this list, browsers wouldn't use the proxy for servers on this machine.
    const proxy = { proxyServer, proxyBypassList: '<-loopback>' };
    const { browserContextId } = await session.send('Target.createBrowserContext', proxy);
    if (kind === 'again') {
      line.bytesPerSecond = toByteRate(fastNetwork.rate);
      // Plays another video: the browser keeps the media of the first visit.
      await openPage(`quality=${quality}&videoID=zvChapters`, fastNetwork.seconds, browserContextId);
      line.bytesPerSecond = toByteRate(first[0]);
    }
    const timers = changes.map(([rate, second]) =>
      setTimeout(() => {
        line.bytesPerSecond = toByteRate(rate);
      }, 1000 * second),
    );
    const video = kind === 'live' ? '&videoID=zvLive' : '';
    const looks = await openPage(`quality=${quality}${video}`, seconds, browserContextId);
    for (const timer of timers) clearTimeout(timer);
    await session.send('Target.disposeBrowserContext', { browserContextId });
    line.close();
    return looks;
  };
  // Makes the service and the browser read their files now. Reading them during the first measurement would slow it
  // down.
  await Promise.all(
    videoFormats.map(({ itag }) => fetch(`${service.origin}/videoplayback?id=zvSampleAll&itag=${itag}&range=0-0`)),
  );
  await visit(presets['1080p'], '50000', 5);
  const close = () => Promise.all([browser.close(), host.close(), service.close()]);
  return { visit, close };
}

/** Callbacks that get the reports, by the visit's number. @type {Map<string, (looks: Look[]) => void>} */
const reports = new Map();

/** @param {import('../service').LocalService | import('../service').HostPageServer} server */
function addReport(server) {
  const answer = server.answer.bind(server);
  server.answer = (request) => {
    const { url, body } = request;
    if (url.pathname === '/report') {
      reports.get(url.searchParams.get('visit') ?? '')?.(JSON.parse(body));
      return { answer: { status: 204 } };
    }
    const result = answer(request);
    const page = result.answer;
    if (!page.type?.startsWith('text/html')) return result;
    const script = `<script>(${watchPage})()</script>`;
    return { ...result, answer: { ...page, body: String(page.body).replace('<head>', `<head>${script}`) } };
  };
}

/**
 * Runs in the page and in the player's frame. The frame tells the page what its video shows, and the page reports
 * everything to the service at the end.
 */
function watchPage() {
  /** @type {HTMLVideoElement | undefined} */
  let watched;
  const onLoadStart = (/** @type {Event} */ { target }) => {
    const video = /** @type {HTMLVideoElement} */ (target);
    if (video === watched) return;
    // On slow networks, the player replaces the page's first video element. From then on, only the new one is watched.
    watched = video;
    const tell = (/** @type {number} */ position) => {
      // Only the full controls have a settings button. The simple controls, which are shown while the full ones load,
      // have none.
      const hasControls = !!document.querySelector('.zvp-settings-button');
      top?.postMessage({ at: Date.now(), position, height: video.videoHeight, hasControls }, '*');
    };
    video.requestVideoFrameCallback(() => {
      tell(video.currentTime);
      setInterval(() => video === watched && tell(video.currentTime), 50);
    });
  };
  addEventListener('loadstart', onLoadStart, { capture: true });
  if (top !== window) return;
  /** @type {Look[]} */
  const looks = [];
  addEventListener('message', ({ data }) => {
    if (data?.position >= 0) {
      looks.push([data.at - performance.timeOrigin, data.position, data.height, data.hasControls]);
    }
  });
  const report = () => fetch(`/report${location.search}`, { method: 'POST', body: JSON.stringify(looks) });
  const seconds = Number(new URLSearchParams(location.search).get('seconds'));
  setTimeout(report, 1000 * seconds - performance.now());
}

/** @param {Look[]} looks @param {string} network @param {string} preset */
function describe(looks, network, preset) {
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
  const [[firstPicture, firstPosition]] = looks;
  const controls = looks.find(([, , , hasControls]) => hasControls);
  const inSeconds = (/** @type {number} */ time) => `${(time / 1000).toFixed(1)} s`;
  const played = [
    inSeconds(firstPicture),
    `${(last - firstPosition).toFixed(0)} s`,
    stops || 'none',
    controls ? inSeconds(controls[0]) : '--',
  ].join(', ');
  return network.includes('@') ? `${played}, ${describeHeights(looks, Number.parseInt(preset, 10))}` : played;
}

/** @param {Look[]} looks @param {number} presetHeight */
function describeHeights(looks, presetHeight) {
  let sum = 0;
  let backAt = looks[0][0];
  looks.forEach(([time, , height], i) => {
    const end = looks[i + 1]?.[0] ?? time;
    sum += height * (end - time);
    if (height < presetHeight) backAt = end;
  });
  const [endTime] = looks[looks.length - 1];
  const back = backAt < endTime ? `second ${(backAt / 1000).toFixed(0)}` : 'never';
  return `${(sum / (endTime - looks[0][0])).toFixed(0)}p, ${back}`;
}
