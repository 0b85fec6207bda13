/*
 * Describes how player arguments become fields of a video record. Each table row names an
 * argument, the record field it fills and a reader, which gets the raw value and the field's
 * current value and returns the new one. Returning the current value is how a reader keeps what an
 * earlier pass stored. Arguments that don't fit a row, such as nested objects, have step functions
 * of their own, and furtherSteps puts these after the first table. The metadata table is exported
 * separately and is not part of those steps. Several rows may share an argument or a field:
 * session_data is read in both tables, and tv_list and tracking_list both fill trackingList.
 */
import { parseLooseQuery } from '../base/net/query-strings';
import { isTrustedPromotedVideoUrl } from '../base/net/trusted-urls';
import { isAbsent, type PlayerArgs } from './argument-parsers';
import {
  type ArgumentStep,
  type ArgumentTable,
  asGiven,
  flag,
  isOne,
  list,
  number,
  numberIfGiven,
  oneOf,
  readArguments,
  storedEachPass,
  text,
  textEachPass,
  textIfGiven,
  textOrNull,
} from './argument-table';
import type { VideoRecord } from './video-record';

/**
 * Reads an address that the player pings without the viewer noticing. So only addresses of known ad servers are
 * accepted.
 */
function promotedVideoUrl(value: unknown, current: string | undefined): string | undefined {
  // Passes undefined and not the current value, so that only a newly given address is checked. A
  // refused address leaves the field as it was and does not clear it.
  const url = textIfGiven(value, undefined);
  return url && isTrustedPromotedVideoUrl(url) ? url : current;
}

/**
 * An empty value keeps the current one. Otherwise the parsed parameters replace it as a whole and
 * are not merged with it.
 */
const queryString = <T>(value: unknown, current: T) => (value ? parseLooseQuery(String(value)) : current);
/**
 * The value has to be JSON text: malformed text throws out of the reader. A result that is falsy,
 * such as that of "null", "0" or "false", is stored as null, while an empty value keeps the
 * current one.
 */
const parsedJson = <T>(value: unknown, current: T): T => (value ? JSON.parse(String(value)) || null : current);
/**
 * The first value wins: once the field is set, later passes can't replace it. Only null and
 * undefined count as unset, so a stored empty string stays too.
 */
const firstText = (value: unknown, current: string | undefined) => current ?? text(value, current);

/**
 * Compares as a number, so 1, "1", "1.0" and true all give true. Any other value that is given
 * turns the field off, while an absent one keeps it.
 */
const numberIsOne = (value: unknown, current: boolean) => (isAbsent(value) ? current : Number(value) === 1);

/**
 * Takes only the feature out of the session data, which is itself a query string: "feature=x&a=b"
 * gives "x". A feature that was stored before wins over the new one, and an absent value is parsed
 * as an empty query.
 */
function firstSessionFeature(value: unknown, current: string | undefined): string | undefined {
  return current ?? text(parseLooseQuery(String(value ?? '')).feature, undefined);
}

/**
 * The reader decides what a missing argument does to its field, so choose it with repeated passes
 * over the same record in mind. The two billing and conversion addresses go through
 * promotedVideoUrl, because the player pings them unseen; a plain text reader there would drop the
 * host check.
 */
