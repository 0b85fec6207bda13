import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { coreScripts } from '../src/embed/core-scripts';
import { getAddresses } from './addresses';
import { type Answer, badRequest } from './answers';
import type { Catalogue } from './catalogue';
import { describePage } from './embed-settings';
import type { ReceivedRequest } from './received-request';
import { describeFirstPicture, getPosterUrl } from './video-info';
import { makeWatchPage } from './watch-page';

/** The build of the player that the service hands out. */
export interface PlayerBuild {
  dir: string;
  /** Folder of the player core in `dir`. */
  playerFolder: string;
  /**
   * A folder in the addresses of scripts. If the player is built again while the service runs, each build needs another
   * one: browsers would keep the scripts of the build before.
   */
  mark: string;
}

const getScriptFolder = (url: URL, { mark }: PlayerBuild) =>
  `${getAddresses(url).scripts}/zvs/jsbin${mark && `/${mark}`}`;

/** The page in the player's frame: it hands the player its configuration and starts it. */
export function answerEmbedPage(
  catalogue: Catalogue,
  { url, headers }: ReceivedRequest,
  build: PlayerBuild,
  isPlain: boolean,
): Answer {
  const videoId = decodeVideoId(url.pathname.slice('/embed/'.length));
  if (videoId === undefined) return badRequest;
  const scripts = getScriptFolder(url, build);
  const playerUrl = `${scripts}/${build.playerFolder}`;
  const hasModule = findModules(build);
  const video = catalogue.getVideo(videoId);
  const page = describePage({ url, videoId, video, referrer: headers.referer, playerUrl, hasModule, isPlain });
  const type = 'text/html; charset=utf-8';
  if (isPlain) return { status: 200, type, body: makePlainPage(scripts, page) };

  const quality = url.searchParams.get('vq');
  const beginsAtOnce = !waitsForViewer(url) && !url.searchParams.get('start');
  const firstMedia = beginsAtOnce && video && describeFirstPicture(catalogue, videoId, video, url, quality);
  return {
    status: 200,
    type,
    body: `<!DOCTYPE html>
<html lang="en" dir="ltr">
<head>
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Zuvio</title>
<link rel="preload" href="${scripts}/www-embed-player-rest.js" as="script">
<style>html, body, #player { width: 100%; height: 100%; margin: 0; overflow: hidden; background: #000 }</style>
${waitsForViewer(url) && video ? showPoster(getAddresses(url).images, videoId) : ''}
</head>
<body>
<div id="player"></div>
<script>
var zv = { config_: ${toScriptValue({ ...page, FIRST_MEDIA: firstMedia })} };
var zverr = true;
${quality ? `var presetting_video_quality = ${toScriptValue(quality)};` : ''}
${readScript(path.join(build.dir, 'early-request.js'))}
</script>
${preloadStyles(playerUrl)}
${waitsForViewer(url) ? preloadCore(playerUrl) : ''}
${waitsForViewer(url) && hasModule('ux') ? preloadControls(playerUrl) : ''}
</body>
</html>
`,
  };
}

/** A page with only what an embed page needs. Whatever else `answerEmbedPage` adds makes the player start faster. */
const makePlainPage = (scripts: string, page: object) => `<!DOCTYPE html>
<html lang="en">
<head>
<title>Zuvio</title>
</head>
<body>
<div id="player"></div>
<script src="${scripts}/www-embed-player.js"></script>
<script>
zv.setConfig(${toScriptValue(page)});
writeEmbed();
</script>
</body>
</html>
`;

const preloadStyles = (playerUrl: string) => `<link rel="preload" href="${playerUrl}/base.css" as="style">`;

/**
 * Embed pages whose video starts by itself don't have these links, because the scripts would delay the first picture.
 * There, the page's own script requests them a little later.
 */
const preloadCore = (playerUrl: string) =>
  coreScripts.map((name) => `<link rel="preload" href="${playerUrl}/${name}.js" as="script">`).join('\n');

const preloadControls = (playerUrl: string) => `<link rel="preload" href="${playerUrl}/ux.js" as="script">
<link rel="preload" href="${playerUrl}/ux.css" as="style">`;

/**
 * Shows the video's poster behind the player, which is transparent at first. The player's own poster comes later, with
 * the controls.
 */
function showPoster(origin: string, videoId: string): string {
  const show = (...names: string[]) =>
    `#player { background: ${names.map((name) => `center / cover url(${getPosterUrl(origin, videoId, name)})`)} }`;
  // The small poster loads fast. The larger one, which then covers it, has the size that the player will choose.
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

/** Returns the text of a script, or an empty text before the first build. */
const readScript = (file: string) => (existsSync(file) ? readFileSync(file, 'utf8') : '');

const findModules = (build: PlayerBuild) => (name: string) =>
  existsSync(path.join(build.dir, build.playerFolder, `${name}.js`));

/** The page of a video. It contains the player without a frame. */
export function answerWatchPage(catalogue: Catalogue, { url }: ReceivedRequest, build: PlayerBuild): Answer {
  // A short link has the video's id as its path.
  const videoId = url.searchParams.get('v') ?? url.pathname.slice(1);
  const hasModule = findModules(build);
  const scripts = getScriptFolder(url, build);
  const playerUrl = `${scripts}/${build.playerFolder}`;
  const page = describePage({ url, videoId, video: catalogue.getVideo(videoId), playerUrl, hasModule });
  Object.assign(page.PLAYER_CONFIG.args, {
    el: 'detailpage',
    is_embed: undefined,
    privembed: undefined,
    use_fast_sizing_on_watch_default: '0',
  });
  const preloads = `${preloadCore(playerUrl)}\n${preloadStyles(playerUrl)}`;
  return makeWatchPage(toScriptValue(page), scripts, preloads, !url.searchParams.has('plain'));
}

/** Whether the video waits for a click. If so, the page preloads the controls instead of the first media. */
function waitsForViewer({ searchParams }: URL): boolean {
  return searchParams.get('autoplay') !== '1';
}

function decodeVideoId(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}

/** Escapes "<", so that text from the address can't end the script element. */
function toScriptValue(value: unknown): string {
  return JSON.stringify(value).replace(
    /[<\u2028\u2029]/g,
    (c) => `\\u${c.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}
