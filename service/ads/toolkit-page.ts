/*
 * Serves a page that plays ads through the toolkit, the ad tags that this page requests, and a
 * small page that drives the toolkit from inside a frame. The page loads a script that asks for
 * `/ads/toolkit-tag` with a name; `answerTag` looks the name up in `adsByName`, and `writeAd`
 * turns each entry into XML. Media and tracking addresses use the origin of the request, so they
 * lead back to this service. The bridge page takes another way: it needs no tag, but posts its
 * commands to its parent as messages.
 */
import type { Answer } from '../answers';
import { makePage } from '../pages';
import type { ReceivedRequest } from '../received-request';
import { writeAdXml } from './ad-xml';

/**
 * The table and `writeAd` share this constant, because the comparison there decides whether the ad
 * is marked as VPAID.
 */
const flashType = 'application/x-shockwave-flash';

interface ToolkitAd {
  /**
   * Used as the ad's id and title and as `ad` in its tracking addresses. It is written unescaped,
   * so it must be plain letters or the like.
   */
  readonly id: string;
  /**
   * A name under `/ads/` on this service.
   */
  readonly file: string;
  /**
   * Without it, the file is announced as `video/mp4`.
   */
  readonly type?: string;
  /** The ad's place among ads that replace each other: if one fails, the next one plays. */
  readonly fallbackIndex?: number;
  /** HTML that is shown after the ad. */
  readonly slate?: string;
}

/**
 * The outer size must match the 480 by 270 companion in `writeAd`. `border-box` counts the padding
 * within that size.
 */
const slate = `<div style="box-sizing:border-box;width:480px;height:270px;padding:80px 20px;color:#333;background:#f3e7d0">
<h1>Slow Rails</h1><a href="/ads/advertiser?ad=rails">See the timetable</a></div>`;

/** Answers to `/ads/toolkit-tag?name=...`, by name. */
const adsByName: Readonly<Record<string, readonly ToolkitAd[]>> = {
  video: [{ id: 'own', file: 'rails.mp4' }],
  replaced: [
    { id: 'gone', file: 'gone.mp4', fallbackIndex: 0 },
    { id: 'spare', file: 'rails.mp4', fallbackIndex: 1 },
  ],
  slate: [{ id: 'slate', file: 'rails.mp4', slate }],
  movie: [{ id: 'movie', file: 'movie.swf', type: flashType }],
};

/**
 * Errors and impressions are missing here because VAST has elements of their own for them, which
 * `writeAd` fills.
 */
const trackedEvents = ['creativeView', 'start', 'firstQuartile', 'midpoint', 'thirdQuartile', 'complete', 'stop'];

/**
 * A page that uses the ads toolkit without the player, over a plain video. `?ad=...` chooses the ad that its button
 * plays.
 */
export function answerToolkitPage({ url }: ReceivedRequest, playerFolder: string): Answer {
  // Only this exact path gets the tag; any other path that reaches this function gets the page.
  if (url.pathname === '/ads/toolkit-tag') return answerTag(url);
  return makePage(
    'The ads toolkit without the player',
    `<link rel="stylesheet" href="/${playerFolder}/ad.css">
<style>
#player { position: relative; width: 100%; max-width: 640px; aspect-ratio: 16/9; background: #000 }
#player > *, #vak-chromeless-video { position: absolute; width: 100%; height: 100%; max-width: none; max-height: none }
#ads:not(.playing) { visibility: hidden }
div#vak-chromeless-video { pointer-events: none }
button { min-height: 44px; margin: 12px 8px 0 0; padding: 0 16px; font: inherit }
</style>
<div id="player">
<video id="content" src="/ads/tea.mp4" muted loop playsinline></video>
<div id="ads"><div id="vak-chromeless-video"></div></div>
</div>
<button id="play">Play an ad</button><button id="drive">Play one from the other frame</button>
<ol id="events"></ol>
<script src="/zvs/jsbin/toolkit-script.js"></script>`,
  );
}

