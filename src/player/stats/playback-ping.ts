import { getMsSinceLastActivity } from '../../base/dom/user-activity';
import { type PingCallback, sendLastPing, sendPing, whenOnline } from '../../base/net/pings';
import { addUrlParams } from '../../base/net/query-strings';
import { isPageHttps } from '../../base/net/request-headers';
import { type RequestOptions, sendAjaxRequest, sendLastRequest } from '../../base/net/requests';
import type { PlayerConfig } from '../../videodata/player-config';
import type { VideoData } from '../../videodata/video-data';
import { CLIENT_BUILD, getFormatItags, getIdentityHeaders, getLiveKind } from './report-identity';
import type { PlaybackStatsOptions } from './stats-context';
import type { WatchTimeSegment } from './watch-time';

export type PingKind = 'watchtime' | 'playback' | 'delayplay' | 'engage';

export type PingParams = Record<string, string>;

/** Formats a number with three decimals at most, and without zeros at the end. */
export function formatPingNumber(value = Number.NaN): string {
  return String(Number(value.toFixed(3)));
}

export function joinFormattedNumbers(values: readonly number[]): string {
  return values.map((value) => formatPingNumber(value)).join(',');
}

/** Reports one moment of a playback to the statistics service. The caller fills in the values. */
export class PlaybackPing {
  readonly url: string;
  /** The position in seconds. */
  mediaTime?: number;
  duration?: number;
  /** For live streams: when the service received the part at `mediaTime`, minus `mediaTime`. Both are in seconds. */
  liveIngestionOffset = 0;
  /**
   * When the ping was created, in seconds of the playback's statistics clock. The next two fields use this clock, too.
   */
  statsTime?: number;
  /** When the next ping about the watched time will be sent. */
  nextPingTime?: number;
  /** When this ping about the watched time was due. */
  dueTime?: number;
  segments: readonly WatchTimeSegment[] = [];
  /** Whether this is the playback's last ping about the watched time. */
  isFinal = false;
  engageType?: string | number;
  readonly msSinceActivity = getMsSinceLastActivity();
  private sent = false;

  constructor(
    readonly videoData: VideoData,
    readonly config: PlayerConfig,
    readonly kind: PingKind,
    readonly options: PlaybackStatsOptions,
  ) {
    this.url = `//${config.statsHost}/api/stats/${kind}`;
  }

  buildPingParams(): PingParams {
    const params: PingParams = {};
    addParams(params, this, leadingParams);
    Object.assign(params, this.config.clientInfo);
    addParams(params, this, furtherParams);
    if (isPageHttps()) addParams(params, this, credentialParams);
    return params;
  }

  /**
   * Returns options with headers that identify the viewer. Returns null if there are none, because a plain ping is
   * enough then.
   */
  buildPingAuthOptions(onDone?: PingCallback): RequestOptions | null {
    const headers = getIdentityHeaders(this.videoData, this.config);
    return headers && { headers, withCredentials: true, onComplete: () => onDone?.() };
  }

  /** Sends the ping, but only once. With `isLast`, the ping arrives even if the page ends right now. */
  send(onDone?: PingCallback, isLast = this.isFinal): void {
    if (this.sent) return;
    this.sent = true;
    const url = addUrlParams(this.url, this.buildPingParams());
    sendRequest(url, this.buildPingAuthOptions(onDone), onDone, isLast);
  }
}

/** Sends a ping of the kind "engage" whose parameters were created earlier. `getStatsTime` returns seconds. */
export function sendPreparedPing(
  url: string,
  params: PingParams,
  options: RequestOptions | null,
  getStatsTime: () => number,
): void {
  const current = { ...params, cmt: params.len, lact: '0', rt: formatPingNumber(getStatsTime()) };
  sendRequest(addUrlParams(url, current), options);
}

function sendRequest(url: string, options: RequestOptions | null, onDone?: PingCallback, isLast?: boolean): void {
  whenOnline(() => {
    if (options) (isLast ? sendLastRequest : sendAjaxRequest)(url, options);
    else if (isLast) sendLastPing(url);
    else sendPing(url, onDone);
  });
}

