import { hasCore } from '../base/page/core-calls';
import { isWebKitBrowser, userAgentContains } from '../base/page/user-agent';
import { getPresetQuality } from '../base/storage/player-settings';
import { setEarlyPicture } from '../media/early-picture';
import type { QualityName } from '../media/quality-names';
import { type PlayerArgs, parseBoolArg } from './argument-parsers';
import { chooseFormatsEarly, type FormatRecord } from './early-format-choice';
import { EarlyMedia } from './early-media';

/** The player's start takes about so many times as long as asking for the video's information. */
const PLAYER_START_RATIO = 15;
/** Milliseconds, wherever that took unusually long. */
const MAX_WAIT = 1000;
/** Milliseconds in which a script of the player must follow the answer. Else the network is too thin to share it. */
const MAX_SCRIPT_DELAY = 100;
/** With one of these something else may come first, or the video is played in another way. */
const obstacles = [
  ...['ad_module', 'ad3_module', 'live_playback', 'start', 'vesko_preroll'],
  ...['zenicast_playback', 'zpc_module', 'zpc_clickwrap_module'],
];
/** In the player's response, which is part of the answer. */
const interstitials = '"interstitialPods"';

/**
 * Shows the first picture of a video that plays in the page's preset quality, while the player is still on its way. The
 * player asks for the same media, and so gets what is there.
 *
 * A player that starts keeps a slow phone too busy to show the picture. So it had better wait for the answer of this, which
 * comes when the picture shows or the wait has taken as long as that start. Answers nothing where no picture comes early.
 * @param info brings the answer about the video @param infoCost how long it took to ask for it, in milliseconds
 */
export function showPictureEarly(
  info: XMLHttpRequest,
  args: PlayerArgs,
  cpn: string,
  infoCost: number,
): Promise<unknown> | undefined {
  if (!getPresetQuality() || !isPossibleHere() || !startsByItself(args)) return undefined;
  const params = `alr=yes&cpn=${cpn}&c=${args.c ?? 'web'}&cver=${args.cver ?? 'html5'}`;
  const startPicture = async () => {
    const video = new URLSearchParams(info.responseText);
    const formats = chooseFormats(video);
    // A player that is there asks for the media itself.
    if (!formats || !(await isNetworkFree()) || hasCore()) return;
    const media = new EarlyMedia(formats, Number(video.get('length_seconds')), params);
    setEarlyPicture(media);
    await media.show();
  };
  const isAnswered = new Promise((resolve) => info.addEventListener('loadend', resolve));
  const isOver = isAnswered.then(startPicture).catch(() => {});
  return Promise.race([isOver, delay(Math.min(MAX_WAIT, PLAYER_START_RATIO * infoCost))]);
}

const delay = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** In WebKit what the player takes over doesn't play on. */
function isPossibleHere(): boolean {
  const isPureWebKit = !userAgentContains('chrome/') && isWebKitBrowser();
  return 'MediaSource' in window && 'requestVideoFrameCallback' in HTMLVideoElement.prototype && !isPureWebKit;
}

/** Phones start nothing unless they are told to. */
function startsByItself(args: PlayerArgs): boolean {
  const isSet = (name: string) => parseBoolArg(false, args[name]);
  return !(isSet('is_html5_mobile_device') && !isSet('autoplayoverride')) && !args.start;
}

function chooseFormats(video: URLSearchParams): [FormatRecord, FormatRecord] | undefined {
  const list = video.get('adaptive_fmts');
  const isRefused = video.get('status') === 'fail';
  const isObstructed =
    isRefused || obstacles.some((name) => video.has(name)) || video.get('player_response')?.includes(interstitials);
  if (!list || isObstructed) return undefined;
  const formats = list.split(',').map((text) => new URLSearchParams(text));
  return chooseFormatsEarly(formats, getPresetQuality() as QualityName);
}

/** On a thin network not even the first of the player's scripts is there, which the page has asked for. */
function isNetworkFree(): Promise<boolean> {
  const script = document.querySelector<HTMLLinkElement>('link[rel=preload][as=script]');
  if (!script || performance.getEntriesByName(script.href).length) return Promise.resolve(true);
  const isThere = new Promise<boolean>((resolve) => script.addEventListener('load', () => resolve(true)));
  return Promise.race([isThere, delay(MAX_SCRIPT_DELAY).then(() => false)]);
}
