import { parseQueryStringList } from '../../base/net/query-strings';
import { leadsTo } from '../../base/net/trusted-urls';
import { nowMs } from '../../base/page/page-clock';
import { trustedStreamPattern } from '../../base/page/service-settings';
import { getPresetQuality } from '../../base/storage/player-settings';
import { dropEarlyPicture, setEarlyPicture } from '../../media/early-picture';
import { type QualityName, qualityHeights } from '../../media/quality-names';
import { isOversized } from '../../streaming/quality/first-format';
import { type PlayerArgs, parseBoolArg } from '../../videodata/argument-parsers';
import { mayBeCut } from '../../videodata/early-video-info';
import { getPictureShare, getPictureSpeed, isCoreCached, notePictureSpeed } from '../network-speed';
import { EarlyMedia } from './early-media';
import { type DescribedFormat, describeFirstMedia, type FirstMedia } from './first-media';

/**
 * The player waits for the early picture this many times as long as the code below needs to request the first media.
 * That is about as long as the player's own start takes.
 */
const PLAYER_START_RATIO = 15;
/** The player waits for the early picture for this many milliseconds at most. */
const MAX_WAIT = 1000;
/** The speed of the network is judged this many milliseconds after the first media has begun to arrive. */
const LOOK_AFTER = 150;
/**
 * Connections begin slowly. If this many bytes have arrived after `LOOK_AFTER`, the network may be fast enough even for
 * a format that needs more.
 */
const TELLING_BYTES = 30_000;
/**
 * If the page sets one of these arguments, no early picture is shown: something else may come first, such as an ad, or
 * the video is played in another way.
 */
const obstacles = [
  ...['ad_module', 'ad3_module', 'live_playback', 'start', 'vesko_preroll'],
  ...['zenicast_playback', 'zpc_module', 'zpc_clickwrap_module'],
];
/** The answer about a video contains this text if something else, such as an ad, is shown before the video. */
const interstitials = '"interstitialPods"';

/** Whether the first picture may show before the player has loaded, as far as the page's arguments tell. */
export function mayShowPictureEarly(args: PlayerArgs): boolean {
  return (
    isPossibleHere() &&
    qualityHeights[getPresetQuality() as QualityName] > 0 &&
    startsByItself(args) &&
    !obstacles.some((name) => args[name])
  );
}

/**
 * Shows the first picture of a video while the player is still loading. The player later uses the same element and
 * media.
 *
 * The player's start keeps slow phones too busy to show a picture. So the player should wait until the returned promise
 * resolves: when the picture shows, or after about the time that the player's start takes. If media is arriving by
 * then, it waits as long again, but never longer than `MAX_WAIT`. Returns undefined if no picture can show early.
 */
export function showPictureEarly(first: FirstMedia, args: PlayerArgs, cpn: string): Promise<unknown> | undefined {
  const start = performance.now();
  const formats = [first.pictures, first.sounds].map((list) =>
    list.find(({ type, itag }) => MediaSource.isTypeSupported(type) && !isOversized(itag)),
  );
  // Uses only files that the player can take over. The player refuses files on other hosts. If a file's size is
  // unknown, the player first requests only its headers.
  if (!formats.every((format) => format?.clen && leadsTo(trustedStreamPattern, format.url))) return undefined;
  const params = `cpn=${cpn}&c=${args.c ?? 'web'}&cver=${args.cver ?? 'html5'}`;
  const media = new EarlyMedia(formats as DescribedFormat[], first.seconds, params);
  setEarlyPicture(media);
  notePictureSpeed(0);
  const patience = Math.min(MAX_WAIT, PLAYER_START_RATIO * (performance.now() - start));
  const { bitrate } = formats[0] as DescribedFormat;
  stopIfSlow(media, bitrate / 8).catch(dropEarlyPicture);
  let isComing = false;
  media.whenBegun.then(
    (bringsMedia) => {
      isComing = bringsMedia;
      if (!bringsMedia) media.leaveToPlayer();
    },
    () => {},
  );
  const end = performance.now() + MAX_WAIT;
  // A hidden page shows no picture, and its timers run late, so the player doesn't wait there.
  const wait = async () =>
    document.hidden || Promise.race([media.whenOver, delay(Math.min(patience, end - performance.now()))]);
  return wait().then(() => isComing && wait());
}

