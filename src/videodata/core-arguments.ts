/*
 * Fills a video record from the player's arguments, in a fixed series of steps. The first step
 * runs the table, where each row computes one field from one argument. The steps after it handle
 * values that combine several arguments or fill several fields, and they build on what is already
 * in the record: the media addresses carry the nonce that the identity step has set, and the start
 * time and the modules depend on flags from the table.
 */
import { addUrlParams } from '../base/net/query-strings';
import { applyPageProtocol } from '../base/net/trusted-urls';
import { getIosVersion } from '../base/page/user-agent';
import { makeClientNonce } from '../base/values/nonces';
import { isMediaSourceAvailable } from '../media/mime-support';
import { getVideoIdFromArgs, isAbsent, type PlayerArgs } from './argument-parsers';
import {
  type ArgumentStep,
  type ArgumentTable,
  flag,
  isOne,
  list,
  number,
  numberIfGiven,
  oneOf,
  readArguments,
  setIfGiven,
  text,
  textIfGiven,
} from './argument-table';
import { ExperimentFlags } from './experiment-flags';
import { getThumbnailsFromArgs, getThumbnailsFromResponse } from './thumbnails';
import type { VideoRecord } from './video-record';
import { latencyClasses } from './video-record-types';

/**
 * Reads a time in seconds. Ignores anything but a finite number, because any other value would make the media element
 * throw.
 */
function seconds<T>(value: unknown, current: T): T | number {
  // NaN stands in for an absent or empty argument, so one check covers these and unreadable texts:
  // "12.5" gives 12.5, while "", "abc" and "Infinity" keep the current value.
  const time = numberIfGiven(value, Number.NaN);
  return Number.isFinite(time) ? time : current;
}

/**
 * Reads only the leading digits, so "90.7" gives 90. An absent value becomes the text "null" or
 * "undefined", which parses to NaN and keeps the field.
 */
function wholeNumber<T>(value: unknown, current: T): T | number {
  const parsed = Number.parseInt(String(value), 10);
  return Number.isNaN(parsed) ? current : parsed;
}

/**
 * The first text that isn't empty wins: once the field has one, later arguments don't replace it.
 */
const firstText = (value: unknown, current: string | undefined) => current || textIfGiven(value, current);

/** Whether media source extensions are switched off, by the value "0". Later values don't switch them on again. */
const isDashRefused = (value: unknown, current: boolean) => current || String(value) === '0';

/** Whether viewers can seek in the live video. iOS before version 5 can't seek in an HLS playlist. */
function canSeekInLive(value: unknown): boolean {
  // The comparison is negated so that a version of NaN would pass it, which `>= 5` would not
  // allow.
  return isOne(value) && (isMediaSourceAvailable() || !(getIosVersion() < 5));
}

/**
 * The argument contains a whole set of flags, of which only one matters here. If it is given, that
 * flag's state replaces the field, even when it is off.
 */
function isSphericalEnabled(flags: unknown, current: boolean): boolean {
  return isAbsent(flags) ? current : new ExperimentFlags('', flags).isEnabled('enable_spherical_quellin');
}

/**
 * Rows run from top to bottom, so the order counts where two fill the same field: with
 * `endSeconds` 30 and `end` 40, the video ends at 40. Only `end` also sets the end of the clip.
 * Rows with `isOne` go back to false when their argument is absent, while those with `flag` or
 * `setIfGiven` keep the field.
 */
export const coreArguments: ArgumentTable<VideoRecord> = [
  ['endSeconds', 'endSeconds', seconds],
  ['end', 'endSeconds', seconds],
  ['end', 'clipEnd', seconds],
  ['delay', 'delaySeconds', seconds],
  ['length_seconds', 'lengthSeconds', seconds],
  ['live_utc_start', 'liveUtcStartSeconds', wholeNumber],

  ['hlsdvr', 'isLiveDvr', canSeekInLive],
  ['livemonitor', 'isLiveMonitor', isOne],
  ['live_playback', 'isLivePlayback', isOne],
  ['is_live_destination', 'isLiveDestination', flag],
  ['live_default_broadcast', 'isLiveDefaultBroadcast', isOne],
  ['is_low_latency_live_stream', 'isLowLatencyLiveStream', isOne],
  ['latency_class', 'latencyClass', oneOf(latencyClasses, 'UNKNOWN')],
  ['live_chunk_readahead', 'liveChunkReadahead', numberIfGiven],
  ['live_start_walltime', 'liveStartWalltime', numberIfGiven],
  ['live_manifest_duration', 'liveManifestDuration', numberIfGiven],
  ['live_experimental_content_id', 'liveExperimentalContentId', number],
  ['sfmp4', 'hasSubfragmentedFmp4', flag],
  ['dfs', 'defraggedFromSubfragments', flag],

  ['list', 'playlistId', text],
  ['ucid', 'channelId', text],
  ['profile_picture', 'profilePicture', firstText],

  ['adaptive_fmts', 'adaptiveFormats', textIfGiven],
  ['url_encoded_fmt_stream_map', 'progressiveFormatMap', textIfGiven],
  ['fmt_list', 'fmtList', textIfGiven],
  ['hls_formats', 'hlsFormats', textIfGiven],
  ['hlsvp', 'hlsvp', textIfGiven],
  ['url_encoded_third_party_media', 'externalMedia', list],
  ['dash', 'dashDisabled', isDashRefused],
  ['ismb', 'initialMaxBitrate', numberIfGiven],
  ['audio_only', 'audioOnly', flag],
  ['aac_high', 'aacHigh', flag],
  ['audio_track_id', 'audioTrackId', text],
  ['relative_loudness', 'relativeLoudness', number],
  ['partial_spherical', 'isPartialSpherical', setIfGiven],
  ['fflags', 'sphericalEnabledByFlags', isSphericalEnabled],

  ['autoplay', 'isAutoplay', setIfGiven],
  ['autonav', 'autonav', setIfGiven],
  ['allow_embed', 'allowEmbed', setIfGiven],
  ['backgroundable', 'backgroundable', setIfGiven],
  ['is_listed', 'isListed', setIfGiven],
  ['is_inline_playback_no_ad', 'isInlinePlaybackNoAd', flag],
  ['is_visualizer_eligible', 'isVisualizerEligible', isOne],
];

