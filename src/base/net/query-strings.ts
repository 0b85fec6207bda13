import { hasOwn } from '../values/own-properties';

/** Parameters of a query text. A key that occurs several times has a list of values. */
export type QueryParams = Record<string, string | string[]>;

/** Values for a query text: texts, numbers, flags, and lists of these. */
export type QueryValues = Readonly<Record<string, unknown>>;

/** Reads a query text such as "a=1&b&a=2". Drops pieces with two "=". Throws for an invalid percent escape. */
export function parseQueryString(text: string, decode = decodeQueryText): QueryParams {
  const params: QueryParams = {};
  for (const piece of text.split('&')) {
    const parts = piece.split('=');
    if (parts.length > 2 || !piece) continue;
    addParam(params, decode(parts[0]), decode(parts[1] ?? ''));
  }
  return params;
}

function addParam(params: QueryParams, key: string, value: string): void {
  const known = hasOwn(params, key) ? params[key] : undefined;
  if (known === undefined) params[key] = value;
  else if (typeof known === 'string') params[key] = [known, value];
  else known.push(value);
}

function decodeQueryText(text: string): string {
  return decodeURIComponent(text.replace(/\+/g, ' '));
}

/** Decodes percent escapes, except for invalid ones, which stay as they are. */
function decodeLeniently(text: string): string {
  return text.replace(/\+/g, ' ').replace(/(%[\da-f]{2})+/gi, (escapes) => {
    try {
      return decodeURIComponent(escapes);
    } catch {
      return escapes;
    }
  });
}

/** Like `parseQueryString`, but keeps invalid percent escapes, such as a "%" that somebody has typed. */
export function parseLooseQuery(text: string): QueryParams {
  return parseQueryString(text, decodeLeniently);
}

export function parseSearchString(text: string): QueryParams {
  return parseQueryString(text.replace(/^\?/, ''));
}

/** Reads several query texts that are joined by ",". Keeps invalid percent escapes in them. */
export function parseQueryStringList(text: string): QueryParams[] {
  return text.split(',').map((piece) => parseLooseQuery(piece.replace(/^\?/, '')));
}

/** Reads the parameters of an address. Invalid percent escapes stay as they are, because browsers accept them, too. */
export function parseUrlQuery(url: string): QueryParams {
  return parseLooseQuery(splitAt(splitAt(url, '#')[0], '?')[1]);
}

/** Returns the text before the first `mark`, and the text after it. */
function splitAt(text: string, mark: string): [string, string] {
  const index = text.indexOf(mark);
  return index < 0 ? [text, ''] : [text.slice(0, index), text.slice(index + 1)];
}

export function buildQueryString(values: QueryValues): string {
  const pairs: string[] = [];
  for (const key of Object.keys(values)) {
    const value = values[key];
    for (const item of Array.isArray(value) ? value : [value]) {
      if (item !== undefined && item !== null) pairs.push(buildPair(key, item));
    }
  }
  return pairs.join('&');
}

/** Returns the key and the value, joined by "=". For "", false and the number 0, returns only the key. */
function buildPair(key: string, value: unknown): string {
  const name = encodeURIComponent(key);
  return value === '' || value === 0 || value === false ? name : `${name}=${encodeURIComponent(String(value))}`;
}

/**
 * Adds values to a query text, or replaces them if `overwrite` is set. All other parameters stay exactly as they are.
 */
export function mergeQueryString(query: string, values: QueryValues, overwrite: boolean): string {
  const added: Record<string, unknown> = { ...values };
  const pieces: string[] = [];
  for (const piece of query.split('&')) {
    const key = decodeLeniently(piece.split('=')[0]);
    if (!overwrite || !hasOwn(values, key)) pieces.push(piece);
    else if (hasOwn(added, key)) pieces.push(buildQueryString({ [key]: added[key] }));
    delete added[key];
  }
  return [...pieces, buildQueryString(added)].filter(Boolean).join('&');
}

export function mergeUrlParams(url: string, values: QueryValues, overwrite: boolean): string {
  const [address, fragment] = splitAt(url, '#');
  const [base, query] = splitAt(address, '?');
  const merged = mergeQueryString(query, values, overwrite);
  return base + (merged && `?${merged}`) + (url.includes('#') ? `#${fragment}` : '');
}

export function addUrlParams(url: string, values: QueryValues): string {
  return mergeUrlParams(url, values, true);
}

export function addMissingUrlParams(url: string, values: QueryValues): string {
  return mergeUrlParams(url, values, false);
}