export const furtherArguments: ArgumentTable<VideoRecord> = [
  // Ads and ad tracking
  ['ad_query_id', 'adQueryId', textOrNull],
  ['encoded_ad_safety_reason', 'adSafetyReason', textOrNull],
  ['agcid', 'agcid', textOrNull],
  ['ad_id', 'adIds', textOrNull],
  ['ad_sys', 'adSystems', textOrNull],
  ['encoded_ad_playback_context', 'encodedAdPlaybackContext', textOrNull],
  ['slot_pos', 'slotPosition', number],
  ['break_type', 'breakType', storedEachPass],
  ['force_ads_url', 'forceAdsUrl', text],
  ['adpings', 'adPings', queryString],
  ['pzv_view_beacon_url', 'pzvViewBeaconUrl', storedEachPass],
  ['pzv_quartile25_beacon_url', 'pzvQuartile25BeaconUrl', storedEachPass],
  ['pzv_quartile50_beacon_url', 'pzvQuartile50BeaconUrl', storedEachPass],
  ['pzv_quartile75_beacon_url', 'pzvQuartile75BeaconUrl', storedEachPass],
  ['pzv_quartile100_beacon_url', 'pzvQuartile100BeaconUrl', storedEachPass],
  ['pzv_billable_url', 'pzvBillableUrl', promotedVideoUrl],
  ['pzv_conv_url', 'pzvConvUrl', promotedVideoUrl],
  ['remarketing_url', 'remarketingUrl', textIfGiven],
  ['ppv_remarketing_url', 'ppvRemarketingUrl', textIfGiven],
  ['is_dni', 'isDni', isOne],
  ['dni_color', 'dniColor', textEachPass('#cc181e')],
  ['paid_content_overlay_duration_ms', 'paidContentOverlayDurationMs', numberIfGiven],
  ['paid_content_overlay_text', 'paidContentOverlayText', textIfGiven],
  ['ptk', 'partnerTrackingToken', storedEachPass],
  ['oid', 'partnerTrackingOid', storedEachPass],
  ['ptchn', 'partnerTrackingChannel', storedEachPass],
  ['pltype', 'partnerTrackingPlayerType', storedEachPass],
  ['idpj', 'idpj', numberIfGiven],
  ['ldpj', 'ldpj', numberIfGiven],

  // Statistics and logging
  ['plid', 'playbackId', storedEachPass],
  ['eventid', 'eventId', storedEachPass],
  ['osid', 'osid', storedEachPass],
  ['vm', 'videoMetadata', storedEachPass],
  ['of', 'ofValue', storedEachPass],
  ['upt', 'uptValue', storedEachPass],
  ['sdetail', 'sdetail', storedEachPass],
  ['session_data', 'sessionFeature', firstSessionFeature],
  ['feature', 'feature', textIfGiven],
  ['referrer', 'referrer', textIfGiven],
  ['itct', 'clickTrackingParams', text],
  ['ctrl', 'ctrlValue', text],
  ['zvr', 'zvrValue', text],
  ['zvrcc', 'zvrccValue', storedEachPass],
  ['ssrt', 'ssrtFlag', flag],
  ['csn', 'clientScreenNonce', text],
  ['root_ve_type', 'rootVeType', number],
  ['qoe_cat', 'qoeCategory', text],
  ['reload_count', 'reloadCount', number],
  ['reload_reason', 'reloadReason', text],
  ['utpsa', 'utpsa', flag],
  ['noiba', 'noiba', flag],
  ['vnd', 'vnd', number],
  ['is_fling', 'isFling', numberIsOne],
  ['partnerid', 'partnerId', numberIfGiven],
  ['player_params', 'playerParams', textIfGiven],
  ['internal_ip_override', 'internalIpOverride', text],
  ['kids_age_up_mode', 'kidsAgeUpMode', number],
  ['upg_content_filter_mode', 'contentFilterMode', flag],
  ['nubrel_location_info', 'nubrelLocationInfo', asGiven],
  ['nubrel_partner_opt_out', 'nubrelPartnerOptOut', textIfGiven],

  // Credentials and tokens
  ['authkey', 'authKey', storedEachPass],
  ['authuser', 'authUser', storedEachPass],
  ['revocable_unlisted_token', 'revocableUnlistedToken', storedEachPass],
  ['two_stage_token', 'twoStageToken', textIfGiven],
  ['vss_credentials_token', 'vssCredentialsToken', text],
  ['vss_credentials_token_type', 'vssCredentialsTokenType', text],
  ['vvt', 'vvtToken', text],
  ['cyc', 'cycToken', textOrNull],
  ['tkn', 'tknToken', textOrNull],

  // Captions, cameras, paid content
  ['cc_load_policy', 'ccLoadPolicy', oneOf([1, 2, 3])],
  ['cc_lang_pref', 'ccLangPref', firstText],
  ['multifeed_metadata_list', 'multifeedMetadataList', list],
  ['zpc_offer_button_formatted_text', 'zpcOfferButtonFormattedText', parsedJson],

  // Second screen, live viewer metric pings
  ['qrx', 'isQrxPlayback', flag],
  ['qrx_control_mode', 'qrxControlMode', numberIfGiven],
  ['qrx_environment', 'qrxEnvironment', text],
  ['enable_vemmet', 'enableVemmet', flag],
  ['enable_vemmet_before_playback', 'enableVemmetBeforePlayback', flag],
];

