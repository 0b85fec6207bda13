/*
 * Answers the player's question about a video with a form-encoded record, and builds the addresses
 * of its media and posters. An id leads either to a full description or to a failure record, and
 * textAnswer sends both with status 200, so the outcome is found in the body. Lists of formats are
 * encoded twice: toQuery encodes each format, and the joined list becomes one value of the outer
 * record. Pages that show a first picture early use the same helpers, so their media addresses
 * agree with those in the full answer.
 */
import { describeFirstMedia } from '../src/embed/early/first-media';
import { isQualityName } from '../src/media/quality-names';
import { getAddresses } from './addresses';
import { describeAds } from './ads/ad-samples';
import type { Answer } from './answers';
import { describeCaptions } from './captions';
import type { AdaptiveFormat, Catalogue, Video } from './catalogue';
import { videoSuggestions } from './overlay-samples';
import type { ReceivedRequest } from './received-request';

const posters = [
  { key: 'iurl', name: 'default', width: 120, height: 68 },
  { key: 'iurlmq', name: 'mqdefault', width: 320, height: 180 },
  { key: 'iurlhq', name: 'hqdefault', width: 480, height: 270 },
  { key: 'iurlsd', name: 'sddefault', width: 640, height: 360 },
  { key: 'iurlhq720', name: 'hq720', width: 1280, height: 720 },
];

/**
 * Reasons by video id. The catalogue is asked first, so an entry takes effect only while the
 * catalogue has no video with that id.
 */
const refusedVideos = new Map([['zvForbidden', 'The owner of this video does not allow it to be embedded.']]);

export function answerVideoInfo(catalogue: Catalogue, { url }: ReceivedRequest): Answer {
  const id = url.searchParams.get('video_id');
  // An empty id is treated like a missing one. This record has no `video_id`, as there is none to
  // repeat.
  if (!id) return textAnswer({ status: 'fail', errorcode: '2', reason: 'Invalid parameters.' });
  const video = catalogue.getVideo(id);
  if (video) return textAnswer(describeVideo(catalogue, id, video, url));
  const refusal = refusedVideos.get(id);
  return textAnswer({
    status: 'fail',
    errorcode: refusal ? '150' : '100',
    reason: refusal ?? 'This video is unavailable.',
    video_id: id,
  });
}

/**
 * The part of a format that its address needs. Progressive and adaptive formats both fit, so
 * getMediaUrl serves both.
 */
interface MediaFile {
  itag: number;
  type: string;
  xtags?: string;
}

/** Returns the address of a format's media. `url` is the current request: its host decides where media comes from. */
export function getMediaUrl(
  { lastModified, seconds }: Catalogue['clip'],
  id: string,
  format: MediaFile,
  url: URL,
): string {
  // Only the type before the semicolon goes into `mime`, so the codecs are dropped. The duration
  // has three decimals: 20 seconds become "20.000". Without `xtags` the spread adds nothing, and
  // the key is missing instead of empty.
  return `${getAddresses(url).media}/videoplayback?${toQuery({
    id,
    itag: format.itag,
    source: 'sample',
    mime: format.type.split(';')[0],
    lmt: lastModified,
    dur: seconds.toFixed(3),
    ...(format.xtags && { xtags: format.xtags }),
  })}`;
}

/**
 * Describes the first media for pages that show the first video frame early. Returns undefined if something may come
 * before it, such as an ad.
 */
export function describeFirstPicture({ clip }: Catalogue, id: string, video: Video, url: URL, quality: string | null) {
  // A quality that isQualityName rejects ends here too, as do videos whose `info` or manifest can
  // replace fields of the usual answer.
  if (!isQualityName(quality) || video.ads || video.info || video.hasManifest) return undefined;
  const formats = video.adaptive.map((format) => ({
    ...describeAdaptive(format),
    url: getMediaUrl(clip, id, format, url),
  }));
  return describeFirstMedia(formats, quality, clip.seconds);
}

