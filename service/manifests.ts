import { type Answer, notFound } from './answers';
import type { AdaptiveFormat, Catalogue } from './catalogue';
import { escapeText } from './pages';
import type { ReceivedRequest } from './received-request';
import { getMediaUrl } from './video-info';

/** Describes a video's streams in a document of their own: /api/manifest/dash/id/{id}. */
export function answerManifest(catalogue: Catalogue, { url }: ReceivedRequest): Answer {
  const id = url.pathname.split('/').pop()!;
  const video = catalogue.getVideo(id);
  if (!video) return notFound;
  const { clip } = catalogue;
  const sets = video.adaptive.map((format) => describeStream(format, getMediaUrl(clip, id, format, url)));
  const attributes = `xmlns:zv="http://zuvio.com/zv/2012/10/10" mediaPresentationDuration="PT${clip.seconds}S"`;
  return {
    status: 200,
    type: 'application/dash+xml',
    body: `<MPD ${attributes}><Period>${sets.join('')}</Period></MPD>`,
  };
}

function describeStream(format: AdaptiveFormat, mediaUrl: string): string {
  const { itag, type, bitrate, clen, init, index, size, fps, name = 'English', xtags } = format;
  const [, mimeType, codecs] = /^(.*?); codecs="(.*)"$/.exec(type)!;
  const [width, height] = size?.split('x') ?? [];
  const picture = `width="${width}" height="${height}" frameRate="${fps}"`;
  const language = `lang="${xtags ? 'de' : 'en'}" zv:langName="${name}"`;
  return `<AdaptationSet mimeType="${mimeType}" codecs="${codecs}" ${size ? picture : language}>
    <Role value="${xtags ? 'dub' : 'main'}"/>
    <Representation id="${itag}${xtags ? `:${xtags}` : ''}" bandwidth="${bitrate}">
    <BaseURL zv:contentLength="${clen}">${escapeText(mediaUrl)}</BaseURL>
    <SegmentBase indexRange="${index}"><Initialization range="${init}"/></SegmentBase></Representation></AdaptationSet>`;
}
