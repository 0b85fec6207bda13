import { parseUrlQuery, type QueryParams } from '../../../base/net/query-strings';

/** Of an address that somebody else has written: a broken one has none. */
export function readUrlParams(url: string): QueryParams {
  try {
    return parseUrlQuery(url);
  } catch {
    return {};
  }
}
