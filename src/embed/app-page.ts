/** The page that the phone app opens for one measurement: it plays one video and reports its events to the app. */
import { insertScriptElement } from '../base/net/page-files';
import { FRAME_ANSWER_PATIENCE, PLAYER_PATIENCE, SMALL_FILE_PATIENCE, startPatience } from '../base/net/patience';
import { sanitizeUrl } from '../base/net/safe-urls';
import { pageWindow } from '../base/page/page-globals';
import { mainWebHost, serviceProtocol, staticContentHost, widgetApiPath } from '../base/page/service-settings';

import type { AppCall, NativeBridge } from './app-calls';
import { AppPlayer, type HostPlayer, type PlayerEvent } from './app-player';
import { Measurement, otherError } from './measurement';
import { getPageOrigin } from './widget-frame';

/**
 * If the player core takes more than this many times as long as everything before it, the page reports an error.
 * Usually the ratio is four, sometimes more.
 */
const coreTimeRatio = 6;
/**
 * In pixels. A narrower page doesn't have its final width yet: some apps keep the web view at 1 x 1 until they show it.
 */
const leastWidth = 50;

/** Global names of this page that the app uses. */
interface PageGlobals {
  injectedObject?: NativeBridge;
  isDravon: boolean;
  videoID: string;
  quality: string;
  player: HostPlayer | undefined;
}

const page: PageGlobals = pageWindow;
const measurement = new Measurement(callApp);

Object.assign(pageWindow, {
  isDravon: page.injectedObject !== undefined,
  // Browsers define a global `player` for the element with this id, the frame. This hides it from the app.
  player: undefined,
  onZuvioIframeAPIReady,
  onPlayerReady,
  onPlayerStateChange,
  onPlaybackQualityChange,
  onPlayerError,
  stopVideo,
});
const frame = document.getElementById('player') as HTMLIFrameElement;
// Sets the frame's size now, so that the browser lays out the page while the frame is still loading.
fitFrame();
// Some web views get their width only after the page has loaded, and in several steps: the frame is resized each time.
if (Number(frame.width) < leastWidth) window.addEventListener('resize', fitFrame);
console.log(`Zuvio Video vid - ${page.videoID} quality - ${page.quality} client width:${document.body.clientWidth}`);
const serviceOrigin = `${serviceProtocol}://${mainWebHost}`;
const interfaceLoader = `${serviceOrigin}/player_api`;
const interfaceScript = `${serviceProtocol}://${staticContentHost}${widgetApiPath}`;
for (const href of [interfaceLoader, interfaceScript]) preloadScript(href);
// Waits for the frame's first message before loading the scripting interface: on a slow phone, the interface would
// delay the first picture.
const startTime = performance.now();
let stopWaitingForFrame: (() => void) | undefined = startPatience(onSilentFrame, FRAME_ANSWER_PATIENCE);
// A page without an origin, such as a file, gets no messages from the frame. Such a page reports an error at once.
let stopWaitingForPlayer: (() => void) | undefined = startPatience(
  reportSilence,
  getPageOrigin() ? PLAYER_PATIENCE : 0,
);
window.addEventListener('online', reloadSilentFrame);
const listeners = {
  onReady: onPlayerReady,
  onStateChange: onPlayerStateChange,
  onError: onPlayerError,
  onPlaybackQualityChange,
};
const earlyPlayer = new AppPlayer(frame, listeners);
let wordCount = 0;
window.addEventListener('message', hearFrame);

function measurePlayer() {
  const width = document.body.clientWidth;
  return { width, height: (width * 9) / 16 };
}

function fitFrame(): void {
  const { width, height } = measurePlayer();
  if (width) Object.assign(frame, { width, height });
}

function onZuvioIframeAPIReady(): void {
  const { width, height } = measurePlayer();
  console.log(`onZuvioIframeAPIReady called, client width: ${width}`);
  const player: HostPlayer = new pageWindow.ZV.Player('player', {
    width,
    height,
    videoId: page.videoID,
    playerVars: { autoplay: 1, vq: page.quality },
    events: listeners,
  });
  // Sets the size again, because the page's width may have changed since the frame was created.
  if (width) player.setSize(width, height);
  page.player = player;
  earlyPlayer.handOver(player);
}

function onPlayerReady({ target }: PlayerEvent<null>): void {
  console.log(`onPlayerReady called, duration: ${target.getDuration()} set quality:${page.quality}`);
  if (measurement.isStopped) target.stopVideo?.();
  else {
    target.setPlaybackQuality(page.quality);
    target.playVideo();
  }
  measurement.onReady(target);
}

