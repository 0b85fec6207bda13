import { getMsSinceLastActivity } from '../../base/dom/user-activity';
import { sendPing } from '../../base/net/pings';
import { addUrlParams } from '../../base/net/query-strings';
import { isSecureUrl } from '../../base/page/service-settings';
import { PlayerTypes } from '../../base/values/player-numbers';
import { AdBreakKind } from '../ad-break-position';
import type { VastAd } from '../toolkit/model/vast-ad';
import type { AdModule } from './ad-module';
import { DELAYED_OVERLAY_SECONDS } from './breaks/ad-slots';

/** Events of ads that can be logged. */
export enum AdLogEvent {
  NoAd = 2,
  /** An overlay, a companion (an ad beside the player) or a shelf of products was shown. */
  Shown = 3,
  Started = 4,
  Completed = 5,
  /** The viewer has closed an overlay. */
  Closed = 6,
  Error = 7,
  Requested = 9,
  ManagerLoaded = 12,
  Skipped = 14,
  Clicked = 15,
  /** The viewer has left the video during the ad. */
  Abandoned = 19,
  OverlayClicked = 100,
  EngagedView = 777,
}

/** Values of the field "ad_error". */
export enum AdLogError {
  Aborted = 13,
  PlayerTooSmall = 14,
  /** The ad isn't shown: its server only wants to know that it could have been shown. */
  Removed = 21,
  /** The toolkit or the ad itself failed. */
  Failed = 32,
}

export type AdLogFields = Record<string, unknown>;

const IMPRESSION_PING = 2;

/** The service's numbers for events. Events without a number aren't reported. */
const eventPings: Readonly<Record<number, number>> = {
  [AdLogEvent.NoAd]: 1,
  [AdLogEvent.Shown]: IMPRESSION_PING,
  [AdLogEvent.Started]: IMPRESSION_PING,
  [AdLogEvent.Completed]: 3,
  [AdLogEvent.Closed]: 4,
  [AdLogEvent.Error]: 5,
  [AdLogEvent.Skipped]: 7,
  [AdLogEvent.Clicked]: 6,
  [AdLogEvent.Abandoned]: 10,
  [AdLogEvent.OverlayClicked]: 6,
  [AdLogEvent.EngagedView]: 8,
};

/** The service's numbers for errors. This player reports only the errors in `AdLogError`. */
const errorPings: Readonly<Record<number, number>> = {
  54: 1,
  12: 2,
  [AdLogError.Aborted]: 3,
  53: 3,
  [AdLogError.PlayerTooSmall]: 4,
  15: 5,
  22: 7,
  52: 7,
  61: 7,
  30: 8,
  [AdLogError.Failed]: 9,
  33: 9,
  51: 10,
  55: 10,
  60: 10,
  90: 10,
  56: 11,
  57: 12,
  58: 13,
};

const MAX_MESSAGE_LENGTH = 50;
const silentErrors = [AdLogError.Removed, 30, 54];
/** The ads toolkit's error code for an answer without an ad. */
const NO_VALID_ADS = 1009;

/** Converts the fields of a log record into parameters of the ping. Other fields aren't sent. */
const pingFields: Record<string, (value: unknown, fields: AdLogFields) => AdLogFields> = {
  trsp: (value) => ({ slot_pos: value }),
  break_type: (value, { sst }) => {
    const hasOffset = value === AdBreakKind.Midroll || value === AdBreakKind.Independent;
    return { ...(hasOffset && { m_pos: sst }), break_type: value };
  },
  ad_len: (value) => ({ ad_len: Math.round(1000 * Number(value)) }),
  ad_error: (value) => ({ error_code: errorPings[Number(value)] ?? 0 }),
  error_code: (value) => ({ vak_error: value, error_msg: value }),
  error_message: (value) => ({ error_msg: value }),
  ad_event: (value) => ({ event: eventPings[Number(value)] }),
  ck_xy: (value) => {
    const [x, y, ...others] = String(value).split('x');
    return y === undefined || others.length ? {} : { i_x: x, i_y: y };
  },
};
for (const name of ['format', 'ad_id', 'ad_v', 'ad_cpn', 'ad_mt', 'aqi', 'ad_sys']) {
  pingFields[name] = (value) => ({ [name]: value });
}

/** Reports to the service what happens to the ads of one video. */
export class AdEventLogger {
  readonly allowedFormats = this.module.adConfig.buildAllowedAdFormats();
  /** Type code of the last ad that was shown, such as "1_2". */
  lastAdType: unknown;

  constructor(private readonly module: AdModule) {}

