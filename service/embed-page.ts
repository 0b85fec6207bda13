import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { coreScripts } from '../src/embed/core-scripts';
import { type Answer, badRequest } from './answers';
import { type Catalogue, sampleVideoId, type Video } from './catalogue';
import type { ReceivedRequest } from './received-request';
import { describeFirstPicture, describePosters, getPosterUrl } from './video-info';
import { makeWatchPage } from './watch-page';

const scripts = '/zvs/jsbin';
const eventId = 'localEventId0000000000';

/** Player arguments that the page around the frame may give in the address. */
const publicArguments = [
  'autonav',
  'autoplay',
  'c',
  'cc_lang_pref',
  'cc_load_policy',
  'color',
  'controls',
  'disablekb',
  'embed_config',
  'end',
  'fs',
  'list',
  'modestbranding',
  'mute',
  'playlist',
  'showinfo',
  'start',
];

/** The page in the player's frame: it hands the player its configuration and starts it. */
export function answerEmbedPage(
  catalogue: Catalogue,
  { url, headers }: ReceivedRequest,
  buildDir: string,
  playerFolder: string,
): Answer {
  const videoId = decodeVideoId(url.pathname.slice('/embed/'.length));
  if (videoId === undefined) return badRequest;
  const quality = url.searchParams.get('vq');
  const playerUrl = `${scripts}/${playerFolder}`;
  const hasModule = findModules(buildDir, playerFolder);
  const video = catalogue.getVideo(videoId);
  const page = describePage(url, videoId, video, headers.referer, playerUrl, hasModule);
  const beginsAtOnce = !waitsForViewer(url) && !url.searchParams.get('start');
  const firstMedia = beginsAtOnce && video && describeFirstPicture(catalogue, videoId, video, url, quality);
  return {
    status: 200,
    type: 'text/html; charset=utf-8',
    body: `<!DOCTYPE html>
<html lang="en" dir="ltr">
<head>
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Zuvio</title>
<link rel="preload" href="${scripts}/www-embed-player.js" as="script">
<style>html, body, #player { width: 100%; height: 100%; margin: 0; overflow: hidden; background: #000 }</style>
${waitsForViewer(url) && video ? showPoster(url.origin, videoId) : ''}
</head>
<body>
<div id="player"></div>
<script>
var zv = { config_: ${toScriptValue({ ...page, FIRST_MEDIA: firstMedia })} };
var zverr = true;
${quality ? `var presetting_video_quality = ${toScriptValue(quality)};` : ''}
${readScript(path.join(buildDir, 'early-request.js'))}
</script>
${preloadCore(playerUrl)}
${waitsForViewer(url) && hasModule('ux') ? preloadControls(playerUrl) : ''}
</body>
</html>
`,
  };
}

const preloadCore = (playerUrl: string) =>
  [
    ...coreScripts.map((name) => `<link rel="preload" href="${playerUrl}/${name}.js" as="script">`),
    `<link rel="preload" href="${playerUrl}/base.css" as="style">`,
  ].join('\n');

const preloadControls = (playerUrl: string) => `<link rel="preload" href="${playerUrl}/ux.js" as="script">
<link rel="preload" href="${playerUrl}/ux.css" as="style">`;

/** The player has this picture, too, but not before its controls. Until a video starts, the page's shows through it. */
function showPoster(origin: string, videoId: string): string {
  const show = (...names: string[]) =>
    `#player { background: ${names.map((name) => `center / cover url(${getPosterUrl(origin, videoId, name)})`)} }`;
  // The small one comes quickly. Above it lies the one that the player will choose.
  return `<style class="poster">
${show('mqdefault')}
@media (min-width: 321px), (min-height: 181px) { ${show('sddefault', 'mqdefault')} }
@media (min-width: 641px), (min-height: 481px) { ${show('hq720', 'mqdefault')} }
#player > .zvp-hide-controls { background: none }
</style>
<script>
addEventListener('loadstart', () => document.querySelector('.poster').remove(), { capture: true, once: true });
</script>`;
}

/** Before the first build there is no player to start. */
const readScript = (file: string) => (existsSync(file) ? readFileSync(file, 'utf8') : '');

const findModules = (buildDir: string, playerFolder: string) => (name: string) =>
  existsSync(path.join(buildDir, playerFolder, `${name}.js`));

