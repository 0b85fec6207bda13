/** The page that the phone app opens for one measurement: it plays one video and tells the app what happens. */
import { insertScriptElement } from '../base/net/page-files';
import { FRAME_ANSWER_PATIENCE, PLAYER_PATIENCE, SMALL_FILE_PATIENCE } from '../base/net/patience';
import { pageWindow } from '../base/page/page-globals';
import { mainWebHost, serviceProtocol, staticContentHost, widgetApiPath } from '../base/page/service-settings';
import { unknownQuality } from './widget-messages';

/** The player core takes about four times as long as all that comes before the frame's first word. */
const coreTimeRatio = 6;
const otherError = 5;
const unstarted = -1;
const playing = 1;
const stopped = 5;

/** The phone app's end of the bridge. */
interface NativeBridge {
  onPlayerReady(duration: number): void;
  onPlayerStateChange(state: number, quality: string): void;
  onPlaybackQualityChange(quality: string, currentTime: number): void;
  onPlayerError(code: number): void;
}

interface HostPlayer {
  getDuration(): number | undefined;
  getCurrentTime(): number;
  getPlaybackQuality(): string;
  getVideoData?(): { isLive?: boolean } | undefined;
  getVideoLoadedFraction(): number;
  setPlaybackQuality(quality: string): void;
  playVideo(): void;
  stopVideo(): void;
  setSize(width: number, height: number): void;
}

interface PlayerEvent<Data> {
  target: HostPlayer;
  data: Data;
}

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
/** What the app hears only after "ready", or after the end of a measurement that never got there. */
const waitingCalls: ((app: NativeBridge) => void)[] = [];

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
if (!frame.width) window.addEventListener('resize', fitFrame);
console.log(`Zuvio Video vid - ${page.videoID} quality - ${page.quality} client width:${document.body.clientWidth}`);
const interfaceLoader = `${serviceProtocol}://${mainWebHost}/player_api`;
const interfaceScript = `${serviceProtocol}://${staticContentHost}${widgetApiPath}`;
for (const href of [interfaceLoader, interfaceScript]) preloadScript(href);
// On a slow phone the first picture comes sooner when the scripting interface lets the frame begin.
let interfaceTimer = window.setTimeout(loadInterface, FRAME_ANSWER_PATIENCE);
let silenceTimer = setTimeout(reportSilence, PLAYER_PATIENCE);
// Only the player's frame talks to this page: first when it has begun, then when its script is there.
window.addEventListener('message', onFirstWord, { once: true });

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
    events: {
      onReady: onPlayerReady,
      onStateChange: onPlayerStateChange,
      onError: onPlayerError,
      onPlaybackQualityChange,
    },
  });
  // The page's width may have changed since.
  if (width) player.setSize(width, height);
  page.player = player;
}

function onPlayerReady({ target }: PlayerEvent<null>): void {
  console.log(`onPlayerReady called, duration: ${target.getDuration()} set quality:${page.quality}`);
  if (isStopped) target.stopVideo();
  else {
    target.setPlaybackQuality(page.quality);
    target.playVideo();
  }
  tellReady(target);
}

/**
 * The duration comes some time after the player, with the first quality. That of a live video is only its age so far.
 * Refused videos can have a duration, too, but never a quality.
 */
function tellReady(player: HostPlayer, isPlayable = false): void {
  const duration = player.getVideoData?.()?.isLive ? 0 : player.getDuration();
  const isKnown = duration && player.getPlaybackQuality() !== unknownQuality;
  // A page that has just asked for another video knows nothing of it.
  if (isReady || duration === undefined || !(isKnown || isPlayable)) return;
  isReady = true;
  waitingCalls.unshift((app) => app.onPlayerReady(duration));
  callApp();
}

function tellApp(call: (app: NativeBridge) => void, isUrgent = false): void {
  waitingCalls.push(call);
  if (isReady || isUrgent) callApp();
}

function callApp(): void {
  clearTimeout(silenceTimer);
  isSilenceTold = false;
  for (const call of waitingCalls.splice(0)) if (page.isDravon) call(page.injectedObject!);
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
  tellApp((app) => app.onPlayerStateChange(state, target.getPlaybackQuality()), isStopped && state === stopped);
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
  tellApp((app) => app.onPlaybackQualityChange(playing, target.getCurrentTime()));
}

function onPlayerError({ data: code }: Pick<PlayerEvent<number>, 'data'>): void {
  clearTimeout(silenceTimer);
  hasFailed = true;
  console.log(`onPlayerError ${code}`);
  // The player gives up some time after the page did.
  const isKnown = isSilenceTold && code === otherError;
  isSilenceTold = false;
  if (page.isDravon && !isKnown) page.injectedObject!.onPlayerError(code);
}

function preloadScript(href: string): void {
  const link = document.createElement('link');
  Object.assign(link, { rel: 'preload', href, as: 'script' });
  document.head.appendChild(link);
}

function loadInterface(): void {
  if (!interfaceTimer) return;
  clearTimeout(interfaceTimer);
  interfaceTimer = 0;
  insertScriptElement(interfaceLoader, undefined, SMALL_FILE_PATIENCE, () => 'ZV' in window);
}

function onFirstWord(): void {
  frame.dataset.hasSpoken = 'true';
  loadInterface();
  window.addEventListener('message', waitForCore, { once: true });
}

/** On a thin network a player can be on its way for longer than others may be silent. */
function waitForCore(): void {
  const patience = Math.min(performance.now() * coreTimeRatio, 2 * PLAYER_PATIENCE);
  if (isSilenceTold || patience < PLAYER_PATIENCE) return;
  clearTimeout(silenceTimer);
  silenceTimer = setTimeout(reportSilence, patience);
}

function reportSilence(): void {
  onPlayerError({ data: otherError });
  isSilenceTold = true;
}

/** The app ends a measurement with this. A player that isn't ready yet stops as soon as it is. */
function stopVideo(): void {
  isStopped = true;
  page.player?.stopVideo?.();
}
