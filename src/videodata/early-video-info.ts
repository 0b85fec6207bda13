import { getEarlierActivityAge } from '../base/dom/user-activity';
import { awaitRequest } from '../base/net/promise-requests';
import { buildQueryString } from '../base/net/query-strings';
import { sendXhr } from '../base/net/xhr';
import { getPageGlobal, setPageGlobal } from '../base/page/page-globals';
import { runStartStep } from '../media/early-picture';
import {
  getVideoIdFromArgs,
  MAX_EMBED_URL_LENGTH,
  type PlayerArgs,
  parseBoolArg,
  parseEnumArg,
} from './argument-parsers';
import { VISITOR_HEADER_EXPERIMENT } from './experiment-flags';
import { buildInfoParams, needsPlayer } from './video-info-params';

/** Names the version of the service's address signatures that this player was built for. */
export const SIGNATURE_TIMESTAMP = '17714';

const TIME_LIMIT_MS = 10_000;
/** These parameters tell of the moment of the request, not of the video. */
const MOMENT_PARAMS = ['lact', 'width', 'height', 'vis', 'splay'];
/** With one of these the page holds formats, or a module plays the video: nobody will ask for it. */
const FORMAT_ARGUMENTS = [
  ...['adaptive_fmts', 'url_encoded_fmt_stream_map', 'url_encoded_third_party_media', 'dashmpd', 'hlsvp'],
  ...['zpc_module', 'vesko_preroll'],
];
const globalName = 'zv.player.earlyVideoInfo_';

interface EarlyRequest {
  url: string;
  request: XMLHttpRequest;
  /** Of a request that the page has sent. Its first video takes it over. */
  nonce?: string;
}

/** Asks for the information of a video that is to play at once, while the page's scripts are still on their way. */
export function requestVideoInfoEarly(args: PlayerArgs, nonce: string): XMLHttpRequest | undefined {
  const baseUrl = `${location.origin}/`;
  const videoId = getVideoIdFromArgs(args);
  const isWanted = isSet(args.autoplay) && isSet(args.is_embed) && videoId && args.el === 'embedded';
  if (!isWanted || (args.BASE_ZV_URL || baseUrl) !== baseUrl || isLeftToPlayer(args)) return undefined;
  const params = buildInfoParams({
    ...args,
    ...chooseLoadPolicies(args),
    video_id: videoId,
    cpn: nonce,
    eurl: String(args.loaderUrl || args.post_message_origin || '').slice(0, MAX_EMBED_URL_LENGTH),
    hl: args.hl ?? 'en_US',
    sts: SIGNATURE_TIMESTAMP,
    lact: getEarlierActivityAge() || 0,
    c: args.c ?? 'web',
    cver: args.cver ?? 'html5',
    width: window.innerWidth,
    height: window.innerHeight,
    // Only an ad names the video around it.
    content_v: undefined,
    ancestor_origins: Array.from(location.ancestorOrigins ?? []).join(),
  });
  return send(`${baseUrl}get_video_info?${buildQueryString(params)}`, nonce);
}

const isSet = (value: unknown) => parseBoolArg(false, value);

function isLeftToPlayer(args: PlayerArgs): boolean {
  const needsHeader = isSet(args.send_visitor_id_header) || String(args.fexp).includes(VISITOR_HEADER_EXPERIMENT);
  return Boolean(needsHeader && args.visitor_data) || FORMAT_ARGUMENTS.some((name) => args[name]) || needsPlayer(args);
}

/** 2 leaves the choice to the service. Where phones get the browser's own controls, captions wait for the viewer (3). */
function chooseLoadPolicies(args: PlayerArgs): PlayerArgs {
  const isMobile = isSet(args.is_html5_mobile_device);
  const hasNativeControls = String(args.controls) !== '0' && parseBoolArg(isMobile, args.use_native_controls);
  const [captions, annotations] = [args.cc_load_policy, args.iv_load_policy].map((policy) =>
    parseEnumArg(undefined, policy, [1, 2, 3]),
  );
  return {
    cc_load_policy: hasNativeControls && captions !== 1 ? 3 : captions,
    iv_load_policy: (hasNativeControls || annotations !== 2) && annotations,
  };
}

/** The arguments with which the player makes the request that the page has sent, and so takes its answer. */
export function continueEarlyRequest(args: PlayerArgs): PlayerArgs {
  const early = getPageGlobal<EarlyRequest>(globalName);
  // Another video needs a nonce of its own.
  if (!early?.nonce || new URL(early.url).searchParams.get('video_id') !== getVideoIdFromArgs(args)) return args;
  const { nonce: cpn } = early;
  early.nonce = undefined;
  return { ...args, cpn };
}

export const hasEarlyRequest = () => Boolean(getPageGlobal(globalName));

/** Keeps the answer for whoever makes the same request. */
export function sendVideoInfoRequestEarly(url: string): void {
  const early = getPageGlobal<EarlyRequest>(globalName);
  if (!early || !isSameRequest(early.url, url)) send(url);
}

function send(url: string, nonce?: string): XMLHttpRequest | undefined {
  const request = sendXhr(url);
  if (!request) return undefined;
  request.timeout = TIME_LIMIT_MS;
  const early: EarlyRequest = { url, request, nonce };
  setPageGlobal(globalName, early);
  return request;
}

/** The answer to the same request, when it was sent early. Whatever else the player asks for, nobody waits for it now. */
export function takeEarlyVideoInfo(url: string): Promise<XMLHttpRequest> | undefined {
  const early = getPageGlobal<EarlyRequest>(globalName);
  if (!early) return undefined;
  setPageGlobal(globalName, undefined);
  const { readyState, status } = early.request;
  // Whoever comes after a failure of the network tries anew.
  const hasFailed = readyState === 4 && status === 0;
  if (!hasFailed && isSameRequest(early.url, url)) {
    const answer = awaitRequest(early.request);
    return new Promise((resolve) => runStartStep(() => resolve(answer)));
  }
  early.request.abort();
  return undefined;
}

const isSameRequest = (url: string, other: string) => describeRequest(url) === describeRequest(other);

function describeRequest(url: string): string {
  const { origin, pathname, searchParams } = new URL(url, location.href);
  for (const name of MOMENT_PARAMS) searchParams.delete(name);
  searchParams.sort();
  return `${origin}${pathname}?${searchParams}`;
}