/** The page of a video has the player in itself. */
export function answerWatchPage(
  catalogue: Catalogue,
  { url }: ReceivedRequest,
  buildDir: string,
  playerFolder: string,
): Answer {
  // A short link has the video's id as its path.
  const videoId = url.searchParams.get('v') ?? url.pathname.slice(1);
  const hasModule = findModules(buildDir, playerFolder);
  const playerUrl = `${scripts}/${playerFolder}`;
  const page = describePage(url, videoId, catalogue.getVideo(videoId), undefined, playerUrl, hasModule);
  Object.assign(page.PLAYER_CONFIG.args, {
    el: 'detailpage',
    is_embed: undefined,
    privembed: undefined,
    use_fast_sizing_on_watch_default: '0',
  });
  return makeWatchPage(toScriptValue(page), scripts, preloadCore(playerUrl), !url.searchParams.has('plain'));
}

/** A video that waits for the viewer shows them first; one that starts by itself shows its picture first. */
function waitsForViewer({ searchParams }: URL): boolean {
  return searchParams.get('autoplay') !== '1';
}

/** As "de" or "de_AT". The player's own texts stay English: the service has no others. */
function getLanguage({ searchParams }: URL): string {
  const language = searchParams.get('hl')?.replace('-', '_') ?? '';
  return /^[a-z]{2,3}(_\w+)?$/i.test(language) ? language : 'en_US';
}

/** The player repeats lists: a video alone is a list of one. */
function describeLoop(query: URLSearchParams, videoId: string) {
  if (query.get('loop') !== '1') return {};
  return { loop: '1', playlist: query.get('playlist') ?? (query.has('list') ? undefined : videoId) };
}

/** `authuser` chooses among the accounts that are signed in; here there is one. */
function describeViewer({ searchParams, origin }: URL) {
  if (!searchParams.has('authuser')) return {};
  return {
    authuser: searchParams.get('authuser'),
    user_display_name: 'Sam Sample',
    user_display_image: `${origin}/vi/${sampleVideoId}/default.jpg`,
  };
}

function decodeVideoId(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}

function describePage(
  url: URL,
  videoId: string,
  video: Video | undefined,
  referrer: string | undefined,
  playerUrl: string,
  hasModule: (name: string) => boolean,
) {
  const { searchParams: query, origin, host } = url;
  const given = (name: string) => query.get(name) ?? undefined;
  const language = getLanguage(url);
  return {
    PLAYER_CONFIG: {
      args: {
        video_id: videoId,
        is_embed: '1',
        el: 'embedded',
        loaderUrl: referrer,
        ...Object.fromEntries(publicArguments.map((name) => [name, given(name)])),
        ...describeLoop(query, videoId),
        ...describeViewer(url),
        hl: language,
        cr: 'US',
        eventid: eventId,
        // Modules that the first picture doesn't need come after it. A video request without an answer is sent again.
        fflags: ['web_player_defer_modules=true', 'html5_get_video_info_timeout_ms=10000', video?.flags]
          .filter(Boolean)
          .join('&'),
        // What isn't built is switched off, or the player would ask for its script in vain.
        rel: hasModule('endscreen') ? undefined : '0',
        enablecastapi: hasModule('remote') ? undefined : '0',
        fexp: '',
        vss_host: host,
        BASE_ZV_URL: `${origin}/`,
        corewire_api_key: 'local-key',
        corewire_api_version: 'v1',
        privembed: '1',
        // Without it an iPhone plays in its own fullscreen player, with its own controls.
        playsinline: '1',
        ...(video && { title: video.title, ...describePosters(origin, videoId) }),
        ...video?.playerArgs,
      },
      assets: { js: `${playerUrl}/base.js`, css: `${playerUrl}/base.css` },
      attrs: { id: 'video-player' },
      html5: true,
    },
    ENABLE_JS_API: query.get('enablejsapi') === '1',
    WIDGET_ID: given('widgetid'),
    POST_MESSAGE_ORIGIN: given('origin'),
    EVENT_ID: eventId,
    VISITOR_DATA: 'localVisitorData',
    ROOT_VE_TYPE: 1,
    EXPERIMENT_FLAGS: video?.pageFlags ?? {},
    COREWIRE_API_KEY: 'local-key',
    COREWIRE_API_VERSION: 'v1',
    COREWIRE_CONTEXT_CLIENT_NAME: 'WEB',
    COREWIRE_CONTEXT_CLIENT_VERSION: '1.0',
    COREWIRE_CONTEXT_HL: language.split('_')[0],
    COREWIRE_CONTEXT_GL: 'US',
  };
}

/** Text from the address can't end the script element that it stands in. */
function toScriptValue(value: unknown): string {
  return JSON.stringify(value).replace(
    /[<\u2028\u2029]/g,
    (c) => `\\u${c.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}
