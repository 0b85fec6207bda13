import { parseQueryString, type QueryParams } from '../../../base/net/query-strings';
import { splitUrl } from '../../../base/net/url-parts';

/** Of an address that somebody else has written: values may hold "=", and a broken address has none. */
export function readUrlParams(url: string): QueryParams {
  const { query = '' } = splitUrl(url);
  try {
    return parseQueryString(query.replace(/=([^&]*)/g, (_, value) => `=${value.replace(/=/g, '%3D')}`));
  } catch {
    return {};
  }
}
