/** The parts of a URL. Missing ones are undefined. The query is without its "?", and the fragment without its "#". */
export interface UrlParts {
  scheme?: string;
  userInfo?: string;
  host?: string;
  port?: number;
  path: string;
  query?: string;
  fragment?: string;
}

/**
 * Splits a URL into its parts. Browsers read a backslash before the query as a slash, so "\\host" names a host as well.
 */
const urlPattern =
  /^(?:([^:/?#.\\]+):)?(?:[/\\]{2}(?:([^/\\?#]*)@)?([^/\\?#]*?)(?::(\d+))?(?=[/\\?#]|$))?([^?#]*)(?:\?([^#]*))?(?:#([\s\S]*))?$/;

export function splitUrl(url: string): UrlParts {
  const [, scheme, userInfo, host, port, path, query, fragment] = urlPattern.exec(url)!;
  return {
    scheme,
    userInfo,
    host: host && decodeHost(host),
    port: port ? Number(port) : undefined,
    path,
    query,
    fragment,
  };
}

export function joinUrl({ scheme, userInfo, host, port, path, query, fragment }: UrlParts): string {
  const authority = host ? `//${userInfo === undefined ? '' : `${userInfo}@`}${host}${port ? `:${port}` : ''}` : '';
  return (
    (scheme ? `${scheme}:` : '') +
    authority +
    (authority && /^[^/\\]/.test(path) ? '/' : '') +
    path +
    (query === undefined ? '' : `?${query}`) +
    (fragment === undefined ? '' : `#${fragment}`)
  );
}

function decodeHost(host: string): string {
  try {
    return decodeURIComponent(host);
  } catch {
    return host;
  }
}

/** Returns the parts of the page's address. There is no host in frames without an address ("about:srcdoc"). */
export function getPageUrlParts(): UrlParts {
  return splitUrl(location.href);
}