/**
 * Drops the early picture if something else comes before the video. Only the answer about the video shows that.
 * @param info brings that answer. If it is undefined, the picture is dropped, because the player will request other
 * media.
 */
export async function reviewEarlyPicture(info: XMLHttpRequest | undefined): Promise<void> {
  if (info) await whenAnswered(info);
  if (info && !isObstructed(new URLSearchParams(info.responseText))) return;
  dropEarlyPicture();
  notePictureSpeed(undefined);
}

/**
 * Finds the first media in the answer about the video. Returns undefined if something else comes before the video, or
 * if formats may be missing.
 */
export async function readFirstMedia(info: XMLHttpRequest): Promise<FirstMedia | undefined> {
  await whenAnswered(info);
  const video = new URLSearchParams(info.responseText);
  const isCut = !video.has('player_response') && mayBeCut(info.responseText);
  if (isCut || isObstructed(video)) return undefined;
  const formats = parseQueryStringList(video.get('adaptive_fmts') ?? '').map(
    (format) => ({ ...format, isDefault: Number(format.isDefault) }) as unknown as DescribedFormat,
  );
  return describeFirstMedia(formats, getPresetQuality() as QualityName, Number(video.get('length_seconds')));
}

const whenAnswered = (info: XMLHttpRequest) => new Promise((resolve) => info.addEventListener('loadend', resolve));

function isObstructed(video: URLSearchParams): boolean | undefined {
  const isRefused = video.get('status') === 'fail';
  const hasInterstitials = video.get('player_response')?.includes(interstitials);
  return isRefused || hasInterstitials || obstacles.some((name) => video.has(name));
}

const delay = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/**
 * Whether this browser can show an early picture. WebKit can't: there, the video stops once the player takes it over.
 */
function isPossibleHere(): boolean {
  const isPureWebKit = /applewebkit\/(?!.*chrome\/)/i.test(navigator.userAgent);
  return 'MediaSource' in window && 'requestVideoFrameCallback' in HTMLVideoElement.prototype && !isPureWebKit;
}

/** Whether the video starts by itself. Phones need the argument `autoplayoverride` for that. */
function startsByItself(args: PlayerArgs): boolean {
  const isSet = (name: string) => parseBoolArg(false, args[name]);
  return isSet('autoplay') && (!isSet('is_html5_mobile_device') || isSet('autoplayoverride'));
}

/**
 * Drops the early picture on a slow network, where the player needs its scripts first and chooses another format. If in
 * doubt, leaves the rest of the media to the player, which measures the network before it appends more.
 */
async function stopIfSlow(media: EarlyMedia, byteRate: number): Promise<void> {
  if (!(await media.whenBegun)) return;
  const start = nowMs();
  // Waits in several steps: if the page has been busy, data that arrived meanwhile is counted between them.
  for (let i = 0; i < 3; i++) await delay(LOOK_AFTER / 3);
  // Returns if something else comes before the video.
  if (getPictureSpeed() === undefined) return;
  // On a busy page, `delay` takes longer, and the picture isn't read all the time.
  const ms = Math.max(LOOK_AFTER, media.pictureTime - start);
  const speed = (1000 * Math.max(1, media.pictureBytes)) / (byteRate * ms);
  notePictureSpeed(speed);
  if (speed >= getPictureShare()) return;
  if (isCoreCached() || media.pictureBytes > TELLING_BYTES) media.leaveToPlayer();
  else if (media.element.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) dropEarlyPicture();
}