/** Returns the value of one parameter. If the value is missing or empty, the ping is sent without this parameter. */
type ParamReader = (ping: PlaybackPing) => string | number | null | undefined;
type ParamTable = readonly (readonly [name: string, read: ParamReader])[];

function addParams(params: PingParams, ping: PlaybackPing, table: ParamTable): void {
  for (const [name, read] of table) {
    const value = read(ping);
    if (value !== undefined && value !== null && value !== '') params[name] = String(value);
  }
}

const isWatchTime = ({ kind }: PlaybackPing) => kind === 'watchtime';
const isPlaybackOrDelay = ({ kind }: PlaybackPing) => kind === 'playback' || kind === 'delayplay';
const oneIf = (condition: unknown) => (condition ? '1' : undefined);
const numberIfSet = (value: number | undefined) => (value === undefined ? undefined : formatPingNumber(value));

/**
 * Creates a reader that joins one number of each segment. If all these numbers are equal to `usual`, the ping is sent
 * without the parameter.
 */
function readSegments(read: (segment: WatchTimeSegment) => number, usual?: number): ParamReader {
  return ({ segments }) => {
    const values = segments.map(read);
    return values.every((value) => value === usual) ? undefined : joinFormattedNumbers(values);
  };
}

const readVolumes = readSegments(({ volume }) => volume);

function readCaptionLanguages({ segments }: PlaybackPing): string | undefined {
  const languages = segments.map(({ captionLanguage }) => captionLanguage);
  return languages.some((language) => language !== '-') ? languages.join(',') : undefined;
}

function readAudioTracks({ segments }: PlaybackPing): string | undefined {
  const ids = segments.map(({ audioTrackId }) => audioTrackId);
  return ids.some(Boolean) ? ids.join(',') : undefined;
}

function readViewer({ config: { userAge, userGender } }: PlaybackPing): string | undefined {
  return userAge !== undefined && userGender ? userGender + userAge : undefined;
}

/** Limits the parameters of the table to pings for which `isIncluded` returns true. */
function only(isIncluded: (ping: PlaybackPing) => boolean, table: ParamTable): ParamTable {
  return table.map(([name, read]) => [name, (ping) => (isIncluded(ping) ? read(ping) : undefined)] as const);
}

const leadingParams: ParamTable = [
  ['ns', ({ config }) => config.statsNamespace],
  ['el', ({ videoData, config }) => videoData.getPageType(config)],
  ['cpn', ({ videoData }) => videoData.clientPlaybackNonce],
  ['docid', ({ videoData }) => videoData.videoId],
  ['ver', () => 2],
  ['referrer', ({ videoData }) => videoData.referrer],
  ['cmt', ({ mediaTime }) => formatPingNumber(mediaTime)],
  ['plid', ({ videoData }) => videoData.playbackId],
  ['ei', ({ videoData }) => videoData.eventId],
  ['fmt', ({ videoData }) => getFormatItags(videoData).fmt],
  ['fs', ({ options }) => (options.fs ? '1' : '0')],
  ['rt', ({ statsTime }) => formatPingNumber(statsTime)],
  ['of', ({ videoData }) => videoData.ofValue],
  ['adformat', ({ videoData }) => videoData.adFormat],
  ['content_v', ({ videoData, config }) => videoData.getContentVideoIdForAd(config)],
  ['euri', ({ config }) => config.embedUrl],
  ['lact', ({ msSinceActivity }) => msSinceActivity],
  ['live', ({ videoData }) => getLiveKind(videoData)],
  ['cl', () => CLIENT_BUILD],
  ['mos', (ping) => (isWatchTime(ping) ? undefined : ping.options.mos)],
  ['osid', ({ videoData }) => videoData.osid],
  ['state', (ping) => (isWatchTime(ping) ? String(ping.options.state) : undefined)],
  ['vm', ({ videoData }) => videoData.videoMetadata],
  ['volume', (ping) => (isWatchTime(ping) ? readVolumes(ping) : ping.options.volume)],
  ['aqi', ({ videoData }) => videoData.adQueryId],
  ['subscribed', ({ videoData }) => oneIf(videoData.subscribed)],
];

