import { passScriptUrl } from '../../../base/dom/trusted-texts';
import { sendBeacon, sendImagePing, sendPing } from '../../../base/net/pings';
import { isAudienceMeasurementUrl, isBrandSurveyUrl, isViewabilityVendorUrl } from '../../../base/net/trusted-urls';
import { adNetworkHost } from '../../../base/page/service-settings';
import { setGuardedTimeout } from '../../../base/timing/timers';

export interface PingTransport {
  /**
   * Whether to test the browser before the first image is sent. If it loads no images, an `<object>` sends the request.
   */
  readonly probesImages: boolean;
  /** Uses beacons, which are sent even if the page is closed. */
  readonly usesBeacon: boolean;
}

/** Sends a request. Measurement companies don't get the page's address with it. */
export function sendAutomatic(url: string, transport: PingTransport): void {
  if (isVendorUrl(url)) sendPrivately(url);
  else sendPlain(url, transport);
}

export function sendPlain(url: string, { probesImages, usesBeacon }: PingTransport): void {
  if (!url || (usesBeacon && sendBeacon(url))) return;
  if (!probesImages) sendImagePing(url);
  else probeImageLoading().then((loadsImages) => (loadsImages ? sendImagePing(url) : sendObject(url)));
}

/**
 * Sends the request without the page's address. Browsers without `referrerPolicy` can only do this from an empty
 * document.
 */
export function sendPrivately(url: string): void {
  if ('referrerPolicy' in HTMLImageElement.prototype) sendImagePing(url, undefined, 'no-referrer');
  else sendPing(url, undefined, true);
}

function isVendorUrl(url: string): boolean {
  return (
    /^[^#]*#.*\bocr\b/.test(url) ||
    url.includes(`://${adNetworkHost}/sitead/gen_204?id=zv3p&sr=1&`) ||
    isAudienceMeasurementUrl(url) ||
    isViewabilityVendorUrl(url) ||
    isBrandSurveyUrl(url)
  );
}

const PROBE = 'data:image/gif;base64,R0lGODlhAQABAIAAAP///wAAACH5BAEAAAAALAAAAAABAAEAAAICRAEAOw==';
const PROBE_TIMEOUT = 300;
let imageProbe: Promise<boolean> | undefined;

/** Whether the browser loads images. Tests this only once in a page. */
function probeImageLoading(): Promise<boolean> {
  imageProbe ??= new Promise((resolve) => {
    setGuardedTimeout(() => resolve(false), PROBE_TIMEOUT);
    const image = new Image();
    image.onload = () => resolve(true);
    image.src = PROBE;
  });
  return imageProbe;
}

function sendObject(url: string): void {
  const element = document.createElement('object');
  Object.assign(element, { data: passScriptUrl(url), width: '1', height: '1' });
  element.style.visibility = 'hidden';
  element.onload = element.onerror = () => element.remove();
  document.body.append(element);
}
