import { isTrustedStreamUrl, moveUrlToPageHost } from '../base/net/trusted-urls';
import {
  legacyCacheDomain,
  mainWebHost,
  mediaA1Domain,
  mediaDomain,
  mediaRedirectorHost,
} from '../base/page/service-settings';

const MEDIA_PATH = '/videoplayback';
const MANIFEST_PATH = '/api/manifest';

type UrlParameter = [key: string, value: string];

let inlineFallbackHosts = false;

/**
 * Some media addresses name a second host. After a call of this function, such an address is moved to that host if it
 * fails.
 */
export function useInlineFallbackHost(enabled = true): void {
  inlineFallbackHosts = enabled;
}

/** Reads parameters from a path such as "key/value/key/value". */
export function parsePathPairs(text: string): UrlParameter[] {
  const pieces = text.replace(/^\//, '').split('/');
  const pairs: UrlParameter[] = [];
  for (let i = 0; i < pieces.length; i += 2) {
    if (pieces[i]) pairs.push(expandCompoundKey(pieces[i], pieces[i + 1] ?? ''));
  }
  return pairs;
}

/** Reads parameters from a query such as "key=value&key=value". Nothing is decoded. */
export function parseQueryPairs(text: string): UrlParameter[] {
  const pairs: UrlParameter[] = [];
  for (const piece of text.split('&')) {
    const equals = piece.indexOf('=', 1);
    if (equals > 0) pairs.push(expandCompoundKey(piece.slice(0, equals), piece.slice(equals + 1)));
    else if (piece) pairs.push([piece, '']);
  }
  return pairs;
}

/**
 * Turns the parameter "cmo" with the value "a=1" into "cmo=a" with the value "1". So an address can have several such
 * parameters.
 */
function expandCompoundKey(key: string, value: string): UrlParameter {
  const pair = key === 'cmo' && /^(.*?)(?:=|%3D)([\s\S]*)$/i.exec(value);
  return pair ? [`cmo=${pair[1]}`, pair[2]] : [key, value];
}

/** The address of some media. It is parsed when it is first read, because most addresses are never requested. */
export class MediaUrl {
  private scheme = '';
  private host = '';
  private path = '';
  /** The parameters by name. Null means that a parameter was removed: it is never written. */
  private parameters = new Map<string, string | null>();
  private cachedText = '';

  constructor(private pendingText: string) {}

  set(key: string, value: string | null): void {
    if (this.parameters.get(key) === value) return;
    this.parameters.set(key, value);
    this.cachedText = '';
  }

  /** Returns the parameter's value. Null if it is missing, removed or empty. */
  get(key: string): string | null {
    this.parseMediaUrl();
    return this.parameters.get(key) || null;
  }

  hasParameters(): boolean {
    this.parseMediaUrl();
    return Array.from(this.parameters.values()).some((value) => value !== null);
  }

  getMediaUrlHost(): string {
    this.parseMediaUrl();
    return this.host;
  }

  toUrlString(): string {
    this.parseMediaUrl();
    this.cachedText ||= this.writeWithHost(this.host);
    return this.cachedText;
  }

  clone(): MediaUrl {
    const copy = new MediaUrl(this.pendingText);
    copy.scheme = this.scheme;
    copy.host = this.host;
    copy.path = this.path;
    copy.parameters = new Map(this.parameters);
    copy.cachedText = this.cachedText;
    return copy;
  }

  /** Parses the address, if that hasn't happened yet. Throws if its host isn't trusted. */
  parseMediaUrl(): void {
    const text = this.pendingText;
    if (!text) return;
    if (!isTrustedStreamUrl(text)) throw new Error(`Untrusted URL: ${text}`);

    const [, scheme = '', address] = /^(?:(https?):)?\/\/(.*)$/.exec(text)!;
    const url = new URL(`${scheme || 'https'}://${address}`);
    this.scheme = scheme;
    this.host = url.host;
    const [path, pathPairs] = splitPath(url.pathname);
    this.path = path;

    const earlier = this.parameters;
    this.parameters = new Map<string, string | null>([
      ...parsePathPairs(pathPairs),
      ...parseQueryPairs(url.search.slice(1)),
      ...earlier,
    ]);
    if (this.parameters.get('file') === 'index.m3u8') {
      this.parameters.delete('file');
      this.path += '/file/index.m3u8';
    }
    this.pendingText = '';
    this.cachedText = '';
  }

  /** Returns the address of the same stream on another host. Used when this address fails. */
  makeFallbackUrl(): MediaUrl {
    this.parseMediaUrl();
    if (this.path !== MEDIA_PATH) {
      const copy = this.clone();
      copy.set('playerfallback', '1');
      return copy;
    }
    const inlineHost = inlineFallbackHosts && this.getInlineFallbackHost();
    if (inlineHost) {
      const url = new MediaUrl(this.writeWithHost(inlineHost));
      url.set('fallback_count', '1');
      return url;
    }
    const url = new MediaUrl(this.moveToFallbackHost());
    url.set('cmo=pf', '1');
    if (isUnderDomain(this.host, mediaA1Domain)) url.set('cmo=td', mediaA1Domain);
    return url;
  }

  /** Returns the host of the second media server that the address names. Null if it names none. */
  private getInlineFallbackHost(): string | null {
    const number = this.get('fvip');
    const node = this.get('mn')?.split(/,|%2C/i)[1];
    return number && node ? `r${number}---${node}${this.host.slice(this.host.indexOf('.'))}` : null;
  }

  private moveToFallbackHost(): string {
    if (isUnderDomain(this.host, mediaDomain)) return this.writeWithHost(mediaRedirectorHost);
    if (/r[1-9]/.test(this.host) && isUnderDomain(this.host, legacyCacheDomain)) return this.writeWithHost(mainWebHost);
    const url = this.toUrlString();
    const pageUrl = moveUrlToPageHost(url);
    // Returns the old address on a page outside the service, because that page's host has no media.
    return isTrustedStreamUrl(pageUrl) ? pageUrl : url;
  }

  private writeWithHost(host: string): string {
    const pairs: string[] = [];
    this.parameters.forEach((value, key) => {
      if (value !== null) pairs.push(`${key}=${value}`);
    });
    const origin = `${this.scheme && `${this.scheme}:`}//${host}`;
    return origin + this.path + (pairs.length ? `?${pairs.join('&')}` : '');
  }
}

/** Splits the path of a media or manifest address into its fixed start and the "/key/value" parameters after that. */
function splitPath(path: string): [path: string, pairs: string] {
  if (path.startsWith(MEDIA_PATH)) return [MEDIA_PATH, path.slice(MEDIA_PATH.length)];
  if (!path.startsWith(MANIFEST_PATH)) return [path, ''];
  const kindEnd = path.indexOf('/', MANIFEST_PATH.length + 1);
  return kindEnd < 0 ? [path, ''] : [path.slice(0, kindEnd), path.slice(kindEnd + 1)];
}

function isUnderDomain(host: string, domain: string): boolean {
  const name = host.replace(/:\d+$/, '');
  return name === domain || name.endsWith(`.${domain}`);
}