function readIdentity(record: VideoRecord, args: PlayerArgs): void {
  // Without an id in the arguments, the record keeps the one it has.
  record.videoId = getVideoIdFromArgs(args) ?? record.videoId;
  // A nonce stays for the life of the record once it is set. Only a record without one takes `cpn`
  // or, if that is absent or empty, a new nonce.
  record.clientPlaybackNonce ||= textIfGiven(args.cpn, '') || makeClientNonce();
  record.isForcedMute = isOne(args.infringe) || isOne(args.muted);
}

/**
 * Must run after `readIdentity`, because both addresses get the record's nonce as a parameter. An
 * absent or empty argument leaves the earlier address in place.
 */
function readMediaAddresses(record: VideoRecord, args: PlayerArgs): void {
  const cpn = record.clientPlaybackNonce;
  if (args.dashmpd) record.dashManifestUrl = addUrlParams(String(args.dashmpd), { cpn });
  if (args.probe_url) record.probeUrl = applyPageProtocol(addUrlParams(String(args.probe_url), { cpn }));
}

/** Reads the start time. Pages may give a negative one, which counts as 0. */
function readStart(record: VideoRecord, args: PlayerArgs): void {
  // A positive start time is kept, so later arguments can't move it. The negated test also lets 0
  // be replaced.
  if (!(record.startSeconds > 0)) {
    // `start` goes before `startSeconds`, which counts only if `start` gives no finite number:
    // "abc" and "12" give 12. Undefined means that neither can be used.
    const start = seconds(args.start, seconds(args.startSeconds, undefined));
    if (start !== undefined) record.startSeconds = record.initialStartSeconds = Math.max(start, 0);
  }
  // Sets the start of the clip, which the progress bar marks. A video that is only resumed at this time is no clip.
  if (!isOne(args.resume) && !record.isLivePlayback)
    record.clipStart = Math.max(seconds(args.start, record.clipStart), 0);
}

/** Adds the thumbnails in the arguments to the known ones. They aren't replaced, because an update may bring none. */
function readThumbnails(record: VideoRecord, args: PlayerArgs): void {
  // This is false or undefined unless the page asks for these thumbnails and the response has
  // them. The arguments are then read instead.
  const thumbnail = isOne(args.corewire_thumbnail) && record.playerResponse?.videoDetails?.thumbnail;
  const found = thumbnail ? getThumbnailsFromResponse(thumbnail.thumbnails) : getThumbnailsFromArgs(args, '');
  // Under a name that both have, the thumbnail just found wins.
  record.thumbnails = { ...record.thumbnails, ...found };
}

/**
 * Adds names to the array that the record already holds. It needs `isVisualizerEligible` from the
 * table, so the table must be read first.
 */
function readModules(record: VideoRecord, args: PlayerArgs): void {
  const isPresent = (name: string) => !isAbsent(args[name]);
  const modules = record.requiredModules;
  // Presence is enough, whatever the value: even an empty text counts as an ad module.
  const hasAdModule = isPresent('ad3_module') || isPresent('ad_module');
  if (hasAdModule) record.adModule = true;

  if (record.isVisualizerEligible) modules.push('visualizer');
  // An ad module alone only marks the record. The module becomes required when `ad_preroll` is
  // also "1".
  if (hasAdModule && isOne(args.ad_preroll)) modules.push('ad');
  if (isPresent('vesko_preroll')) modules.push('vesko');
  readZenicast(record, args);
  if (isPresent('zpc_module')) modules.push('zpc');
  if (isPresent('zpc_clickwrap_module')) modules.push('zpc_clickwrap');
}

/**
 * Two arguments can switch this module on independently: `zenicast_playback` also makes it
 * required, while `zenicast_addrs` only supplies its settings.
 */
function readZenicast(record: VideoRecord, args: PlayerArgs): void {
  if (isOne(args.zenicast_playback)) {
    record.zenicastModule = true;
    record.zenicastConfig.playback = true;
    record.requiredModules.push('zenicast');
  }
  if (isAbsent(args.zenicast_addrs)) return;
  record.zenicastModule = true;
  // The addresses are separated by commas: "a,b" becomes the list "a" and "b".
  record.zenicastConfig.init = { addresses: String(args.zenicast_addrs).split(','), probe: true };
  // The parameters are stored as given, without conversion. They need the `init` object created
  // just above, so they are ignored when there are no addresses.
  if (!isAbsent(args.zenicast_query_params)) {
    record.zenicastConfig.init.applianceQueryParams = args.zenicast_query_params;
  }
}

/** The order matters: later steps use fields that earlier ones have filled. */
export const coreSteps: readonly ArgumentStep<VideoRecord>[] = [
  (record, args) => readArguments(record, args, coreArguments),
  readIdentity,
  readMediaAddresses,
  readStart,
  readThumbnails,
  readModules,
];
