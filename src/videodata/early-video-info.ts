import { sendPromiseRequest } from '../base/net/promise-requests';
import { addUrlParams } from '../base/net/query-strings';
import { getPageGlobal, setPageGlobal } from '../base/page/page-globals';
import { makeClientNonce } from '../base/values/nonces';
import { type PlayerArgs, parseBoolArg } from './argument-parsers';

/** Names the version of the service's address signatures that this player was built for. */
export const SIGNATURE_TIMESTAMP = '17714';

const MAX_EMBED_URL_LENGTH = 128;
const TIME_LIMIT_MS = 10_000;
/** These parameters tell of the moment of the request, not of the video. */
const MOMENT_PARAMS = ['lact', 'width', 'height', 'vis', 'splay'];
const globalName = 'zv.player.earlyVideoInfo_';

interface EarlyRequest {
  url: string;
  answer: Promise<XMLHttpRequest>;
}

/**
 * Asks for the information of a video that is to play at once, while the player script is still on its way. Answers
 * the arguments for the player: with them it makes the same request and so takes this one's answer.
 */
export function requestVideoInfoEarly(args: PlayerArgs): PlayerArgs {
  const baseUrl = `${location.origin}/`;
  const isWanted = parseBoolArg(false, args.autoplay) && args.video_id && args.el === 'embedded';
  if (!isWanted || args.BASE_ZV_URL !== baseUrl) return args;
  const cpn = args.cpn || makeClientNonce();
  const url = addUrlParams(`${baseUrl}get_video_info`, {
    html5: '1',
    video_id: args.video_id,
    cpn,
    eurl: String(args.loaderUrl || '').slice(0, MAX_EMBED_URL_LENGTH),
    el: args.el,
    hl: args.hl,
    list: args.list,
    sts: SIGNATURE_TIMESTAMP,
    c: 'web',
    cver: 'html5',
    cplayer: 'MONOVIEW',
    // The browser's own controls, as phones get them, show captions that are all there from the start.
    cc_load_policy: parseBoolArg(false, args.is_html5_mobile_device) ? '3' : undefined,
    autoplay: '1',
    ei: args.eventid,
    iframe: '1',
    embed_config: args.embed_config,
    ancestor_origins: Array.from(location.ancestorOrigins ?? []).join() || undefined,
  });
  sendVideoInfoRequestEarly(url);
  return { ...args, cpn };
}

/** Keeps the answer for whoever makes the same request. */
export function sendVideoInfoRequestEarly(url: string): void {
  if (findEarlyRequest(url)) return;
  const answer = sendPromiseRequest(url, { format: 'RAW', timeout: TIME_LIMIT_MS });
  // Whoever takes the answer hears of its failure.
  answer.catch(() => {});
  setPageGlobal(globalName, { url, answer } satisfies EarlyRequest);
}

/** The answer to the same request, when it was sent early. Each serves once. */
export function takeEarlyVideoInfo(url: string): Promise<XMLHttpRequest> | undefined {
  const early = findEarlyRequest(url);
  if (early) setPageGlobal(globalName, undefined);
  return early?.answer;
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
