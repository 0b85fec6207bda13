import { logWarning } from '../base/logging/error-log';
import { parseLooseQuery } from '../base/net/query-strings';
import { applyPageProtocol, isTrustedCaptionsUrl, moveUrlToPageHost } from '../base/net/trusted-urls';
import { isAbsent, type PlayerArgs } from './argument-parsers';
import { type ArgumentStep, flag, oneOf, readArguments, runSteps } from './argument-table';
import { metadataArguments } from './further-arguments';
import { LiveStoryboard, Storyboard } from './storyboard';
import { applyCaptionTracklistRenderer, readCaptionArguments } from './tracks';
import type { VideoRecord } from './video-record';
import type { AnnotationsRenderer, InterstitialPod, PlayerResponse } from './video-record-types';

/**
 * An update without reload replaces only these parts of the stored response. `storyboards` holds the preview images.
 */
const MERGE_KEYS = ['annotations', 'captions', 'storyboard', 'storyboards', 'chapterMarkers'] as const;

/** An update also copies these arguments into `playerArgs`, because some code reads them there. */
const METADATA_KEYS = [
  'author',
  'cc_asr',
  'cc_load_policy',
  'iv_load_policy',
  'iv_new_window',
  'keywords',
  'oauth_token',
  'requires_purchase',
  'rvs',
  'subscribed',
  'title',
  'ttsurl',
  'zpc_buy_url',
  'zpc_full_video_length',
  'zpc_item_thumbnail',
  'zpc_item_title',
  'zpc_item_url',
  'zpc_offer_button_text',
  'zpc_offer_button_formatted_text',
  'zpc_offer_description',
  'zpc_offer_headline',
  'zpc_offer_id',
  'zpc_preview',
  'zpc_price_string',
  'zpc_video_rental_bar_text',
];

function parseJson(text: unknown): unknown {
  try {
    return text && JSON.parse(String(text));
  } catch (error) {
    logWarning(error);
    return null;
  }
}

/** Finds the service's description of the video in the arguments, as an object or as JSON text. */
export function findPlayerResponse(args: PlayerArgs): PlayerResponse | null {
  const response = args.raw_player_response || parseJson(args.player_response);
  return response && typeof response === 'object' ? (response as PlayerResponse) : null;
}

export function readPlayerResponse(record: VideoRecord, args: PlayerArgs): void {
  record.playerResponse = findPlayerResponse(args) ?? record.playerResponse;
}

export function getAnnotationsRenderer(response: PlayerResponse | null): AnnotationsRenderer | null {
  return response?.annotations?.[0]?.playerAnnotationsUrlsRenderer ?? null;
}

function policyFromName(name: string): number | undefined {
  if (name === 'ALWAYS') return 1;
  return name === 'BY_REQUEST' ? 3 : undefined;
}

function readAnnotationsPolicy(record: VideoRecord, args: PlayerArgs): void {
  const renderer = getAnnotationsRenderer(record.playerResponse);
  if (args.iv_load_policy) record.ivLoadPolicy = oneOf([1, 2, 3])(args.iv_load_policy, record.ivLoadPolicy);
  else if (renderer?.loadPolicy) record.ivLoadPolicy = policyFromName(renderer.loadPolicy);
}

function readResponseTracking(record: VideoRecord): void {
  const tracking = record.playerResponse?.playbackTracking;
  record.zuvioRemarketingUrl = tracking?.zuvioRemarketingUrl?.baseUrl ?? record.zuvioRemarketingUrl;
  record.norbixRemarketingUrl = tracking?.norbixRemarketingUrl?.baseUrl ?? record.norbixRemarketingUrl;
}

function readResponseVideoId(record: VideoRecord): void {
  record.videoId = record.playerResponse?.videoDetails?.videoId || record.videoId;
}

/** Reads which videos play before and after this one. */
function readInterstitials(record: VideoRecord, args: PlayerArgs): void {
  const pods = record.playerResponse?.interstitialPods;
  if (pods) {
    // Replaces the lists instead of adding to them, because the same response is read each time that arguments are
    // read.
    record.preInterstitials = getInterstitials(pods, 'INTERSTITIAL_PLAYBACK_PLACEMENT_PRE');
    record.postInterstitials = getInterstitials(pods, 'INTERSTITIAL_PLAYBACK_PLACEMENT_POST');
  }
  if (record.preInterstitials.length || record.postInterstitials.length || !isAbsent(args.is_zvo_interstitial)) {
    record.requiredModules.push('zvo');
  }
}

function getInterstitials(pods: readonly InterstitialPod[], placement: string): PlayerArgs[] {
  const entries: PlayerArgs[] = [];
  for (const { interstitials, podConfig } of pods) {
    if (podConfig?.playbackPlacement !== placement) continue;
    for (const { playerVars } of interstitials ?? []) {
      entries.push(playerVars ? { is_zvo_interstitial: true, ...parseLooseQuery(playerVars) } : {});
    }
  }
  return entries;
}

export const responseSteps: readonly ArgumentStep<VideoRecord>[] = [
  readAnnotationsPolicy,
  readResponseTracking,
  readResponseVideoId,
  readInterstitials,
];

