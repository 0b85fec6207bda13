import { MediaUrl, parsePathPairs, parseQueryPairs } from '../../media/media-url';
import type { MediaUrlFallback } from '../../media/media-url-fallback';
import type { SegmentRequestInfo } from '../../media/segment-request-info';
import type { ByteRange } from '../../media/segments/byte-range';
import { type HostStatsMap, shouldUseFallbackHost } from './host-stats';

/** The address of one request: that of the stream, followed by the parameters of the request. */
export class MediaRequestUrl {
  private readonly requestParameters = new Map<string, string>();

  constructor(readonly base: MediaUrl) {}

  set(key: string, value: string): void {
    this.requestParameters.set(key, value);
  }

  get(key: string): string | null {
    return this.requestParameters.get(key) || this.base.get(key);
  }

  getRequestKeys(): string[] {
    return Array.from(this.requestParameters.keys());
  }

  toUrlString(): string {
    const pairs = Array.from(this.requestParameters, ([key, value]) => `${key}=${value}`);
    const text = this.base.toUrlString();
    return pairs.length ? text + (this.base.hasParameters() ? '&' : '?') + pairs.join('&') : text;
  }

  /** Adds the parameters from a text such as "sq/7" or "sq/7?key=value". */
  applyRelativeRequestUrl(text: string): void {
    const queryStart = text.indexOf('?', 1);
    const path = queryStart > 0 ? text.slice(0, queryStart) : text;
    const query = queryStart > 0 ? text.slice(queryStart + 1) : '';
    for (const [key, value] of parseQueryPairs(query)) this.set(key, value);
    for (const [key, value] of parsePathPairs(path)) this.set(key, value);
  }
}

/** Makes the address of a request. Throws if that isn't on a trusted host: such a request must never be sent. */
export function buildFragmentRequestUrl(
  info: SegmentRequestInfo,
  hostStats: HostStatsMap,
  range: ByteRange | null = info.range,
): MediaRequestUrl {
  const url = makeStreamRequestUrl(info, hostStats);
  if (range) url.set('range', range.toString());
  if (info.requestId) url.set('req_id', info.requestId);
  if (!Number.isNaN(info.headm)) url.set('headm', String(info.headm));
  if (!Number.isNaN(info.mffa)) url.set('mffa', `${info.mffa}ms`);
  return url;
}

function makeStreamRequestUrl(info: SegmentRequestInfo, hostStats: HostStatsMap): MediaRequestUrl {
  if (/https?:\/\//.test(info.urlText)) return new MediaRequestUrl(new MediaUrl(info.urlText));
  const useFallback = info.hostChoice ?? shouldUseFallbackHost(info.urlFallback, hostStats);
  const url = makeRequestUrl(info.urlFallback, useFallback);
  if (info.urlText) url.applyRelativeRequestUrl(info.urlText);
  return url;
}

export function makeRequestUrl(urlFallback: MediaUrlFallback, useFallback: boolean): MediaRequestUrl {
  return new MediaRequestUrl(useFallback ? urlFallback.getFallbackUrl() : urlFallback.primary);
}

/** Stores the address to which a request was redirected, so that later requests of the stream go straight there. */
export function applyMediaRedirect(
  urlFallback: MediaUrlFallback,
  requestUrl: MediaRequestUrl,
  targetText: string,
): void {
  if (requestUrl.base === urlFallback.primary) urlFallback.primary = makeRedirectTargetUrl(requestUrl, targetText);
  else if (requestUrl.base === urlFallback.fallback) {
    urlFallback.fallback = makeRedirectTargetUrl(requestUrl, targetText);
  }
}

/** Returns the new address, without the parameters that belong only to the redirected request. */
function makeRedirectTargetUrl(requestUrl: MediaRequestUrl, targetText: string): MediaUrl {
  const target = new MediaUrl(targetText);
  const requestId = target.get('req_id');
  if (requestId) requestUrl.set('req_id', requestId);
  for (const key of requestUrl.getRequestKeys()) target.set(key, null);
  return target;
}
