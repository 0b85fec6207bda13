/** The page that the phone app opens for one measurement: it plays one video and tells the app what happens. */
import { insertScriptElement } from '../base/net/page-files';
import { FRAME_ANSWER_PATIENCE, PLAYER_PATIENCE, SMALL_FILE_PATIENCE, startPatience } from '../base/net/patience';
import { sanitizeUrl } from '../base/net/safe-urls';
import { pageWindow } from '../base/page/page-globals';
import { mainWebHost, serviceProtocol, staticContentHost, widgetApiPath } from '../base/page/service-settings';
import { AppPlayer, type HostPlayer, type PlayerEvent } from './app-player';
import { getPageOrigin } from './widget-frame';
import { unknownQuality } from './widget-messages';

/** The player core takes about four times as long as all that comes before the frame's first word, at times more. */
const coreTimeRatio = 6;
const otherError = 5;
const unstarted = -1;
const ended = 0;
const playing = 1;
const buffering = 3;
const stopped = 5;
/** Milliseconds. On a slow network, the player chooses the first quality again within this time. */
const choiceTime = 1000;
/** Pixels. Some apps lay out the web view at 1 x 1 until they show it: a narrower page hasn't got its width yet. */
const leastWidth = 50;

/** The phone app's end of the bridge. */
interface NativeBridge {
  onPlayerReady(duration: number): void;
  onPlayerStateChange(state: number, quality: string): void;
  onPlaybackQualityChange(quality: string, currentTime: number): void;
  onPlayerError(code: number): void;
}

type BridgeCall = (app: NativeBridge) => void;

/** The app reaches into the page by these names. */
interface PageGlobals {
  injectedObject?: NativeBridge;
  isDravon: boolean;
  videoID: string;
  quality: string;
  player: HostPlayer | undefined;
}

const page: PageGlobals = pageWindow;
let isStopped = false;
let isReady = false;
let isSilenceTold = false;
let hasFailed = false;
/** Whether the player may still replace the first quality that it has reported. Undefined before that report. */
let isChoosing: boolean | undefined;
/** Reports the last quality, once the player can't replace it any more. */
let qualityCall: BridgeCall | undefined;
/** Calls that wait for "ready", or for the end of the measurement. */
const waitingCalls: BridgeCall[] = [];

Object.assign(pageWindow, {
  isDravon: page.injectedObject !== undefined,
  // The frame's id makes the browser offer the element under this name.
  player: undefined,
  onZuvioIframeAPIReady,
  onPlayerReady,
  onPlayerStateChange,
  onPlaybackQualityChange,
  onPlayerError,
  stopVideo,
});
const frame = document.getElementById('player') as HTMLIFrameElement;
// The browser lays out the page for this, while the frame's page is on its way.
fitFrame();
// Some web views get their width only after the page, and then in steps.
if (Number(frame.width) < leastWidth) window.addEventListener('resize', fitFrame);
console.log(`Zuvio Video vid - ${page.videoID} quality - ${page.quality} client width:${document.body.clientWidth}`);
const serviceOrigin = `${serviceProtocol}://${mainWebHost}`;
const interfaceLoader = `${serviceOrigin}/player_api`;
const interfaceScript = `${serviceProtocol}://${staticContentHost}${widgetApiPath}`;
for (const href of [interfaceLoader, interfaceScript]) preloadScript(href);
// On a slow phone the first picture comes sooner when the scripting interface lets the frame begin.
const startTime = performance.now();
let stopWaitingForFrame: (() => void) | undefined = startPatience(onSilentFrame, FRAME_ANSWER_PATIENCE);
// The frame plays in a page without an origin, such as a file, but never answers it.
let stopWaitingForPlayer = startPatience(reportSilence, getPageOrigin() ? PLAYER_PATIENCE : 0);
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

function describePlayer() {
  const { videoID: videoId, quality: vq } = page;
  return { videoId, playerVars: { autoplay: 1, vq } };
}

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
    ...describePlayer(),
    events: listeners,
  });
  // The page's width may have changed since.
  if (width) player.setSize(width, height);
  page.player = player;
  earlyPlayer.handOver(player);
}

function onPlayerReady({ target }: PlayerEvent<null>): void {
  console.log(`onPlayerReady called, duration: ${target.getDuration()} set quality:${page.quality}`);
  if (isStopped) target.stopVideo?.();
  else {
    target.setPlaybackQuality(page.quality);
    target.playVideo();
  }
  tellReady(target);
}

/**
 * The duration comes some time after the player, with the first quality. That of a live video is only its age so far.
 * Refused videos can have a duration, too, but never a quality. Of a stopped one nothing is known any more.
 */
function tellReady(player: HostPlayer, isPlayable = false): void {
  const duration = isLive(player) ? 0 : player.getDuration();
  const isKnown = duration && player.getPlaybackQuality() !== unknownQuality;
  // A page that has just asked for another video knows nothing of it.
  if (isReady || duration === undefined || !(isKnown || (isPlayable && !isStopped))) return;
  isReady = true;
  waitingCalls.unshift((app) => app.onPlayerReady(duration));
  callApp();
}

