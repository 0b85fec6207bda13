import { addUrlParams } from '../../../base/net/query-strings';
import { adNetworkHost } from '../../../base/page/service-settings';
import { getSdkVersionText } from '../core/settings';
import { sendTrackingPing } from './tracking-urls';

/** One page in a hundred tells everything, the others only what is forced. */
const isSampled = Math.random() < 0.01;
const loggerId = Math.floor(Math.random() * 2 ** 52);

/** Tells the ad network how the toolkit gets on. */
export function sendAdsSdkLogPing(logId: number, fields: Readonly<Record<string, unknown>>, isForced = false): void {
  if (!isSampled && !isForced) return;
  const { hostname, protocol } = getPageUrl();
  const url = addUrlParams(`${protocol}//${adNetworkHost}/sitead/gen_204`, {
    ...fields,
    lid: logId,
    sdkv: getSdkVersionText(),
    id: 'vak_html5',
    c: loggerId,
    domain: hostname,
  });
  sendTrackingPing(url);
}

/** In a frame, the page around it is what counts. */
function getPageUrl(): { hostname: string; protocol: string } {
  const isFramed = window.parent !== window && document.referrer;
  return isFramed ? new URL(document.referrer) : location;
}