function describeVideo({ clip, liveSource }: Catalogue, id: string, video: Video, url: URL) {
  const { pages, images, ads } = getAddresses(url);
  const mediaUrl = (format: MediaFile) => getMediaUrl(clip, id, format, url);
  const thumbnails = posters.map(({ name, width, height }) => ({ url: getPosterUrl(images, id, name), width, height }));
  // `$L` and `$N` stay in the text as they are: without a brace, a template string doesn't fill
  // them in. The parts of the clip's storyboard follow, separated by bars.
  const storyboard = [`${images}/sb/${id}/$L/$N.jpg`, ...clip.storyboard].join('|');
  const author = 'Zuvio samples';
  // The order of the spreads matters, since later keys win. A manifest empties the `adaptive_fmts`
  // set above it, `video.info` can replace anything before it, and `live_playback: 0` must come
  // last to override the value from `video.info` once the live source is over. In
  // `player_response`, undefined captions vanish, because JSON.stringify leaves out such keys.
  return {
    status: 'ok',
    video_id: id,
    eventid: 'localVideoEventId00000',
    plid: 'localPlaybackId0',
    title: video.title,
    author,
    length_seconds: clip.seconds,
    view_count: 1234,
    keywords: 'clock,sample',
    allow_embed: 1,
    ...describePosters(images, id),
    storyboard_spec: storyboard,
    adaptive_fmts: video.adaptive
      .map((format) => toQuery({ ...describeAdaptive(format), lmt: clip.lastModified, url: mediaUrl(format) }))
      .join(','),
    fmt_list: video.progressive.map(({ itag, size }) => `${itag}/${size}/9/0/115`).join(','),
    url_encoded_fmt_stream_map: video.progressive
      .map((format) =>
        toQuery({ itag: format.itag, type: format.type, quality: format.quality, url: mediaUrl(format) }),
      )
      .join(','),
    player_response: JSON.stringify({
      playabilityStatus: { status: 'OK' },
      videoDetails: {
        videoId: id,
        title: video.title,
        author,
        lengthSeconds: String(clip.seconds),
        thumbnail: { thumbnails },
      },
      storyboards: { playerStoryboardSpecRenderer: { spec: storyboard } },
      captions: video.captions && describeCaptions(pages, id, video.captions),
      ...video.response,
    }),
    rvs: videoSuggestions,
    ...(video.hasManifest && { adaptive_fmts: '', dashmpd: `${pages}/api/manifest/dash/id/${id}` }),
    ...(video.ads && describeAds(ads, video.ads)),
    ...video.info,
    ...(video.info?.live_playback && liveSource.isKnownToBeOver() && { live_playback: 0 }),
  };
}

export function getPosterUrl(origin: string, id: string, name: string): string {
  return `${origin}/vi/${id}/${name}.jpg`;
}

/** Arguments with the addresses of the video's posters. The embed page and the answer about the video have them. */
export function describePosters(origin: string, id: string): Record<string, string> {
  return Object.fromEntries(posters.map(({ key, name }) => [key, getPosterUrl(origin, id, name)]));
}

/**
 * Takes `file` out, so that it doesn't appear in answers. A format with neither a size nor a text
 * type gets the fields of an audio track. They stand before the format's own fields, so a format
 * that names its own track keeps it.
 */
function describeAdaptive({ file: _, ...format }: AdaptiveFormat) {
  if (format.size || format.type.startsWith('text/')) return format;
  return { name: 'English', audio_track_id: 'en.0', isDefault: 1, ...format };
}

function textAnswer(record: Record<string, string | number | undefined>): Answer {
  return { status: 200, type: 'application/x-www-form-urlencoded', body: toQuery(record) };
}

/**
 * Encodes values but not keys, so keys must be plain names. A comma in a value becomes `%2C`,
 * which lets callers join several results with commas. An undefined value would be written as the
 * word "undefined", which is why optional keys are added by conditional spreads.
 */
function toQuery(record: object): string {
  return Object.entries(record)
    .map(([key, value]) => `${key}=${encodeURIComponent(value)}`)
    .join('&');
}
