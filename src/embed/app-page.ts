/** The page that the phone app opens for one measurement: it plays one video and reports its events to the app. */
import { insertScriptElement } from '../base/net/page-files';
import { FRAME_ANSWER_PATIENCE, PLAYER_PATIENCE, SMALL_FILE_PATIENCE, startPatience } from '../base/net/patience';
import { sanitizeUrl } from '../base/net/safe-urls';
import { pageWindow } from '../base/page/page-globals';
import { mainWebHost, serviceProtocol, staticContentHost, widgetApiPath } from '../base/page/service-settings';
import { AppPlayer, type HostPlayer, type PlayerEvent } from './app-player';
import { FirstQuality } from './first-quality';
import { getPageOrigin } from './widget-frame';
import { unknownQuality } from './widget-messages';

/**
 * If the player core takes more than this many times as long as everything before it, the page reports an error.
 * Usually the ratio is four, sometimes more.
 */
const coreTimeRatio = 6;
const otherError = 5;
const unstarted = -1;
const ended = 0;
const playing = 1;
const buffering = 3;
const stopped = 5;
/**
 * In pixels. A narrower page doesn't have its final width yet: some apps keep the web view at 1 x 1 until they show it.
 */
const leastWidth = 50;

/** The functions of the phone app that this page calls. */
interface NativeBridge {
  onPlayerReady(duration: number): void;
  onPlayerStateChange(state: number, quality: string): void;
  onPlaybackQualityChange(quality: string, currentTime: number): void;
  onPlayerError(code: number): void;
}

type BridgeCall = (app: NativeBridge) => void;

/** Global names of this page that the app uses. */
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
/** Whether the app was told the end of the measurement without the player. That may still come, and stop. */
let isEndTold = false;
let hasFailed = false;
/** Calls to the app that wait until `onPlayerReady` was called, or until the app ends the measurement. */
const waitingCalls: BridgeCall[] = [];
const firstQuality = new FirstQuality<BridgeCall>(tellApp);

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
  // Sets the size again, because the page's width may have changed since the frame was created.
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
 * Reports to the app that the player is ready, once the video's duration and quality are known. A duration alone isn't
 * enough: refused videos can have one, too.
 *
 * `isPlayable`: an event has shown that the video can be played. The player then counts as ready even if the quality is
 * unknown or the duration is 0.
 */
function tellReady(player: HostPlayer, isPlayable = false): void {
  const duration = isLive(player) ? 0 : player.getDuration();
  const isKnown = duration && player.getPlaybackQuality() !== unknownQuality;
  // Does nothing while the duration is undefined, as it is right after another video was requested.
  if (isReady || isEndTold || duration === undefined || !(isKnown || (isPlayable && !isStopped))) return;
  isReady = true;
  waitingCalls.unshift((app) => app.onPlayerReady(duration));
  callApp();
}

/**
 * Whether the video is live. Only the service's own pages get `isLive` from the player. On other pages, a video counts
 * as live if it is at its end, but hasn't ended.
 */
function isLive(player: HostPlayer): boolean {
  const isAtEnd = player.getCurrentTime() >= player.getDuration()! && player.getPlayerState?.() !== ended;
  return player.getVideoData?.()?.isLive ?? isAtEnd;
}

function tellApp(call: BridgeCall, isUrgent = false): void {
  waitingCalls.push(call);
  if (isReady || isUrgent) callApp();
}

/** Judges the video's first quality, if it has one already. */
function judgeQuality(player: HostPlayer): void {
  if (player.getPlaybackQuality() !== unknownQuality) firstQuality.judge(earlyPlayer.isNetworkSlow);
}

function callApp(): void {
  stopWaitingForPlayer();
  isSilenceTold = false;
  waitingCalls.splice(0).forEach(callBridge);
}

function callBridge(call: BridgeCall): void {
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

function onPlayerStateChange({ target, data: state }: PlayerEvent<number>): void {
  console.log(
    `onPlayerStateChange ${state} duration:${target.getDuration()} quality:${target.getPlaybackQuality()} ` +
      `Fraction:${target.getVideoLoadedFraction()} currentTime:${target.getCurrentTime()}`,
  );
  // In a web view without autoplay, the player is "stopped" until the viewer starts the video. The app isn't told,
  // because its measurement goes on.
  if (state === stopped && !isStopped) return;
  if (state === stopped && isEndTold) {
    // The late player has stopped, too. The app gets none of its calls: the measurement was over.
    isEndTold = isSilenceTold = false;
    waitingCalls.length = 0;
    return;
  }
  // The video begins again after an error. Drops the calls to the app that still wait, because they were made before
  // the error.
  if (hasFailed && state === unstarted) waitingCalls.length = 0;
  if (state === buffering) judgeQuality(target);
  tellReady(target, state === playing);
  if (target.getPlaybackQuality() === unknownQuality) firstQuality.reset();
  // A video that is paused before its first picture is "unstarted" again. The player may still replace its quality.
  if (state !== buffering && state !== unstarted) firstQuality.settle();
  const tell = (app: NativeBridge) => {
    const quality = target.getPlaybackQuality();
    // Doesn't report an event that arrives after the video was stopped, when its quality is no longer known.
    const isOver = isStopped && state !== unstarted && state !== stopped && quality === unknownQuality;
    if (!isOver) app.onPlayerStateChange(state, firstQuality.isOpen ? unknownQuality : quality);
  };
  // A video that was just loaded has no quality yet. The call to the app waits until the next event, so that it can
  // report a quality.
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
  judgeQuality(target);
  tellReady(target, playing !== unknownQuality);
  firstQuality.tell((app) => app.onPlaybackQualityChange(playing, target.getCurrentTime()));
  // The event "buffering" may have waited for this quality.
  if (isReady) callApp();
}

function onPlayerError({ data: code }: Pick<PlayerEvent<number>, 'data'>): void {
  stopWaitingForPlayer();
  hasFailed = true;
  firstQuality.drop();
  console.log(`onPlayerError ${code}`);
  // Whether the page has already reported this error, because the player was silent for too long.
  const isKnown = isEndTold || (isSilenceTold && code === otherError);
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
  if (isSilenceTold || patience < PLAYER_PATIENCE) return;
  stopWaitingForPlayer();
  stopWaitingForPlayer = startPatience(reportSilence, patience);
}

function reportSilence(): void {
  onPlayerError({ data: otherError });
  isSilenceTold = true;
  if (isStopped) tellEnd();
}

/** Called by the app to end a measurement. A player that isn't ready yet stops as soon as it is. */
function stopVideo(): void {
  isStopped = true;
  earlyPlayer.methods.stopVideo?.();
  if (isSilenceTold) tellEnd();
}

/**
 * Tells the app the end of the measurement for a player that has been silent for too long. Does nothing in a page
 * without an origin, whose player can't be stopped.
 */
function tellEnd(): void {
  if (isEndTold || !getPageOrigin()) return;
  isEndTold = true;
  for (const state of [unstarted, stopped]) callBridge((app) => app.onPlayerStateChange(state, unknownQuality));
}
