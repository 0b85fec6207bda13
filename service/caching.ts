import { createHash } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import type { Answer } from './answers';
import type { ReceivedRequest, RequestKind } from './received-request';

/**
 * For how long browsers may keep each kind of answer, as the value of Cache-Control. With "no-cache", they ask each time
 * whether the answer has changed. Answers of all other kinds aren't kept, unless they have such a header of their own.
 */
const lifetimes: Partial<Record<RequestKind, string>> = {
  embed: 'no-cache',
  page: 'no-cache',
  videoinfo: 'no-cache',
  manifest: 'no-cache',
  list: 'no-cache',
  annotations: 'no-cache',
  captions: 'no-cache',
  script: 'max-age=3600',
  image: 'max-age=3600',
  media: 'private, max-age=21600',
};

/** Returns the headers by which caches know how long to keep an answer, and later whether it is still the same. */
export function describeCaching(
  { kind }: ReceivedRequest,
  { status, headers = {} }: Answer,
  body: Buffer,
): Record<string, string> {
  // Without content, something has gone wrong: the next answer may be right.
  const isFile = (status === 200 || status === 206) && body.length > 0;
  const lifetime = headers['Cache-Control'] ?? (isFile ? lifetimes[kind] : undefined) ?? 'no-store';
  // Media has a date instead: its files are too large to be hashed for each request.
  const isHashed = lifetime !== 'no-store' && !headers['Last-Modified'];
  return {
    'Cache-Control': lifetime,
    ...(isHashed && { ETag: `W/"${createHash('sha1').update(body).digest('base64url')}"` }),
  };
}

/** Whether the client has kept this answer, of which `headers` are the headers. */
export function isKept(
  { 'if-none-match': tags, 'if-modified-since': date }: IncomingHttpHeaders,
  headers: Record<string, string>,
): boolean {
  if (tags) return headers.ETag !== undefined && tags.includes(headers.ETag);
  return date !== undefined && date === headers['Last-Modified'];
}
