/** The page that the phone app opens for one measurement: it plays one video and tells the app what happens. */
import { insertScriptElement, SMALL_FILE_PATIENCE } from '../base/net/page-files';
import { pageWindow } from '../base/page/page-globals';
import { mainWebHost, serviceProtocol } from '../base/page/service-settings';
import { rescueFrame } from '../embed/frame-rescue';
import { buildMessagingParams, buildPlayerParams, createWidgetFrame } from '../embed/widget-frame';
import { WidgetHostConfig } from '../embed/widget-host-config';

const defaultVideoId = 'zvSampleAll';
/** Milliseconds after which a player that hasn't answered counts as failed. */
const answerTimeout = 20_000;
/** By which the scripting interface knows the page's first player. */
const firstWidgetId = 1;
const otherError = 5;
const playing = 1;

/** The phone app's end of the bridge. */
interface NativeBridge {
  onPlayerReady(duration: number): void;
  onPlayerStateChange(state: number, quality: string): void;
  onPlaybackQualityChange(quality: string, currentTime: number): void;
  onPlayerError(code: number): void;
}

interface HostPlayer {
  getDuration(): number;
  getCurrentTime(): number;
  getPlaybackQuality(): string;
  getVideoData?(): { isLive?: boolean } | undefined;
  getVideoLoadedFraction(): number;
  setPlaybackQuality(quality: string): void;
  playVideo(): void;
  stopVideo(): void;
  setSize(width: number, height: number): void;
  getIframe(): HTMLIFrameElement;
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
let isFrameLoaded = false;
let isStopped = false;
/** What the app hears only after "ready"; nothing waits once that is told. */
let waitingCalls: ((app: NativeBridge) => void)[] | undefined = [];

Object.assign(pageWindow, {
  isDravon: page.injectedObject !== undefined,
  videoID: getQueryString('videoID') ?? defaultVideoId,
  quality: getQueryString('quality') ?? 'hd1080',
  // The placeholder's id makes the browser offer the element under this name.
  player: undefined,
  getQueryString,
  onZuvioIframeAPIReady,
  onPlayerReady,
  onPlayerStateChange,
  onPlaybackQualityChange,
  onPlayerError,
  stopVideo,
});
insertPlayerFrame();
console.log(`Zuvio Video vid - ${page.videoID} quality - ${page.quality} client width:${document.body.clientWidth}`);
insertScriptElement(`${serviceProtocol}://${mainWebHost}/player_api`, undefined, SMALL_FILE_PATIENCE);
const silenceTimer = setTimeout(() => onPlayerError({ data: otherError }), answerTimeout);

/** Names match in any case. */
function getQueryString(name: string): string | null {
  for (const piece of location.search.slice(1).split('&')) {
    const end = piece.indexOf('=');
    // Apps encode the values in the old way, with "%u" for whatever isn't Latin.
    if (end >= 0 && piece.slice(0, end).toLowerCase() === name.toLowerCase()) return unescape(piece.slice(end + 1));
  }
  return null;
}

function describePlayer() {
  const { videoID: videoId, quality: vq } = page;
  return { videoId, playerVars: { autoplay: 1, vq } };
}

function measurePlayer() {
  const width = document.body.clientWidth;
  return { width, height: (width * 9) / 16 };
}

/** The player loads while the scripting interface comes, which takes over the frame as if it had made it. */
function insertPlayerFrame(): void {
  const placeholder = document.getElementById('player')!;
  const host = `${serviceProtocol}://${mainWebHost}`;
  const config = new WidgetHostConfig({ title: 'video player', host, ...describePlayer() });
  const params = { ...buildPlayerParams(config), ...buildMessagingParams(firstWidgetId) };
  const frame = createWidgetFrame(placeholder, config, params);
  frame.addEventListener('load', () => {
    isFrameLoaded = true;
  });
  // As part of a line of text it would stand above a gap, which calls scrollbars.
  frame.style.display = 'block';
  placeholder.replaceWith(frame);
  // The browser lays out the page for this, while the frame's page is on its way.
  const { width, height } = measurePlayer();
  frame.width = String(width);
  frame.height = String(height);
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
  // The page may have got its width only now.
  player.setSize(width, height);
  page.player = player;
  rescueFrame(player.getIframe(), isFrameLoaded);
}

function onPlayerReady({ target }: PlayerEvent<null>): void {
  clearTimeout(silenceTimer);
  console.log(`onPlayerReady called, duration: ${target.getDuration()} set quality:${page.quality}`);
  if (isStopped) target.stopVideo();
  else {
    target.setPlaybackQuality(page.quality);
    target.playVideo();
  }
  tellReady(target);
}

/** The duration comes some time after the player, with the first quality. That of a live video is only its age so far. */
function tellReady(player: HostPlayer, isKnown = false): void {
  const duration = player.getVideoData?.()?.isLive ? 0 : player.getDuration();
  const calls = waitingCalls;
  if (!page.isDravon || !calls || !(duration || isKnown)) return;
  waitingCalls = undefined;
  page.injectedObject!.onPlayerReady(duration);
  for (const call of calls) call(page.injectedObject!);
}

function tellApp(call: (app: NativeBridge) => void): void {
  if (!page.isDravon) return;
  if (waitingCalls) waitingCalls.push(call);
  else call(page.injectedObject!);
}

function onPlayerStateChange({ target, data: state }: PlayerEvent<number>): void {
  console.log(
    `onPlayerStateChange ${state} duration:${target.getDuration()} quality:${target.getPlaybackQuality()} ` +
      `Fraction:${target.getVideoLoadedFraction()} currentTime:${target.getCurrentTime()}`,
  );
  tellReady(target, state === playing);
  tellApp((app) => app.onPlayerStateChange(state, target.getPlaybackQuality()));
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
  tellReady(target, true);
  tellApp((app) => app.onPlaybackQualityChange(playing, target.getCurrentTime()));
}

function onPlayerError({ data: code }: Pick<PlayerEvent<number>, 'data'>): void {
  console.log(`onPlayerError ${code}`);
  if (page.isDravon) page.injectedObject!.onPlayerError(code);
}

/** The app ends a measurement with this. A player that isn't ready yet stops as soon as it is. */
function stopVideo(): void {
  isStopped = true;
  page.player?.stopVideo?.();
}