/** Descriptions of the video. An update can replace them while the video plays. */
export const metadataArguments: ArgumentTable<VideoRecord> = [
  ['cta_conversion_urls', 'ctaConversionUrls', asGiven],
  ['is_pharma', 'isPharma', flag],
  ['author', 'author', text],
  ['cc_asr', 'hasAsrCaptions', flag],
  ['channel_path', 'channelPath', text],
  ['cpn', 'clientPlaybackNonce', textIfGiven],
  ['subscribed', 'subscribed', flag],
  ['view_count', 'viewCount', number],
  ['short_view_count_text', 'shortViewCount', text],
  ['title', 'title', text],
  ['subtitle', 'subtitle', text],
  ['expanded_title', 'expandedTitle', text],
  ['expanded_subtitle', 'expandedSubtitle', text],
  ['aria_label', 'ariaLabel', text],
  ['zpc_preview', 'zpcPreview', text],
  ['zpc_origin', 'zpcOrigin', text],
  ['paygated', 'paygated', flag],
  ['requires_purchase', 'requiresPurchase', flag],
  ['rvs', 'suggestions', list],
  ['cco', 'contentCheckOk', isOne],
  ['rco', 'racyCheckOk', isOne],
  ['oauth_token', 'oauthToken', text],
  ['visitor_data', 'visitorData', text],
  ['session_data', 'sessionData', queryString],
  ['endscreen_autoplay_session_data', 'endscreenAutoplaySessionData', queryString],
  ['endscreen_ad_tracking_data', 'endscreenAdTrackingData', text],
  ['wait_for_vast_info_cards_xml', 'waitForVastInfoCardsXml', flag],
  ['suppress_creator_endscreen', 'suppressCreatorEndscreen', flag],
  ['is_paxon_action', 'isPaxonAction', flag],
  ['wpid', 'wpid', text],
  ['tv_list', 'trackingList', text],
  ['tracking_list', 'trackingList', text],
];

/**
 * Reads the five addresses from one nested object, which a table row can't do as it fills a single
 * field.
 */
function readMastheadUrls(record: VideoRecord, args: PlayerArgs): void {
  const urls = args.video_masthead_ad_quartile_urls as Record<string, string | undefined> | null | undefined;
  // Without the object all five fields stay. With it all five are overwritten, so an address that
  // it lacks becomes undefined even if an earlier pass had set it.
  if (!urls) return;
  record.mastheadQuartile0Url = urls.quartile_0_url;
  record.mastheadQuartile25Url = urls.quartile_25_url;
  record.mastheadQuartile50Url = urls.quartile_50_url;
  record.mastheadQuartile75Url = urls.quartile_75_url;
  record.mastheadQuartile100Url = urls.quartile_100_url;
}

/**
 * Changes the record's conversionParams object in place, so parameters that these arguments don't
 * name keep their values. The argument names serve as the parameter names unchanged.
 */
function readConversionParams(record: VideoRecord, args: PlayerArgs): void {
  const params = record.conversionParams;
  // Copies values as given, without conversion, and skips falsy ones. An empty uid therefore keeps
  // the earlier uid, but the text "0" is truthy and is copied.
  for (const name of ['baseUrl', 'uid', 'oeid', 'ieid', 'ppe', 'engaged', 'subscribed']) {
    if (args[name]) params[name] = args[name];
  }
  // These two are stored as booleans, so the test is for absence and not for truth. With the test
  // of the loop above, a flag given as false would be skipped and could never be turned off again.
  for (const name of ['focEnabled', 'rmktEnabled']) {
    if (!isAbsent(args[name])) params[name] = isOne(args[name]);
  }
}

/**
 * All steps take the same record and arguments and write to separate fields. The first is wrapped
 * in a function to bind its table, since readArguments needs a third parameter that a step is not
 * given.
 */
export const furtherSteps: readonly ArgumentStep<VideoRecord>[] = [
  (record, args) => readArguments(record, args, furtherArguments),
  readMastheadUrls,
  readConversionParams,
];