  logAdEvent(code: number, fields: AdLogFields = {}): void {
    const record: AdLogFields = { ...fields, ad_event: code };
    if (code === AdLogEvent.Shown || code === AdLogEvent.Started) this.lastAdType = record.at;
    if (!eventPings[code] || isSilentError(record)) return;
    if (this.isPutOff(record)) record.break_type = AdBreakKind.Preroll;
    this.send({ ...describeRecord(record), ...this.describeContext(record) });
  }

  logAdError(error: number, fields: AdLogFields = {}): void {
    this.logAdEvent(AdLogEvent.Error, { ...fields, ad_error: error });
  }

  /** Whether an ad for the start of the video was delayed by some seconds. */
  private isPutOff({ at, sst, trsp = '0' }: AdLogFields): boolean {
    if (sst !== DELAYED_OVERLAY_SECONDS) return false;
    const { experiments } = this.module.application.config;
    const countsCompanions = experiments.isEnabled('fix_api_stats_ads_companion_backfill_break_type');
    return at === '2_1' || (at === '2_3' && countsCompanions && trsp !== '0');
  }

  private describeContext({ ad_event, at }: AdLogFields): AdLogFields {
    const { application, api, contentVideoData } = this.module;
    const { clientPlaybackNonce, videoId, isLivePlayback, eventId, adSafetyReason } = contentVideoData;
    const { width, height } = this.module.getPlayerBounds();
    const element = application.players.getPlayerByType(PlayerTypes.Ad)?.getVideoElement();
    const isImpression = eventPings[Number(ad_event)] === IMPRESSION_PING;
    return {
      cpn: clientPlaybackNonce,
      content_v: videoId,
      live: isLivePlayback ? '1' : undefined,
      mt: this.getMediaTime(String(at)),
      ei: eventId,
      lact: getMsSinceLastActivity(),
      vol: Math.round(api.getVolume()),
      vis: api.getVisibilityState(),
      p_w: width,
      p_h: height,
      rt: Date.now(),
      ...(element?.isConnected && { pv_h: element.offsetHeight, pv_w: element.offsetWidth }),
      ...(isImpression && adSafetyReason && { asr: adSafetyReason }),
    };
  }

  /**
   * Returns the media time for the log, in milliseconds. For ads in place of the video, this is the time of their
   * break, for all others the current time of the ad player.
   */
  private getMediaTime(adType: string): number {
    const { application, scheduler } = this.module;
    if (/^\d+_2/.test(adType)) return 1000 * (scheduler?.currentBreak?.position.getAdBreakOffset() ?? 0);
    return Math.round(1000 * application.players.getCurrentTime(PlayerTypes.Ad));
  }

  private send(params: AdLogFields): void {
    const { adConfig, application, contentVideoData } = this.module;
    const fixed = { device: adConfig.adDevice, ns: 1, sdkv: 'h.3.0', ver: '2.0' };
    const url = addUrlParams(`${application.config.baseZvUrl}api/stats/ads`, { ...fixed, ...params });
    const token = contentVideoData.oauthToken || application.config.oauthToken;
    const headers = token && isSecureUrl(url) ? { Authorization: `Bearer ${token}` } : undefined;
    sendPing(url, undefined, false, headers);
  }
}

function isSilentError({ ad_event, ad_error, error_code, ad_id }: AdLogFields): boolean {
  if (ad_event !== AdLogEvent.Error) return false;
  const isNobodysFault = ad_error === AdLogError.Failed && (error_code === NO_VALID_ADS || !ad_id);
  return silentErrors.includes(Number(ad_error)) || isNobodysFault;
}

function describeRecord(record: AdLogFields): AdLogFields {
  const params: AdLogFields = {};
  for (const name of Object.keys(record)) Object.assign(params, pingFields[name]?.(record[name], record));
  return params;
}

/** Adds the ids of the ad and of its wrappers (the answers that led to its ad server), the outermost first. */
export function addAdIdsToLogRecord(ad: VastAd | undefined, record: AdLogFields): void {
  if (!ad) return;
  record.ad_id = ad.getAdIdChain().join(',');
  record.ad_sys = ad.getAdSystemList().join(',');
  const queryId = ad.getViralQueryId();
  if (queryId) record.aqi = queryId;
}

/** Returns the error's code, or its message if it has no code. Only errors of the ads toolkit have one. */
export function describeAdError(error: unknown): AdLogFields {
  const { code, message } = (error ?? {}) as { code?: number; message?: string };
  return code ? { error_code: code } : { error_message: String(message).slice(0, MAX_MESSAGE_LENGTH) };
}
