import { cdnHostWithoutAlr } from '../../base/page/service-settings';
import { MediaUrl } from '../media-url';

/** The base address of a stream's requests. "alr" asks the server to send redirects as text in the body. */
export function makeStreamUrl(text: string): MediaUrl {
  const url = new MediaUrl(text);
  if (!text.includes(cdnHostWithoutAlr)) url.set('alr', 'yes');
  return url;
}
