import { addUrlParams } from '../../../base/net/query-strings';
import { adNetworkHost } from '../../../base/page/service-settings';
import { getAdsExperimentRegistry } from '../core/experiments';
import { adsSdkSession, drawRandomId } from '../core/session';
import { sendTrackingPing } from './tracking-urls';

/** One page in a hundred sends the whole log. All others only send entries with `isForced`. */
const isSampled = /* @__PURE__ */ Math.random() < 0.01;
const loggerId = /* @__PURE__ */ drawRandomId();

/** Whether this page sends its whole log. If not, data for the log needn't be collected. */
export const isLoggingEnabled = () => isSampled;

/** Adds an entry to the ad network's log about the toolkit. */
export function sendAdsSdkLogPing(
  logId: number,
  fields: Readonly<Record<string, unknown>> = {},
  isForced = false,
): void {
  if (!isSampled && !isForced) return;
  const { hostname, protocol } = getPageUrl();
  const e = getAdsExperimentRegistry().getActiveAdsExperimentIds();
  const values: Record<string, unknown> = {
    ...fields,
    lid: logId,
    sdkv: adsSdkSession.getSdkVersionText(),
    ...(e && { e }),
    id: 'vak_html5',
    c: loggerId,
    domain: hostname,
  };
  sendTrackingPing(addUrlParams(`${protocol}//${adNetworkHost}/sitead/gen_204`, writeLogValues(values)));
}

function writeLogValues(values: Readonly<Record<string, unknown>>): Record<string, string> {
  const texts: Record<string, string> = {};
  for (const name of Object.keys(values)) {
    const value = values[name] ?? '';
    texts[name] = typeof value === 'boolean' ? (value ? 't' : 'f') : String(value);
  }
  return texts;
}

/** Returns the page's address. If the page is a frame, returns that of the page around it. */
export function getPageUrl(): URL | Location {
  const isFramed = window.parent !== window && document.referrer;
  return isFramed ? new URL(document.referrer) : location;
}
