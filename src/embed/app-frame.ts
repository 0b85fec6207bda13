/**
 * The phone app's page begins with the frame of its player: all else runs while that loads. The scripting interface takes
 * the frame over as if it had made it. Its own code for this would take a slow phone several times as long.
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
  // The scripting interface, which looks after the frame, comes later.
  onload: () => {
    frame.dataset.loadedAt = String(performance.now());
  },
});
// As part of a line of text it would stand above a gap, which calls scrollbars.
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

/** Names match in any case. */
function getQueryString(name: string): string | null {
  for (const piece of location.search.slice(1).split('&')) {
    const end = piece.indexOf('=');
    // Apps encode the values in the old way, with "%u" for whatever isn't Latin.
    if (end >= 0 && piece.slice(0, end).toLowerCase() === name.toLowerCase()) return unescape(piece.slice(end + 1));
  }
  return null;
}
