import type { ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { describeCaching, isKept } from './caching';
import { compressText, isText } from './compression';
import type { Fault } from './faults';
import type { ReceivedRequest, RequestKind } from './received-request';

/** Writes an answer bit by bit. Returns a function that is called when the connection closes. */
export type LiveBody = (write: (content: Buffer | string) => void, end: () => void) => () => void;

export interface Answer {
  status: number;
  type?: string;
  headers?: Record<string, string>;
  body?: Buffer | string;
  /** Writes the body bit by bit. Used instead of `body`. */
  liveBody?: LiveBody;
  /** Whether the answer doesn't say how long the body is, as if it were sent while it is made. */
  isUnsized?: boolean;
  /** How long the service waits before it answers. */
  delayMs?: number;
}

export const notFound: Answer = { status: 404, type: 'text/html; charset=utf-8', body: 'Not found' };
export const badRequest: Answer = { status: 400, type: 'text/html; charset=utf-8', body: 'Bad request' };
export const noContent: Answer = { status: 204 };
/** A transparent picture of one pixel. */
export const pixel: Answer = {
  status: 200,
  type: 'image/gif',
  body: Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', 'base64'),
};

/** Pages of other origins may read answers of these kinds. "unknown" is for requests that tests answer themselves. */
const sharedKinds: readonly RequestKind[] = ['media', 'ad', 'report', 'unknown'];

/** Headers of media that the player reads. Browsers hide them from pages of other origins unless they are listed. */
const exposedHeaders =
  'Content-Length, X-Head-Seqnum, X-Segment-Lmt, X-Walltime-Ms, X-Bandwidth-Est, X-Bandwidth-Est3, X-Response-Itag, ' +
  'X-Restrict-Formats-Hint';

export async function sendAnswer(
  response: ServerResponse,
  request: ReceivedRequest,
  answer: Answer,
  fault: Fault = {},
): Promise<void> {
  const delayMs = (answer.delayMs ?? 0) + (fault.delayMs ?? 0);
  if (delayMs) await wait(delayMs, undefined, { ref: false });
  if (fault.noAnswer || response.destroyed) return;
  const sent = spoil(answer, request, fault);
  const { status, type, body = '', liveBody, isUnsized } = sent;
  const plain = Buffer.from(body);
  // An answer that will be cut isn't compressed, because `cutAfterBytes` counts the bytes of the plain text.
  const compressed = fault.cutAfterBytes ? undefined : compressText(plain, type, request);
  const bytes = compressed ?? plain;
  const headers = {
    // Browsers must not keep an answer that a fault has changed: the next one is right again.
    ...(sent === answer && !fault.isUnreadable
      ? describeCaching(request, sent, plain)
      : { 'Cache-Control': 'no-store' }),
    ...describeVariants(request, type),
    ...(fault.isUnreadable ? {} : crossOriginHeaders(request)),
    ...sent.headers,
  };
  if (status === 200 && isKept(request.headers, headers)) {
    request.status = 304;
    response.writeHead(304, headers).end();
    return;
  }
  request.status = status;
  response.writeHead(status, {
    // Like most servers, this one doesn't know the length of what it compresses on the way.
    ...(status === 204 || liveBody || compressed || isUnsized ? {} : { 'Content-Length': bytes.length }),
    ...(type ? { 'Content-Type': type } : {}),
    ...(compressed ? { 'Content-Encoding': 'gzip' } : {}),
    ...headers,
  });
  if (request.method === 'HEAD' || status === 204) response.end();
  else if (liveBody) sendLiveBody(response, liveBody, fault);
  else await sendBody(response, bytes, fault);
}

/** Tells caches which headers of a request the answer depends on. */
function describeVariants({ kind }: ReceivedRequest, type: string | undefined): Record<string, string> {
  const names = [...(sharedKinds.includes(kind) ? ['Origin'] : []), ...(isText(type) ? ['Accept-Encoding'] : [])];
  return names.length ? { Vary: names.join(', ') } : {};
}

function sendLiveBody(response: ServerResponse, body: LiveBody, { cutAfterBytes = Infinity }: Fault): void {
  let length = 0;
  response.flushHeaders();
  const stop = body(
    (content) => {
      response.write(content);
      length += content.length;
      if (length >= cutAfterBytes) response.destroy();
    },
    () => response.end(),
  );
  response.on('close', stop);
}

function spoil(answer: Answer, { url }: ReceivedRequest, { status, redirectToOrigin, change }: Fault): Answer {
  if (status) return { status, type: 'text/html; charset=utf-8' };
  if (redirectToOrigin) return { status: 200, type: 'text/plain', body: redirectToOrigin + url.pathname + url.search };
  return change ? change(answer) : answer;
}

async function sendBody(response: ServerResponse, bytes: Buffer, { bytesPerSecond, cutAfterBytes }: Fault) {
  const end = Math.min(cutAfterBytes ?? bytes.length, bytes.length);
  const step = bytesPerSecond ? Math.max(1, Math.round(bytesPerSecond / 20)) : end;
  for (let start = 0; start < end && !response.destroyed; start += step) {
    response.write(bytes.subarray(start, Math.min(start + step, end)));
    if (bytesPerSecond) await wait(50);
  }
  if (end < bytes.length) {
    // Gives the written bytes time to leave before the connection ends.
    await wait(20);
    response.destroy();
  } else response.end();
}

/**
 * Returns headers that let pages of other origins read the answer. They name the page's exact origin: if a request
 * contains cookies, browsers don't accept "*".
 */
function crossOriginHeaders({ headers, kind }: ReceivedRequest): Record<string, string> {
  if (!headers.origin || !sharedKinds.includes(kind)) return {};
  return {
    'Access-Control-Allow-Origin': headers.origin,
    'Access-Control-Allow-Credentials': 'true',
    ...(kind === 'media' && { 'Access-Control-Expose-Headers': exposedHeaders }),
  };
}

export function answerPreflight({ headers }: ReceivedRequest): Answer {
  return {
    status: 204,
    headers: {
      'Access-Control-Allow-Methods': 'GET, POST',
      'Access-Control-Allow-Headers': headers['access-control-request-headers'] ?? '',
    },
  };
}