/** Only the service's own pages are told `isLive`. In others the position tells: a live video begins at its end. */
function isLive(player: HostPlayer): boolean {
  const isAtEnd = player.getCurrentTime() >= player.getDuration()! && player.getPlayerState?.() !== ended;
  return player.getVideoData?.()?.isLive ?? isAtEnd;
}

function tellApp(call: BridgeCall, isUrgent = false): void {
  waitingCalls.push(call);
  if (isReady || isUrgent) callApp();
}

/**
 * On a slow network, the player may report a quality and then begin with a lower one. The app only gets the second. Until then
 * "buffering" has an unknown quality.
 */
function awaitChoice(): void {
  if (isChoosing !== undefined) return;
  isChoosing = earlyPlayer.isNetworkSlow;
  if (isChoosing) setTimeout(endChoice, choiceTime);
}

function endChoice(): void {
  if (!isChoosing) return;
  isChoosing = false;
  if (qualityCall) tellApp(qualityCall);
}

function callApp(): void {
  stopWaitingForPlayer();
  isSilenceTold = false;
  waitingCalls.splice(0).forEach(callBridge);
}

function callBridge(call: BridgeCall): void {
  if (!page.isDravon) return;
  // The app may ask the player at once.
  page.player ??= earlyPlayer.methods;
  try {
    call(page.injectedObject!);
  } catch (error) {
    // The app still hears the rest.
    setTimeout(() => {
      throw error;
    });
  }
}

function onPlayerStateChange({ target, data: state }: PlayerEvent<number>): void {
  console.log(
    `onPlayerStateChange ${state} duration:${target.getDuration()} quality:${target.getPlaybackQuality()} ` +
      `Fraction:${target.getVideoLoadedFraction()} currentTime:${target.getCurrentTime()}`,
  );
  // A web view that lets nothing play by itself has a player that waits, which is no end of the measurement.
  if (state === stopped && !isStopped) return;
  // What came before the error is no longer true.
  if (hasFailed && state === unstarted) waitingCalls.length = 0;
  tellReady(target, state === playing);
  if (state === buffering) awaitChoice();
  else endChoice();
  const tell = (app: NativeBridge) => {
    const quality = isChoosing ? unknownQuality : target.getPlaybackQuality();
    // That a video plays can be told when it has been stopped already, and then nothing is known of it any more.
    const isOver = isStopped && state !== unstarted && state !== stopped && quality === unknownQuality;
    if (!isOver) app.onPlayerStateChange(state, quality);
  };
  // A video that is loaded anew has no quality yet. It comes with the next event.
  const isEarly = state === buffering && target.getPlaybackQuality() === unknownQuality;
  if (isEarly) waitingCalls.push(tell);
  else tellApp(tell, isStopped && state === stopped);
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
  tellReady(target, playing !== unknownQuality);
  const isSecond = Boolean(isChoosing && qualityCall);
  qualityCall = (app) => app.onPlaybackQualityChange(playing, target.getCurrentTime());
  awaitChoice();
  // The second quality is the one that the network carries.
  if (isSecond) endChoice();
  else if (!isChoosing) tellApp(qualityCall);
}

function onPlayerError({ data: code }: Pick<PlayerEvent<number>, 'data'>): void {
  stopWaitingForPlayer();
  hasFailed = true;
  console.log(`onPlayerError ${code}`);
  // The player gives up some time after the page did.
  const isKnown = isSilenceTold && code === otherError;
  isSilenceTold = false;
  if (!isKnown) callBridge((app) => app.onPlayerError(code));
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
 * The interface looks after the frame. It counts from the times that stand on that: where the page stood still in between,
 * they move on.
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

/** The network is back: the frame's page, or its script, has probably failed. Later the interface looks after the frame. */
function reloadSilentFrame(): void {
  if (!stopWaitingForFrame) return;
  delete frame.dataset.loadedAt;
  frame.dataset.askedAt = String(performance.now());
  frame.contentWindow?.location.replace(sanitizeUrl(frame.src));
}

/** First it says that it has begun, then that its script is there. */
function hearFrame(message: MessageEvent): void {
  // Apps have scripts and other frames in the page.
  if (message.source !== frame.contentWindow || message.origin !== serviceOrigin) return;
  wordCount++;
  if (wordCount === 1) {
    frame.dataset.hasSpoken = 'true';
    loadInterface();
  }
  if (wordCount === 2) waitForCore();
  earlyPlayer.receive(message);
}

/** On a thin network a player can be on its way for longer than others may be silent. */
function waitForCore(): void {
  const patience = Math.min(performance.now() * coreTimeRatio, 2 * PLAYER_PATIENCE);
  if (isSilenceTold || patience < PLAYER_PATIENCE) return;
  stopWaitingForPlayer();
  stopWaitingForPlayer = startPatience(reportSilence, patience);
}

function reportSilence(): void {
  onPlayerError({ data: otherError });
  isSilenceTold = true;
}

/** The app ends a measurement with this. A player that isn't ready yet stops as soon as it is. */
function stopVideo(): void {
  isStopped = true;
  earlyPlayer.methods.stopVideo?.();
}
