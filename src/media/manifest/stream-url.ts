import { cdnHostWithoutAlr } from '../../base/page/service-settings';
import { MediaUrl } from '../media-url';

/**
 * Returns the address to which all requests for a stream are sent. "alr" asks the server to send redirects as text in
 * the body.
 */
export function makeStreamUrl(text: string): MediaUrl {
  const url = new MediaUrl(text);
  if (!text.includes(cdnHostWithoutAlr)) url.set('alr', 'yes');
  return url;
}