function answerTag({ origin, searchParams }: URL): Answer {
  const name = searchParams.get('name') ?? '';
  // An unknown name gives a valid answer without ads, still with status 200. `hasOwn` keeps names
  // such as `constructor` from finding what every object inherits.
  const ads = Object.hasOwn(adsByName, name) ? adsByName[name] : [];
  const body = writeAdXml(`<VAST version="3.0">${ads.map((ad) => writeAd(ad, origin)).join('')}</VAST>`);
  return { status: 200, type: 'text/xml; charset=utf-8', body };
}

/**
 * The parameter `slate` hides the constant of the same name, so an ad without a slate of its own
 * gets no companion.
 */
function writeAd({ fallbackIndex, file, id, slate, type = 'video/mp4' }: ToolkitAd, origin: string): string {
  // Because of "label", the toolkit adds how visible the ad was.
  const getUrl = (event: string) => `<![CDATA[${origin}/ads/track?ad=${id}&event=${event}&label=local]]>`;
  // The addresses are wrapped in CDATA, so their `&` needs no escaping.
  const tracking = trackedEvents.map((event) => `<Tracking event="${event}">${getUrl(event)}</Tracking>`);
  const api = type === flashType ? 'apiFramework="VPAID"' : '';
  const companion = slate
    ? `<Creative><CompanionAds><Companion width="480" height="270"><HTMLResource><![CDATA[${slate}]]></HTMLResource>
</Companion></CompanionAds></Creative>`
    : '';
  // Compares with `undefined` because 0 is a real index: in `replaced`, the ad `gone` has 0 and
  // must still get its extension.
  const extension =
    fallbackIndex === undefined ? '' : `<Extension type="waterfall" fallback_index="${fallbackIndex}"/>`;
  // The duration is the same 8 seconds for every ad, whatever its file. For `gone`, the media
  // address ends in `/ads/gone.mp4` and the error address carries `ad=gone&event=error`.
  return `<Ad id="${id}"><InLine><AdSystem>Local ads</AdSystem><AdTitle>${id}</AdTitle>
<Error>${getUrl('error')}</Error><Impression>${getUrl('impression')}</Impression>
<Creatives><Creative><Linear><Duration>00:00:08</Duration><TrackingEvents>${tracking.join('')}</TrackingEvents>
<VideoClicks><ClickThrough>${origin}/ads/advertiser?ad=rails</ClickThrough></VideoClicks>
<MediaFiles><MediaFile delivery="progressive" type="${type}" width="640" height="360" ${api}>${origin}/ads/${file}</MediaFile>
</MediaFiles></Linear></Creative>${companion}</Creatives><Extensions>${extension}</Extensions></InLine></Ad>`;
}

/** The page in the toolkit's own frame. It sends the page around it the commands that play an ad. */
export const answerBridgePage = (): Answer => ({
  status: 200,
  type: 'text/html; charset=utf-8',
  body: `<!DOCTYPE html><title>Bridge</title><script>
const channel = location.hash.slice(1);
function send(name, type, data) {
  parent.postMessage('vak://' + JSON.stringify({ name, type, data, sid: 'bridge', channel }), '*');
}
function playAd(videoUrl) {
  send('videoDisplay', 'startTracking');
  send('videoDisplay', 'setPlaybackOptions', { playbackOptions: { loadVideoTimeout: 60000 } });
  send('videoDisplay', 'load', { videoUrl, mimeType: 'video/mp4' });
  send('displayContainer', 'showVideo');
  send('videoDisplay', 'play');
}
window.heard = [];
addEventListener('message', ({ data, source }) => {
  if (source !== parent || typeof data !== 'string' || !data.startsWith('vak://')) return;
  const message = JSON.parse(data.slice(6));
  heard.push(message.type);
  if (message.type === 'end') send('displayContainer', 'hide');
});
</script>`,
});
