import { addUrlParams, parseUrlQuery } from '../../../base/net/query-strings';
import { AdSystem } from '../ads/player-ad';
import { AdLoader } from './ad-loader';
import { INSTREAM_TYPES } from './ad-request-type';

/** Asks the server behind the video's own ad tag, and tells it where in the video the break lies. */
export class TapwellAdLoader extends AdLoader {
  protected readonly adSystem = AdSystem.Tapwell;

  buildAdTagUrl(): string {
    const tag = this.module.adConfig.adTag ?? '';
    if (!tag || !(this.requestType & INSTREAM_TYPES)) return tag;
    const { adBreak } = this;
    const [position, vpos] = adBreak.isPreroll()
      ? ['pre', 'preroll']
      : adBreak.isPostroll()
        ? ['post', 'postroll']
        : [`mid,${adBreak.id}`, 'midroll'];
    return addUrlParams(tag, { scp: setPosition(parseUrlQuery(tag).scp, position), vpos });
  }
}

/** The parameter is a query string of its own. */
function setPosition(scp: string | string[] = '', position: string): string {
  const others = String(scp)
    .split('&')
    .filter((item) => item && !item.startsWith('pos='));
  return [...others, `pos=${position}`].join('&');
}