const furtherParams: ParamTable = [
  ['autonav', ({ videoData, options }) => oneIf(videoData.autonav || options.autonav)],
  ['autoplay', ({ videoData, config }) => oneIf(videoData.isAutoplayPlayback(config))],
  ['dni', ({ videoData }) => oneIf(videoData.isDni)],
  ['final', ({ isFinal }) => oneIf(isFinal)],
  ['splay', ({ videoData }) => oneIf(videoData.startedByApi)],
  ['delay', ({ videoData }) => videoData.delaySeconds || undefined],
  ['hl', ({ config }) => config.interfaceLanguage],
  ['cr', ({ config }) => config.region],
  ['uga', readViewer],
  ['len', ({ videoData, duration }) => (videoData.isLivePlayback ? undefined : formatPingNumber(duration))],
  ['fexp', (ping) => (isWatchTime(ping) ? undefined : ping.config.experiments.experimentIds.join(','))],
  ['rtn', ({ nextPingTime }) => numberIfSet(nextPingTime)],
  ['feature', ({ videoData }) => videoData.sessionFeature || videoData.feature],
  ['list', ({ videoData }) => videoData.trackingList || videoData.playlistId],
  ['ctrl', ({ videoData }) => videoData.ctrlValue],
  ['zvr', ({ videoData }) => videoData.zvrValue],
  ['ssrt', ({ videoData }) => oneIf(videoData.ssrtFlag)],
  ['afmt', ({ videoData }) => getFormatItags(videoData).afmt],
  ['lio', ({ liveIngestionOffset }) => numberIfSet(liveIngestionOffset || undefined)],
  ...only(isWatchTime, [
    ['idpj', ({ videoData }) => videoData.idpj],
    ['ldpj', ({ videoData }) => videoData.ldpj],
    ['rti', ({ dueTime }) => numberIfSet(dueTime || undefined)],
    ['muted', readSegments(({ muted }) => Number(muted))],
    ['st', readSegments(({ startTime }) => startTime)],
    ['et', readSegments(({ endTime }) => endTime)],
    ['rate', readSegments(({ playbackRate }) => playbackRate, 1)],
  ]),
  ['at', (ping) => (isWatchTime(ping) ? undefined : ping.options.at)],
  ...only(isPlaybackOrDelay, [
    ['tst', ({ videoData }) => videoData.twoStageToken],
    ['size', ({ options }) => options.size],
    ['inview', ({ options }) => numberIfSet(options.inview || undefined)],
  ]),
  ['vis', readSegments(({ visibilityState }) => visibilityState, 0)],
  ['conn', readSegments(({ connectionType }) => connectionType, 0)],
  ['blo', readSegments(({ blackout }) => blackout, 0)],
  ['cc', readCaptionLanguages],
  ['au', (ping) => (ping.kind === 'playback' ? undefined : readAudioTracks(ping))],
  ['au_d', (ping) => (ping.kind === 'playback' ? readAudioTracks(ping) : undefined)],
  ['etype', ({ kind, engageType }) => (kind === 'engage' ? engageType || 0 : undefined)],
  ['uoo', ({ videoData }) => videoData.nubrelPartnerOptOut],
  ['upt', ({ videoData }) => videoData.uptValue],
  ['wpid', ({ videoData }) => videoData.wpid],
  ['ddc', ({ config }) => oneIf(config.experiments.isEnabled('vss_retire_stats_cache'))],
];

/** Parameters that are never sent from an insecure page. */
const credentialParams: ParamTable = only(
  ({ videoData }) => Boolean(videoData.vssCredentialsToken),
  [
    ['ctt', ({ videoData }) => videoData.vssCredentialsToken],
    ['cttype', ({ videoData }) => videoData.vssCredentialsTokenType],
    ['qrx_environment', ({ videoData }) => videoData.qrxEnvironment],
  ],
);
