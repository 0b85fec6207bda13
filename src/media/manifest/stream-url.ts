import { cdnHostWithoutAlr } from '../../base/page/service-settings';
import { MediaUrl } from '../media-url';

/** The address that a stream's requests are made from. It asks the server to answer redirects in the body. */
export function makeStreamUrl(text: string): MediaUrl {
  const url = new MediaUrl(text);
  if (!text.includes(cdnHostWithoutAlr)) url.set('alr', 'yes');
  return url;
}
