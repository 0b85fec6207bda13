import { parseUrlQuery, type QueryParams } from '../../../base/net/query-strings';
import { splitUrl } from '../../../base/net/url-parts';

/** Of an address that somebody else has written: values may hold "=". */
export function readUrlParams(url: string): QueryParams {
  const { query = '' } = splitUrl(url);
  return parseUrlQuery(`?${query.replace(/=([^&]*)/g, (_, value) => `=${value.replace(/=/g, '%3D')}`)}`);
}
