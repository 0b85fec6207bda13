import { getConfigValueOrUndefined } from '../base/page/config-registry';
import { dropEarlyPicture, setEarlyPicture } from '../media/early-picture';
import { type PlayerArgs, parseBoolArg } from './argument-parsers';
import { EarlyMedia } from './early-media';
import type { DescribedFormat, FirstMedia } from './first-media';

/** The player's start takes about so many times as long as asking for the first media. */
const PLAYER_START_RATIO = 15;
/** Milliseconds, wherever that took unusually long. */
const MAX_WAIT = 1000;
/** After so many milliseconds of media the page knows whether the network carries it. */
const LOOK_AFTER = 150;
/** At first the picture shares the network with its sound and the player's scripts. */
const SHARE = 1 / 3;
/** With one of these something else may come first, or the video is played in another way. */
const obstacles = [
  ...['ad_module', 'ad3_module', 'live_playback', 'start', 'vesko_preroll'],
  ...['zenicast_playback', 'zpc_module', 'zpc_clickwrap_module'],
];
/** In the player's response, which is part of the answer. */
const interstitials = '"interstitialPods"';

/**
 * Shows the first picture of a video that plays in the page's preset quality, while the player is still on its way. The
 * player asks for the same media, and so gets what is there. The page tells where that lies, unless something else is to
 * come first.
 *
 * A player that starts keeps a slow phone too busy to show the picture. So it had better wait for the answer of this, which
 * comes when the picture shows or the wait has taken as long as that start. Answers nothing where no picture comes early.
 */
export function showPictureEarly(args: PlayerArgs, cpn: string): Promise<unknown> | undefined {
  const start = performance.now();
  const first = getConfigValueOrUndefined<FirstMedia>('FIRST_MEDIA');
  if (!first || !isPossibleHere() || !startsByItself(args)) return undefined;
  const formats = [first.pictures, first.sounds].map((list) =>
    list.find(({ type }) => MediaSource.isTypeSupported(type)),
  );
  if (formats.includes(undefined)) return undefined;
  const params = `alr=yes&cpn=${cpn}&c=${args.c ?? 'web'}&cver=${args.cver ?? 'html5'}`;
  const media = new EarlyMedia(formats as DescribedFormat[], first.seconds, params);
  setEarlyPicture(media);
  const patience = Math.min(MAX_WAIT, PLAYER_START_RATIO * (performance.now() - start));
  const { bitrate } = formats[0] as DescribedFormat;
  leaveThinNetwork(media, bitrate / 8).catch(dropEarlyPicture);
  return Promise.race([media.whenOver, delay(patience)]);
}

/**
 * The page can't know all that may come before the video.
 * @param info brings the answer about the video; without it the player will ask for other media
 */
export async function reviewEarlyPicture(info: XMLHttpRequest | undefined): Promise<void> {
  if (info) await new Promise((resolve) => info.addEventListener('loadend', resolve));
  if (!info || isObstructed(info.responseText)) dropEarlyPicture();
}

function isObstructed(answer: string): boolean | undefined {
  const video = new URLSearchParams(answer);
  const isRefused = video.get('status') === 'fail';
  const hasInterstitials = video.get('player_response')?.includes(interstitials);
  return isRefused || hasInterstitials || obstacles.some((name) => video.has(name));
}

const delay = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** In WebKit what the player takes over doesn't play on. */
function isPossibleHere(): boolean {
  const isPureWebKit = /applewebkit\/(?!.*chrome\/)/i.test(navigator.userAgent);
  return 'MediaSource' in window && 'requestVideoFrameCallback' in HTMLVideoElement.prototype && !isPureWebKit;
}

/** Phones start nothing unless they are told to. */
function startsByItself(args: PlayerArgs): boolean {
  const isSet = (name: string) => parseBoolArg(false, args[name]);
  return !isSet('is_html5_mobile_device') || isSet('autoplayoverride');
}

/** There the player will choose other media, and its scripts go first. */
async function leaveThinNetwork(media: EarlyMedia, byteRate: number): Promise<void> {
  if (!(await media.whenBegun)) return;
  // In steps: what has come while the page was busy counts, too.
  for (let i = 0; i < 3; i++) await delay(LOOK_AFTER / 3);
  const isCarried = media.pictureBytes > SHARE * byteRate * (LOOK_AFTER / 1000);
  if (!isCarried && media.element.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) dropEarlyPicture();
}
