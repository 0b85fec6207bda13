import { parseQueryStringList } from '../../base/net/query-strings';
import { leadsTo } from '../../base/net/trusted-urls';
import { trustedStreamPattern } from '../../base/page/service-settings';
import { getPresetQuality } from '../../base/storage/player-settings';
import { dropEarlyPicture, setEarlyPicture } from '../../media/early-picture';
import { isQualityName, type QualityName } from '../../media/quality-names';
import { isOversized } from '../../streaming/quality/first-format';
import { type PlayerArgs, parseBoolArg } from '../../videodata/argument-parsers';
import { EarlyMedia } from './early-media';
import { type DescribedFormat, describeFirstMedia, type FirstMedia } from './first-media';

/** The player's start takes about so many times as long as asking for the first media. */
const PLAYER_START_RATIO = 15;
/** Milliseconds for all, wherever that took unusually long. */
const MAX_WAIT = 1000;
/** After so many milliseconds of media the page knows whether the network carries it. */
const LOOK_AFTER = 150;
/** At first the picture shares the network with its sound and the player's scripts. */
const SHARE = 1 / 3;
/** Connections begin slowly: one that has brought so many bytes by then may carry any format. */
const TELLING_BYTES = 30_000;
/** With one of these something else may come first, or the video is played in another way. */
const obstacles = [
  ...['ad_module', 'ad3_module', 'live_playback', 'start', 'vesko_preroll'],
  ...['zenicast_playback', 'zpc_module', 'zpc_clickwrap_module'],
];
/** In the player's response, which is part of the answer. */
const interstitials = '"interstitialPods"';

/** Whether a picture can come early, for all that is known before the answer about the video. */
export function mayShowPictureEarly(args: PlayerArgs): boolean {
  return (
    isPossibleHere() &&
    isQualityName(getPresetQuality()) &&
    startsByItself(args) &&
    !obstacles.some((name) => args[name])
  );
}

/**
 * Shows the first picture of a video that plays in the page's preset quality, while the player is still on its way. The
 * player asks for the same media, and so gets what is there.
 *
 * A player that starts keeps a slow phone too busy to show the picture. So it had better wait for the answer of this, which
 * comes when the picture shows or the wait has taken as long as that start. A picture whose media comes in by then is worth
 * as long a wait again, within the same limit. Answers nothing where no picture comes early.
 */
export function showPictureEarly(first: FirstMedia, args: PlayerArgs, cpn: string): Promise<unknown> | undefined {
  const start = performance.now();
  const formats = [first.pictures, first.sounds].map((list) =>
    list.find(({ type, itag }) => MediaSource.isTypeSupported(type) && !isOversized(itag)),
  );
  // Without a length the player asks for the headers alone first, and would throw the picture away.
  if (!formats.every((format) => format?.clen)) return undefined;
  const params = `cpn=${cpn}&c=${args.c ?? 'web'}&cver=${args.cver ?? 'html5'}`;
  const media = new EarlyMedia(formats as DescribedFormat[], first.seconds, params);
  setEarlyPicture(media);
  const patience = Math.min(MAX_WAIT, PLAYER_START_RATIO * (performance.now() - start));
  const { bitrate } = formats[0] as DescribedFormat;
  leaveThinNetwork(media, bitrate / 8).catch(dropEarlyPicture);
  let isComing = false;
  media.whenBegun.then(
    (bringsMedia) => {
      isComing = bringsMedia;
    },
    () => {},
  );
  const end = performance.now() + MAX_WAIT;
  const wait = () => Promise.race([media.whenOver, delay(Math.min(patience, end - performance.now()))]);
  return wait().then(() => isComing && wait());
}

/**
 * A page that names the first media can't know all that may come before the video.
 * @param info brings the answer about the video; without it the player will ask for other media
 */
export async function reviewEarlyPicture(info: XMLHttpRequest | undefined): Promise<void> {
  if (info) await whenAnswered(info);
  if (!info || isObstructed(new URLSearchParams(info.responseText))) dropEarlyPicture();
}

/** The answer about the video tells as well where its first media lies, unless something else is to come first. */
export async function readFirstMedia(info: XMLHttpRequest): Promise<FirstMedia | undefined> {
  await whenAnswered(info);
  const video = new URLSearchParams(info.responseText);
  if (isObstructed(video)) return undefined;
  const formats = parseQueryStringList(video.get('adaptive_fmts') ?? '')
    .map((format) => ({ ...format, isDefault: Number(format.isDefault) }) as unknown as DescribedFormat)
    .filter(({ url }) => leadsTo(trustedStreamPattern, url));
  return describeFirstMedia(formats, getPresetQuality() as QualityName, Number(video.get('length_seconds')));
}

const whenAnswered = (info: XMLHttpRequest) => new Promise((resolve) => info.addEventListener('loadend', resolve));

function isObstructed(video: URLSearchParams): boolean | undefined {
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
  return isSet('autoplay') && (!isSet('is_html5_mobile_device') || isSet('autoplayoverride'));
}

/** There the player will choose other media, and its scripts go first. */
async function leaveThinNetwork(media: EarlyMedia, byteRate: number): Promise<void> {
  if (!(await media.whenBegun)) return;
  // In steps: what has come while the page was busy counts, too.
  for (let i = 0; i < 3; i++) await delay(LOOK_AFTER / 3);
  const isCarried = media.pictureBytes > Math.min(TELLING_BYTES, SHARE * byteRate * (LOOK_AFTER / 1000));
  if (!isCarried && media.element.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) dropEarlyPicture();
}
