import { awaitRequest } from '../base/net/promise-requests';
import { addUrlParams } from '../base/net/query-strings';
import { sendXhr } from '../base/net/xhr';
import { getPageGlobal, setPageGlobal } from '../base/page/page-globals';
import { makeClientNonce } from '../base/values/nonces';
import { type PlayerArgs, parseBoolArg } from './argument-parsers';

/** Names the version of the service's address signatures that this player was built for. */
export const SIGNATURE_TIMESTAMP = '17714';

const MAX_EMBED_URL_LENGTH = 128;
const TIME_LIMIT_MS = 10_000;
/** These parameters tell of the moment of the request, not of the video. */
const MOMENT_PARAMS = ['lact', 'width', 'height', 'vis', 'splay'];
/** Arguments that the request takes over under their own names. */
const COPIED = ['hl', 'list', 'cc_lang_pref', 'itct', 'authuser', 'pageid', 'ecver', 'embedding_app', 'embed_config'];
const globalName = 'zv.player.earlyVideoInfo_';

interface EarlyRequest {
  url: string;
  request: XMLHttpRequest;
}

/** Asks for the information of a video that is to play at once, while the page's scripts are still on their way. */
export function requestVideoInfoEarly(args: PlayerArgs): void {
  const baseUrl = `${location.origin}/`;
  const isWanted = isSet(args.autoplay) && args.video_id && args.el === 'embedded';
  if (!isWanted || args.BASE_ZV_URL !== baseUrl) return;
  const params: PlayerArgs = {
    html5: '1',
    video_id: args.video_id,
    cpn: args.cpn || makeClientNonce(),
    eurl: String(args.loaderUrl || '').slice(0, MAX_EMBED_URL_LENGTH),
    el: args.el,
    sts: SIGNATURE_TIMESTAMP,
    c: args.c || 'web',
    cver: args.cver || 'html5',
    cplayer: 'MONOVIEW',
    // The browser's own controls, as phones get them, show captions that are all there from the start.
    cc_load_policy: readPolicy(args.cc_load_policy) ?? (isSet(args.is_html5_mobile_device) ? '3' : undefined),
    iv_load_policy: readPolicy(args.iv_load_policy),
    mute: isSet(args.mute) || undefined,
    autoplay: '1',
    autonav: isSet(args.autonav) ? '1' : undefined,
    ei: args.eventid,
    iframe: '1',
    tst: args.two_stage_token,
    widget_referrer: String(args.widget_referrer || '').slice(0, MAX_EMBED_URL_LENGTH) || undefined,
    ancestor_origins: Array.from(location.ancestorOrigins ?? []).join() || undefined,
  };
  for (const name of COPIED) params[name] = args[name] || undefined;
  sendVideoInfoRequestEarly(addUrlParams(`${baseUrl}get_video_info`, params));
}

/** The arguments with which the player makes the request that the page has sent, and so takes its answer. */
export function continueEarlyRequest(args: PlayerArgs): PlayerArgs {
  const early = getPageGlobal<EarlyRequest>(globalName);
  return early ? { ...args, cpn: new URL(early.url).searchParams.get('cpn') } : args;
}

const isSet = (value: unknown) => parseBoolArg(false, value);

/** The service needn't hear that the choice is its own (2). */
const readPolicy = (value: unknown) => (/^[13]$/.test(String(value)) ? value : undefined);

/** Keeps the answer for whoever makes the same request. */
export function sendVideoInfoRequestEarly(url: string): void {
  if (findEarlyRequest(url)) return;
  const request = sendXhr(url);
  if (!request) return;
  request.timeout = TIME_LIMIT_MS;
  setPageGlobal(globalName, { url, request } satisfies EarlyRequest);
}

/** The answer to the same request, when it was sent early. Each serves once. */
export function takeEarlyVideoInfo(url: string): Promise<XMLHttpRequest> | undefined {
  const early = findEarlyRequest(url);
  if (early) setPageGlobal(globalName, undefined);
  return early && awaitRequest(early.request);
}

function findEarlyRequest(url: string): EarlyRequest | undefined {
  const early = getPageGlobal<EarlyRequest>(globalName);
  return early && describeRequest(early.url) === describeRequest(url) ? early : undefined;
}

function describeRequest(url: string): string {
  const { origin, pathname, searchParams } = new URL(url, location.href);
  for (const name of MOMENT_PARAMS) searchParams.delete(name);
  searchParams.sort();
  return `${origin}${pathname}?${searchParams}`;
}
