import { parseUrlQuery, type QueryParams } from '../../../base/net/query-strings';
import { splitUrl } from '../../../base/net/url-parts';

/** Returns the parameters of any address, even if their values contain an unescaped "=". */
export function readUrlParams(url: string): QueryParams {
  const { query = '' } = splitUrl(url);
  return parseUrlQuery(`?${query.replace(/=([^&]*)/g, (_, value) => `=${value.replace(/=/g, '%3D')}`)}`);
}
