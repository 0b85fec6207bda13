/*
 * Builds the XML manifests from which the player learns a video's formats and where their bytes
 * are. A recording points to byte ranges within one file per format, while a live stream lists
 * numbered segments up to the newest one. Both variants describe their formats through
 * `describeStream` and differ in the segment source that they pass to it.
 */
import { type Answer, notFound } from './answers';
import type { AdaptiveFormat, Catalogue, Video } from './catalogue';
import { type LiveSource, SEGMENT_SECONDS } from './live-source';
import { escapeText } from './pages';
import type { ReceivedRequest } from './received-request';
import { getMediaUrl } from './video-info';

const NAMESPACE = 'xmlns:zv="http://zuvio.com/zv/2012/10/10"';

/** Returns a DASH manifest with the video's formats, for /api/manifest/dash/id/{id}. */
export function answerManifest(catalogue: Catalogue, { url }: ReceivedRequest): Answer {
  // The last path segment is the id: "/api/manifest/dash/id/zvNotes" gives "zvNotes". `split`
  // returns at least one item, so `pop` has a result.
  const id = url.pathname.split('/').pop()!;
  const video = catalogue.getVideo(id);
  if (!video) return notFound;
  const body = video.live ? describeLive(catalogue, id, video, url) : describeRecording(catalogue, id, video, url);
  return { status: 200, type: 'application/dash+xml', body };
}

function describeRecording({ clip }: Catalogue, id: string, video: Video, url: URL): string {
  const sets = video.adaptive.map((format) => {
    const source = `<SegmentBase indexRange="${format.index}"><Initialization range="${format.init}"/></SegmentBase>`;
    return describeStream(format, getMediaUrl(clip, id, format, url), source);
  });
  return `<MPD ${NAMESPACE} mediaPresentationDuration="PT${clip.seconds}S"><Period>${sets.join('')}</Period></MPD>`;
}

/** Returns the manifest of a live stream. It lists the segments from the number `start_seq` on. */
function describeLive({ clip, liveSource }: Catalogue, id: string, video: Video, url: URL): string {
  // Each format's template holds only the address of its headers. The numbering and the timeline
  // stand once in the period's template, from which DASH lets the formats inherit.
  const sets = video.adaptive.map((format) =>
    describeStream(
      format,
      getMediaUrl(clip, id, format, url),
      `<SegmentTemplate initialization="range/${format.init}"/>`,
    ),
  );
  const head = liveSource.getHead();
  // A missing or unreadable number becomes 0, so the list then begins with the first segment.
  const start = Number(url.searchParams.get('start_seq')) || 0;
  // When the first listed segment began: the start of the broadcast plus the length of the
  // segments before it, in milliseconds.
  const time = new Date(liveSource.startTime + start * 1000 * SEGMENT_SECONDS).toISOString();
  // `r` counts the repeats after the first segment. With head 12 and start 10 it is 2, which
  // stands for segments 10, 11 and 12. A start beyond the head gives an empty timeline, as `r`
  // would be negative.
  const segments = head < start ? '' : `<S t="${start * SEGMENT_SECONDS}" d="${SEGMENT_SECONDS}" r="${head - start}"/>`;
  return `<MPD ${NAMESPACE} ${describeState(liveSource)} zv:mpdResponseTime="${new Date().toISOString()}"><Period>
    <SegmentTemplate startNumber="${start}" media="sq/$Number$"><SegmentTimeline zv:segmentIngestTime="${time}">${segments}
    </SegmentTimeline></SegmentTemplate>${sets.join('')}</Period></MPD>`;
}

/** Returns the update period, after which the player requests the manifest again. An ended broadcast has none. */
const describeState = ({ endTime }: LiveSource) =>
  endTime < Date.now() ? '' : `minimumUpdatePeriod="PT${SEGMENT_SECONDS}S"`;

function describeStream(format: AdaptiveFormat, mediaUrl: string, source: string): string {
  const { itag, type, bitrate, clen, size, fps, name = 'English', xtags } = format;
  // Splits a type such as `video/mp4; codecs="avc1"` into its two parts. A type in another form
  // makes this line throw.
  const [, mimeType, codecs] = /^(.*?); codecs="(.*)"$/.exec(type)!;
  // Only pictures have a size, such as "640x360". Without one, the format is described by its
  // language instead.
  const [width, height] = size?.split('x') ?? [];
  const picture = `width="${width}" height="${height}" frameRate="${fps}"`;
  const language = `lang="${xtags ? 'de' : 'en'}" zv:langName="${name}"`;
  // The `xtags` in the id keep a dubbed track apart from the original with the same `itag`: "140"
  // and "140:lang=de". The media address is escaped because its query can contain "&", which XML
  // doesn't allow bare.
  return `<AdaptationSet mimeType="${mimeType}" codecs="${codecs}" ${size ? picture : language}>
    <Role value="${xtags ? 'dub' : 'main'}"/>
    <Representation id="${itag}${xtags ? `:${xtags}` : ''}" bandwidth="${bitrate}">
    <BaseURL zv:contentLength="${clen}">${escapeText(mediaUrl)}</BaseURL>${source}</Representation></AdaptationSet>`;
}