/**
 * Reads title, captions, annotations and other descriptions of the video. `merge` is set if the video is already
 * loaded: the arguments then replace only some parts of the stored response.
 */
export function readMetadata(record: VideoRecord, args: PlayerArgs, merge: boolean): void {
  const response = (merge ? mergeResponse(record, args) : record.playerResponse) ?? {};
  runSteps(record, args, [
    () => readAnnotations(record, args, response),
    (_, values) => readArguments(record, values, metadataArguments),
    readTimedTextUrl,
    () => readCaptions(record, args, response),
    () => {
      record.chapterMarkers = response.chapterMarkers ?? record.chapterMarkers;
    },
    readKeywords,
    readIntro,
    updatePlayerArgs,
  ]);
}

function mergeResponse(record: VideoRecord, args: PlayerArgs): PlayerResponse | null {
  const response = findPlayerResponse(args);
  if (!response) return null;
  const stored: Record<string, unknown> = { ...record.playerResponse };
  for (const key of MERGE_KEYS) if (response[key]) stored[key] = response[key];
  record.playerResponse = stored;
  return response;
}

function readAnnotations(record: VideoRecord, args: PlayerArgs, response: PlayerResponse): void {
  const renderer = getAnnotationsRenderer(response);
  const url = renderer ? renderer.invideoUrl : args.iv_invideo_url;
  if (url) record.invideoUrl = applyPageProtocol(String(url));
  if (renderer) {
    record.annotationsAdsOnly = Boolean(renderer.adsOnly);
    record.allowInPlaceSwitch = Boolean(renderer.allowInPlaceSwitch);
  } else {
    record.annotationsAdsOnly = flag(args.iv_ads_only, record.annotationsAdsOnly);
    record.allowInPlaceSwitch = flag(args.iv_allow_in_place_switch, record.allowInPlaceSwitch);
  }
}

/**
 * Reads the address of the captions. If its host is untrusted, uses the page's own host instead, which may have the
 * same captions.
 */
function readTimedTextUrl(record: VideoRecord, args: PlayerArgs): void {
  if (!args.ttsurl) return;
  const given = String(args.ttsurl);
  const url = isTrustedCaptionsUrl(given) ? given : moveUrlToPageHost(given);
  if (isTrustedCaptionsUrl(url, true)) record.timedTextUrl = url;
}

function readCaptions(record: VideoRecord, args: PlayerArgs, response: PlayerResponse): void {
  const renderer = response.captions?.playerCaptionsTracklistRenderer;
  if (renderer) applyCaptionTracklistRenderer(record, renderer);
  else readCaptionArguments(record, args);
}

/**
 * Reads a list such as "zv:stretch=16:9,word". A piece with exactly one "=" is a name with a value. Any other piece is
 * a name alone, and gets the value true.
 */
export function parseKeywords(text: string): Record<string, string | true> {
  const keywords: Record<string, string | true> = {};
  for (const piece of text.split(',')) {
    const parts = piece.split('=');
    if (parts.length === 2) keywords[parts[0]] = parts[1];
    else keywords[piece] = true;
  }
  return keywords;
}

function readKeywords(record: VideoRecord, args: PlayerArgs): void {
  if (args.keywords) record.keywords = parseKeywords(String(args.keywords));
}

function readIntro(record: VideoRecord, args: PlayerArgs): void {
  if (!args.intro_start_ms || !args.intro_end_ms) return;
  record.introStartMs = Number.parseInt(String(args.intro_start_ms), 10);
  record.introEndMs = Number.parseInt(String(args.intro_end_ms), 10);
}

function updatePlayerArgs(record: VideoRecord, args: PlayerArgs): void {
  for (const key of METADATA_KEYS) if (!isAbsent(args[key])) record.playerArgs[key] = args[key];
}

/** Returns the descriptions of the preview images, one for recorded and one for live video. */
function getStoryboardSpecs({ playerResponse, playerArgs }: VideoRecord): [recorded: unknown, live: unknown] {
  const storyboards = playerResponse?.storyboards;
  return storyboards
    ? [storyboards.playerStoryboardSpecRenderer?.spec, storyboards.playerLiveStoryboardSpecRenderer?.spec]
    : [playerArgs.storyboard_spec, playerArgs.live_storyboard_spec];
}

export function getStoryboardFormat(record: VideoRecord): string | null {
  const [recorded, live] = getStoryboardSpecs(record);
  return recorded || live ? String(recorded || live) : null;
}

/**
 * Creates the video's preview images. Returns null if there are none, and for a live video without a manifest: its
 * images are numbered like its segments.
 */
export function createStoryboard(record: VideoRecord): Storyboard | null {
  const [recorded, live] = getStoryboardSpecs(record);
  if (recorded) return new Storyboard(String(recorded), record.lengthSeconds);
  const { manifest } = record;
  const stream = manifest?.getStreamList()[0];
  return live && manifest && stream ? new LiveStoryboard(String(live), manifest.isLive, stream.index) : null;
}
