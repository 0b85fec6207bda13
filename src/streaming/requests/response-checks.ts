import { isTrustedStreamUrl } from '../../base/net/trusted-urls';
import { bytesToText } from '../../media/untrusted-data';
import type { MediaTransport } from './media-transport';

/** The ways in which a request can fail. "net.ssl" means that the request could not even be sent. */
export type RequestErrorCode =
  'net.badstatus' | 'net.nocontent' | 'net.connect' | 'net.closed' | 'net.ssl' | 'net.timeout';

export const MAX_REDIRECT_BYTES = 2048;

export function getStatusError(transport: MediaTransport): RequestErrorCode | null {
  if (transport.status >= 400) return 'net.badstatus';
  if (transport.isSuccess()) return null;
  return transport.status === 204 ? 'net.nocontent' : 'net.connect';
}

/** Status codes by which a server says that it doesn't serve the format. */
export const isFormatUnavailable = (status: number) => [410, 500, 503].includes(status);

/**
 * Whether the answer may be a redirect. Media servers redirect by a short text in the body, since a page can't see
 * where an HTTP redirect leads.
 */
export function looksLikeRedirect(transport: MediaTransport): boolean {
  const contentType = transport.getHeader('content-type');
  const isText = !transport.isStreaming() || !contentType || contentType.includes('text/plain');
  return isText && transport.getContentLength() <= MAX_REDIRECT_BYTES;
}

export function readRedirectTarget(transport: MediaTransport): string | null {
  return looksLikeRedirect(transport) ? parseRedirectTarget(transport.peekData()) : null;
}

/**
 * Returns the address to which the server redirects. Returns null if the data is anything else than an address on a
 * trusted host: it then counts as media.
 */
export function parseRedirectTarget(data: Uint8Array): string | null {
  if (data.length > MAX_REDIRECT_BYTES) return null;
  const text = bytesToText(data);
  return isTrustedStreamUrl(text) ? text : null;
}
