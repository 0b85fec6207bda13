import { adNetworkHost } from '../../base/page/service-settings';
import { getTopReachableWindow } from '../library/page-windows';
import type { MeasuredAd } from './measured-ad';
import type { Measurement } from './measurement';
import { buildEventReport } from './report-record';
import { serializeFullReport } from './report-tables';

const MAX_URL_LENGTH = 4000;
const MAX_ADDRESS_LENGTH = 512;

/** Reports to the ad network why an ad can't be measured, once for each ad. */
export function sendUnmeasurablePing(ad: MeasuredAd, measurement: Measurement, reason: string): void {
  if (ad.isPinged) return;
  ad.isPinged = true;
  const report = serializeFullReport(buildEventReport(ad, measurement, 'start'));
  const parts = ['v=654v', `r=${reason}`, report, describePage(measurement.methods.pageWindow)];
  const url = `//${adNetworkHost}/sitead/gen_204?id=tavrelvf&${parts.filter(Boolean).join('&')}`;
  sendFrom(getTopReachableWindow(), url.slice(0, MAX_URL_LENGTH));
}

function describePage({ document, location }: Window): string {
  const encode = (address: string) => encodeURIComponent(address.slice(0, MAX_ADDRESS_LENGTH));
  if (!location.href) return '';
  return `url=${encode(location.href)}${document.referrer && `&referrer=${encode(document.referrer)}`}`;
}

type PingingWindow = Window & { norbix_image_requests?: HTMLImageElement[] };

/** Keeps each image in a list until it has loaded. Otherwise the browser might drop it before the request is sent. */
function sendFrom(target: PingingWindow, url: string): void {
  const requests = (target.norbix_image_requests ??= []);
  const image = target.document.createElement('img');
  requests.push(image);
  image.onload = image.onerror = () => requests.splice(requests.indexOf(image), 1);
  image.src = url;
}
