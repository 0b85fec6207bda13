import type { IncomingHttpHeaders } from 'node:http';
import { type Answer, badRequest, notFound } from './answers';
import type { Catalogue } from './catalogue';
import { findLadderFile } from './ladders/ladder-samples';
import type { ReadableBytes } from './ladders/made-file';
import { drawSuggestionPicture } from './overlay-samples';
import type { ReceivedRequest } from './received-request';

const rangeNotSatisfiable: Answer = { status: 416, type: 'text/html; charset=utf-8' };

/**
 * Returns the requested bytes of a media file. The player names them in the query ("range=0-99") and gets status 200.
 * The browser's own player sends a Range header and gets status 206.
 */
export function answerMedia(catalogue: Catalogue, { url, headers }: ReceivedRequest): Answer {
  const { searchParams } = url;
  const id = searchParams.get('id') ?? '';
  const format = catalogue.findFormat(id, searchParams.get('itag') ?? '');
  const live = catalogue.getVideo(id)?.live;
  // Segments of a live stream are requested by number. A range without a number stands for the stream's headers.
  const isHeader = searchParams.has('range') && !searchParams.has('sq');
  if (live && format && 'bitrate' in format && !isHeader) {
    return catalogue.liveSource.answer(format, catalogue.readFile(format.file), url, live.startTime);
  }
  const data = format && (findLadderFile(format) ?? catalogue.readFile(format.file));
  if (!data) return notFound;

  const { lastModified } = catalogue.clip;
  const file = { data, type: format.type.split(';')[0], changedAt: Number(lastModified) / 1000 };
  const answer = answerBytes(file, headers, searchParams.get('range'));
  const facts = { 'X-Segment-Lmt': lastModified, 'X-Walltime-Ms': String(Date.now()) };
  return { ...answer, headers: { ...answer.headers, ...facts } };
}

interface MediaFile {
  data: ReadableBytes;
  type: string;
  /** In milliseconds since 1970. */
  changedAt: number;
}

/**
 * Returns a file, or the part that the request asks for: by its Range header or, if the address names a `range` such as
 * "0-99" or "0-", by that.
 */
export function answerBytes(
  { changedAt, data, type }: MediaFile,
  headers: IncomingHttpHeaders,
  range: string | null = null,
): Answer {
  const date = new Date(changedAt).toUTCString();
  // A client that has a part of another version needs the whole file.
  const isOtherVersion = headers['if-range'] !== undefined && headers['if-range'] !== date;
  const isPartial = range === null && headers.range !== undefined && !isOtherVersion;
  const match = /^(?:bytes=)?(\d+)-(\d*)$/.exec(range ?? (isPartial ? headers.range! : '0-'));
  if (!match) return badRequest;
  const first = Number(match[1]);
  const last = match[2] ? Math.min(Number(match[2]), data.length - 1) : data.length - 1;
  if (first > last) return rangeNotSatisfiable;
  return {
    status: isPartial ? 206 : 200,
    type,
    headers: {
      'Accept-Ranges': 'bytes',
      'Last-Modified': date,
      ...(isPartial ? { 'Content-Range': `bytes ${first}-${last}/${data.length}` } : {}),
    },
    body: data.subarray(first, last + 1),
  };
}

/** Returns a picture: /vi/{id}/{name}.jpg is a poster, /sb/{id}/{level}/{name}.jpg a sheet of preview frames. */
export function answerImage(catalogue: Catalogue, { url }: ReceivedRequest): Answer {
  const match = /^\/(?:vi\/([\w-]+)|sb\/([\w-]+)\/(\d+))\/(\w+)\.jpg$/.exec(url.pathname);
  if (!match) return notFound;
  const [, posterId, sheetId, level, name] = match;
  if (!catalogue.getVideo(posterId ?? sheetId ?? '')) return notFound;
  const drawing = posterId && drawSuggestionPicture(posterId);
  if (drawing) return { status: 200, type: 'image/svg+xml', body: drawing };
  const body = catalogue.readFile(posterId ? `${name}.jpg` : `storyboard-${level}-${name}.jpg`);
  return body ? { status: 200, type: 'image/jpeg', body } : notFound;
}
