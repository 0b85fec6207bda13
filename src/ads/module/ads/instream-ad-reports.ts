import {
  hasTimingTick,
  recordCsiTick,
  setCsiInfo,
  startCsiAction,
  tickVideoToAd,
} from '../../../base/logging/latency-timing';
import { PlayerTypes } from '../../../base/values/player-numbers';
import { AdBreakKind } from '../../ad-break-position';
import type { AdsManager } from '../../toolkit/managers/ads-manager';
import { isSurveyAd } from '../../toolkit/model/ad-systems';
import { type AdLogFields, addAdIdsToLogRecord } from '../ad-log';
import type { AdModule } from '../ad-module';
import type { PlayerAd } from './player-ad';

const AD_TO_VIDEO = 'ad_to_video';
const VIDEO_TO_AD = 'video_to_ad';

/** Reports to the service on an ad that plays in place of the video. */
export class InstreamAdReports {
  private readonly adPlayer = this.module.application.players.getOrCreatePlayer(PlayerTypes.Ad);

  constructor(
    private readonly module: AdModule,
    private readonly playerAd: PlayerAd,
    private readonly adsManager: AdsManager,
    private readonly breakKind: number,
  ) {}

  log(event: number, fields: AdLogFields = {}): void {
    this.playerAd.publish('AD_LOGGING_EVENT', event, { ...this.describeAd(), ...fields });
  }

  private describeAd(): AdLogFields {
    const { adPlayer, adsManager } = this;
    const { seeking, videoData } = adPlayer;
    const duration = seeking.getDuration();
    const fields: AdLogFields = {};
    addAdIdsToLogRecord(adsManager.peekCurrentAd(), fields);
    return Object.assign(fields, {
      at: this.playerAd.getAdTypeCode(),
      format: this.getFormatCode(),
      ad_v: videoData.videoId ?? '0',
      ad_cpn: adsManager.getAdCpn(),
      // Leaves out the ad's length if it isn't known yet, because the file hasn't loaded.
      ...(duration > 0 && { ad_len: duration }),
      ad_mt: Math.round(1000 * Math.max(seeking.getCurrentTime(), 0)),
    });
  }

  /** Returns the ad's format code. A suffix marks surveys and skippable ads, unless the ad brings a code of its own. */
  getFormatCode(): string {
    const typeCode = this.playerAd.getAdTypeCode();
    const ad = this.adsManager.peekCurrentAd();
    if (!ad) return typeCode;
    const format = ad.getAdFormat();
    if (format.split('_')[2] === '4') return format;
    if (isSurveyAd(ad)) return `${typeCode}_3`;
    if (!ad.isSkippable()) return typeCode;
    return `${typeCode}_${ad.hasAdSystemAndRequest() ? 1 : 2}`;
  }

  recordStart(): void {
    if (hasTimingTick('_start', VIDEO_TO_AD)) {
      this.describeLatency(VIDEO_TO_AD, this.breakKind !== AdBreakKind.Preroll);
      setCsiInfo('cpn', this.module.contentVideoData.clientPlaybackNonce, VIDEO_TO_AD);
    }
    tickVideoToAd('apbs');
  }

  /** Starts to measure how long it takes until the video plays again. */
  recordEnd(): void {
    startCsiAction(AD_TO_VIDEO, ['pbresume']);
    this.describeLatency(AD_TO_VIDEO);
    recordCsiTick('adc', undefined, AD_TO_VIDEO);
  }

  private describeLatency(action: string, hasBreakKind = true): void {
    const { clientPlaybackNonce, videoId } = this.adPlayer.videoData;
    if (hasBreakKind) setCsiInfo('zv_abt', this.breakKind, action);
    setCsiInfo('ad_cpn', clientPlaybackNonce, action);
    if (videoId) setCsiInfo('ad_docid', videoId, action);
  }
}
