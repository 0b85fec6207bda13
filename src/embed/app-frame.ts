/**
 * Creates the player's frame before anything else runs in the phone app's page. The scripting interface, which uses
 * this frame later, would take several times as long on a slow phone.
 */
import { pageWindow } from '../base/page/page-globals';
import { mainWebHost, serviceProtocol } from '../base/page/service-settings';
import { framePermissions, getPageOrigin, maxReferrerLength } from './widget-frame';
import { firstWidgetId } from './widget-messages';

const defaultVideoId = 'zvSampleAll';
const defaultQuality = 'hd1080';

const videoID = getQueryString('videoID') ?? defaultVideoId;
const quality = getQueryString('quality') ?? defaultQuality;
const frame = document.createElement('iframe');
Object.assign(frame, {
  id: 'player',
  frameBorder: '0',
  allowFullscreen: true,
  allow: framePermissions,
  title: 'Zuvio video player',
  src: `${serviceProtocol}://${mainWebHost}/embed/${encodeURIComponent(videoID)}?${buildQuery()}`,
  // Notes when the frame has loaded. The scripting interface, which loads later, reads this: it reloads a frame that
  // stays silent.
  onload: () => {
    frame.dataset.loadedAt = String(performance.now());
  },
});
// Inline frames have a gap below them, which causes scrollbars. A block has none.
frame.style.display = 'block';
frame.dataset.askedAt = String(performance.now());
document.getElementById('player')!.replaceWith(frame);
Object.assign(pageWindow, { videoID, quality, getQueryString });

function buildQuery(): string {
  const params = {
    autoplay: 1,
    vq: quality,
    widget_referrer: window.parent !== window && document.referrer.slice(0, maxReferrerLength),
    enablejsapi: 1,
    origin: getPageOrigin(),
    widgetid: firstWidgetId,
    debugjs: getQueryString('debugjs'),
    debugcss: getQueryString('debugcss'),
  };
  const pairs = Object.entries(params).filter(([, value]) => value);
  return pairs.map(([name, value]) => `${name}=${encodeURIComponent(value!)}`).join('&');
}

/** Returns a parameter of the page's address. Its name may be in upper or lower case. */
function getQueryString(name: string): string | null {
  for (const piece of location.search.slice(1).split('&')) {
    const end = piece.indexOf('=');
    // Apps encode the values by `escape`, which writes non-Latin letters as "%u" and a number.
    if (end >= 0 && piece.slice(0, end).toLowerCase() === name.toLowerCase()) return unescape(piece.slice(end + 1));
  }
  return null;
}