function onPlayerStateChange({ target, data: state }: PlayerEvent<number>): void {
  console.log(
    `onPlayerStateChange ${state} duration:${target.getDuration()} quality:${target.getPlaybackQuality()} ` +
      `Fraction:${target.getVideoLoadedFraction()} currentTime:${target.getCurrentTime()}`,
  );
  measurement.onStateChange(target, state, earlyPlayer.isNetworkSlow);
}

function onPlaybackQualityChange({ target, data: playing }: PlayerEvent<string>): void {
  const { quality } = page;
  console.log(
    `onPlaybackQualityChange:${playing} Fraction:${target.getVideoLoadedFraction()} ` +
      `currentTime:${target.getCurrentTime()}`,
  );
  if (quality !== 'default' && playing !== quality) {
    target.setPlaybackQuality(quality);
    console.log(`onPlaybackQualityChange set quality: ${quality}`);
  } else {
    console.log(`onPlaybackQualityChange the quality playing is ${playing} matches the input quality:${quality}`);
  }
  measurement.onQualityChange(target, playing, earlyPlayer.isNetworkSlow);
}

function onPlayerError({ data: code }: Pick<PlayerEvent<number>, 'data'>): void {
  console.log(`onPlayerError ${code}`);
  measurement.onError(code);
}

function callApp(call: AppCall): void {
  // Ends the wait for the player: once the app has heard anything, silence is no longer an error.
  stopWaitingForPlayer?.();
  stopWaitingForPlayer = undefined;
  if (!page.isDravon) return;
  // Sets `player` before the call, because the app may use it there.
  page.player ??= earlyPlayer.methods;
  try {
    call(page.injectedObject!);
  } catch (error) {
    // Throws the app's error in a later task, so that the app still gets the other calls.
    setTimeout(() => {
      throw error;
    });
  }
}

function preloadScript(href: string): void {
  const link = document.createElement('link');
  Object.assign(link, { rel: 'preload', href, as: 'script' });
  document.head.appendChild(link);
}

function loadInterface(): void {
  if (!stopWaitingForFrame) return;
  stopWaitingForFrame();
  stopWaitingForFrame = undefined;
  insertScriptElement(interfaceLoader, undefined, SMALL_FILE_PATIENCE, () => 'ZV' in window);
}

/**
 * Loads the scripting interface, which reloads a frame that stays silent for too long. First moves the times noted on
 * the frame, because time in which the page was stopped doesn't count as silence.
 */
function onSilentFrame(): void {
  const now = performance.now();
  const standstill = now - startTime - FRAME_ANSWER_PATIENCE;
  for (const name of ['askedAt', 'loadedAt']) {
    const time = frame.dataset[name];
    if (time) frame.dataset[name] = String(Math.min(Number(time) + standstill, now));
  }
  loadInterface();
}

/**
 * Loads the frame again when the network is back, because the frame's page or script has probably failed. Does nothing
 * once the scripting interface is loading: that watches the frame itself.
 */
function reloadSilentFrame(): void {
  if (!stopWaitingForFrame) return;
  delete frame.dataset.loadedAt;
  frame.dataset.askedAt = String(performance.now());
  frame.contentWindow?.location.replace(sanitizeUrl(frame.src));
}

/**
 * Handles messages to this page. The frame's first message means that its page runs, the second that its script has
 * loaded.
 */
function hearFrame(message: MessageEvent): void {
  // Ignores the messages of other scripts and frames in the app's page.
  if (message.source !== frame.contentWindow || message.origin !== serviceOrigin) return;
  wordCount++;
  if (wordCount === 1) {
    frame.dataset.hasSpoken = 'true';
    loadInterface();
  }
  if (wordCount === 2) waitForCore();
  earlyPlayer.receive(message);
}

/** Gives the player core more time on a slow network, where it may load for longer than `PLAYER_PATIENCE`. */
function waitForCore(): void {
  const patience = Math.min(performance.now() * coreTimeRatio, 2 * PLAYER_PATIENCE);
  if (!stopWaitingForPlayer || patience < PLAYER_PATIENCE) return;
  stopWaitingForPlayer();
  stopWaitingForPlayer = startPatience(reportSilence, patience);
}

function reportSilence(): void {
  console.log(`onPlayerError ${otherError}`);
  measurement.onSilentPlayer();
}

/** Called by the app to end a measurement. A player that isn't ready yet stops as soon as it is. */
function stopVideo(): void {
  earlyPlayer.methods.stopVideo?.();
  // In a page without an origin, the player can't be stopped. The app isn't told that it was.
  if (getPageOrigin()) measurement.stop();
}
