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

/** The version of the service's address signatures that this player was built for. */
export const SIGNATURE_TIMESTAMP = '17714';

const TIME_LIMIT_MS = 12_000;
/** These parameters change all the time. Requests that differ only in them count as the same. */
const MOMENT_PARAMS = ['lact', 'width', 'height', 'vis', 'splay'];
/**
 * With one of these arguments, no request for the video's information is needed: the page has the formats, or a module
 * plays the video.
 */
const FORMAT_ARGUMENTS = [
  ...['adaptive_fmts', 'url_encoded_fmt_stream_map', 'url_encoded_third_party_media', 'dashmpd', 'hlsvp'],
  ...['zpc_module', 'vesko_preroll'],
];
/** Matches an answer that ends with a list of formats, with the player response, or with a name. */
const CUT_END = /(^|&)(\w*(fmt|hls_f)[^&]*|player_response[^&]*|\w*)$/;
const globalName = 'zv.player.earlyVideoInfo_';

interface EarlyRequest {
  url: string;
  request: XMLHttpRequest;
  /**
   * The random id of the playback (its nonce), if the page has sent the request. The first playback of that video takes
   * it over.
   */
  nonce?: string;
}

/**
 * Requests the information of a video that starts by itself, while the page's scripts are still loading. Returns
 * undefined if the player has to send the request.
 */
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
    // Only ads send this parameter: the id of the video that they interrupt. It is left out here.
    content_v: undefined,
    ancestor_origins: Array.from(location.ancestorOrigins ?? []).join(),
  });
  return send(`${baseUrl}get_video_info?${buildQueryString(params)}`, nonce);
}

const isSet = (value: unknown) => parseBoolArg(false, value);

function isLeftToPlayer(args: PlayerArgs): boolean {
  const needsHeader = isSet(args.send_visitor_id_header) || String(args.fexp).includes(VISITOR_HEADER_EXPERIMENT);
  return Boolean(needsHeader && args.visitor_data) || namesFormats(args) || needsPlayer(args);
}

/** Whether the arguments say where the formats are, or that a module plays the video. */
export const namesFormats = (args: PlayerArgs) => FORMAT_ARGUMENTS.some((name) => args[name]);

/**
 * Whether the answer about a video may have been cut short, judging by its end. The service doesn't write the formats
 * last.
 */
export const mayBeCut = (answer: string) => CUT_END.test(answer);

/**
 * Chooses the load policies of captions and annotations as the player does. With the browser's own controls, captions
 * don't follow the viewer's last choice (policy 3).
 */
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

/**
 * Adds the nonce of the page's early request to the arguments. The player then sends the same request, and gets the
 * early answer.
 */
export function continueEarlyRequest(args: PlayerArgs): PlayerArgs {
  const early = getPageGlobal<EarlyRequest>(globalName);
  // Adds nothing for another video or a second playback, which need a nonce of their own.
  if (!early?.nonce || new URL(early.url).searchParams.get('video_id') !== getVideoIdFromArgs(args)) return args;
  const { nonce: cpn } = early;
  early.nonce = undefined;
  return { ...args, cpn };
}

/** Sends the request before the player needs it. `takeEarlyVideoInfo` then returns the answer. */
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

/** Returns the answer if the same request was sent early. An early request for anything else is aborted. */
export function takeEarlyVideoInfo(url: string): Promise<XMLHttpRequest> | undefined {
  const early = getPageGlobal<EarlyRequest>(globalName);
  if (!early) return undefined;
  setPageGlobal(globalName, undefined);
  const { readyState, status } = early.request;
  // After a failure of the network, returns undefined: the caller then sends the request again.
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
