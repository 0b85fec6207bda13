import { getPageGlobal, setPageGlobal } from '../base/page/page-globals';
import { isWebKitBrowser, userAgentContains } from '../base/page/user-agent';
import { getPresetQuality } from '../base/storage/player-settings';
import { setEarlyPicture } from '../media/early-picture';
import type { QualityName } from '../media/quality-names';
import { type PlayerArgs, parseBoolArg } from './argument-parsers';
import { chooseFormatsEarly, type FormatRecord } from './early-format-choice';
import { EarlyMedia } from './early-media';

/** The player's start takes about so many times as long as asking for the video's information. */
const PLAYER_START_RATIO = 10;
/** Milliseconds, wherever that took unusually long. */
const MAX_WAIT = 1000;
/** Milliseconds in which the player's scripts must follow the answer. Else the network is too thin to share it. */
const MAX_SCRIPT_DELAY = 100;
const waitName = 'zv.player.earlyPictureWait_';
/** With one of these something else may come first, or the video is played in another way. */
const obstacles = [
  ...['ad_module', 'ad3_module', 'live_playback', 'start', 'vesko_preroll'],
  ...['zenicast_playback', 'zpc_module', 'zpc_clickwrap_module'],
];
/** In the player's response, which is part of the answer. */
const interstitials = '"interstitialPods"';

interface EarlyPictureWait {
  /** The picture shows, or won't. */
  isOver?: Promise<unknown>;
  /** Milliseconds. */
  readonly limit: number;
  /** From then on it asks for the media itself. */
  hasPlayerStarted?: boolean;
}

/**
 * Shows the first picture of a video that plays in the page's preset quality, while the player is still on its way. The
 * player asks for the same media, and so gets what is there.
 * @param info brings the answer about the video @param infoCost how long it took to ask for it, in milliseconds
 */
export function showPictureEarly(info: XMLHttpRequest, args: PlayerArgs, cpn: string, infoCost: number): void {
  if (!isPossibleHere() || !startsByItself(args)) return;
  const params = `alr=yes&cpn=${cpn}&c=${args.c ?? 'web'}&cver=${args.cver ?? 'html5'}`;
  const wait: EarlyPictureWait = { limit: Math.min(MAX_WAIT, PLAYER_START_RATIO * infoCost) };
  const startPicture = async () => {
    const video = new URLSearchParams(info.responseText);
    const formats = chooseFormats(video);
    if (!formats || !(await isNetworkFree()) || wait.hasPlayerStarted) return;
    const media = new EarlyMedia(formats, Number(video.get('length_seconds')), params);
    setEarlyPicture(media);
    await media.show();
  };
  const isAnswered = new Promise((resolve) => info.addEventListener('loadend', resolve));
  wait.isOver = isAnswered.then(startPicture).catch(() => {});
  setPageGlobal(waitName, wait);
}

/**
 * A player that starts keeps a slow phone too busy to show the picture. Who waits for that no longer than the start takes
 * loses little. Answers whether the callback runs later.
 */
export function waitForEarlyPicture(callback: () => void): boolean {
  const wait = getPageGlobal<EarlyPictureWait>(waitName);
  if (!wait) return false;
  setPageGlobal(waitName, undefined);
  Promise.race([wait.isOver, delay(wait.limit)]).then(() => {
    wait.hasPlayerStarted = true;
    callback();
  });
  return true;
}

const delay = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** In WebKit what the player takes over doesn't play on. */
function isPossibleHere(): boolean {
  const isPureWebKit = isWebKitBrowser() && !userAgentContains('chrome/');
  return 'MediaSource' in window && 'requestVideoFrameCallback' in HTMLVideoElement.prototype && !isPureWebKit;
}

/** Phones start nothing unless they are told to. */
function startsByItself(args: PlayerArgs): boolean {
  const isSet = (name: string) => parseBoolArg(false, args[name]);
  return !(isSet('is_html5_mobile_device') && !isSet('autoplayoverride')) && !args.start;
}

function chooseFormats(video: URLSearchParams): [FormatRecord, FormatRecord] | undefined {
  const list = video.get('adaptive_fmts');
  const isObstructed =
    obstacles.some((name) => video.has(name)) || video.get('player_response')?.includes(interstitials);
  if (!list || isObstructed) return undefined;
  const formats = list.split(',').map((text) => new URLSearchParams(text));
  return chooseFormatsEarly(formats, getPresetQuality() as QualityName);
}

/** On a thin network the player's scripts, which the page has asked for, are still on their way for long. */
function isNetworkFree(): Promise<boolean> {
  const scripts = [...document.querySelectorAll<HTMLLinkElement>('link[rel=preload][as=script]')];
  const missing = scripts.filter(({ href }) => !performance.getEntriesByName(href).length);
  const loads = missing.map((link) => new Promise((resolve) => link.addEventListener('load', resolve)));
  return Promise.race([Promise.all(loads).then(() => true), delay(MAX_SCRIPT_DELAY).then(() => false)]);
}
