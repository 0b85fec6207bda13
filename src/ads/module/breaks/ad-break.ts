import { EventPublisher } from '../../../base/events/event-publisher';
import { AFTER_MEDIA_END, BEFORE_MEDIA_START, MEDIA_START } from '../../../player/cues/cue-range';
import { AdBreakKind, type AdBreakPosition } from '../../ad-break-position';
import type { AdsManager } from '../../toolkit/managers/ads-manager';
import { AdLogError, AdLogEvent, type AdLogFields, describeAdError } from '../ad-log';
import type { AdModule } from '../ad-module';
import { PageMpuAd } from '../ads/page-mpu-ad';
import type { PlayerAd } from '../ads/player-ad';
import { type AdLoaderSpec, createAdLoader } from '../loaders/ad-loader-specs';
import { INSTREAM_TYPES } from '../loaders/ad-request-type';

type AdBreakEvents = {
  /** Loading has ended, with or without an ad. */
  loadEnded: [];
  /** The video was stopped for the ad, which is now over. */
  adBreakComplete: [];
  /** An ad that doesn't stop the video is now shown, or has failed. */
  adBreakSettled: [];
};

/**
 * One opportunity to show an ad: before, in or after the video. Its loaders, one for each ad server, are tried one
 * after the other.
 */
export class AdBreak extends EventPublisher<AdBreakEvents> {
  state: 'unloaded' | 'loading' | 'loaded' | 'error' = 'unloaded';
  ad: PlayerAd | null = null;
  /** True if the video stops for this break. Also true for a placeholder, whose ad isn't known yet. */
  interruptive = this.isPlaceholder;
  /** False if the viewer has clicked on the ad and left. The video then stays paused after the ad. */
  resumeContentAfter = true;
  /** The manager of an ad that isn't shown: its server only wants to know whether another ad has filled the break. */
  reservationManager: AdsManager | undefined;
  isShown = false;
  private readonly remainingSpecs = this.loaderSpecs.slice();

  constructor(
    private readonly module: AdModule,
    public id: number,
    public position: AdBreakPosition,
    readonly loaderSpecs: readonly AdLoaderSpec[],
    readonly isPlaceholder = false,
  ) {
    super();
  }

  isPreroll(): boolean {
    return this.position.kind === AdBreakKind.Preroll;
  }

  isPostroll(): boolean {
    return this.position.kind === AdBreakKind.Postroll;
  }

  /** Whether the break is shown in addition to other breaks. */
  isIndependent(): boolean {
    return this.position.kind === AdBreakKind.Independent;
  }

  get isVisible(): boolean {
    return this.ad?.isVisible ?? true;
  }

  /** Returns the break's start in milliseconds of the video. */
  getAdBreakStartMs(): number {
    if (this.isPostroll()) return AFTER_MEDIA_END;
    // A range before the start of the media keeps the video from starting.
    if (this.isPreroll()) return this.interruptive ? BEFORE_MEDIA_START : MEDIA_START;
    return 1000 * this.position.getAdBreakOffset();
  }

  addBreakLogFields(fields: AdLogFields): AdLogFields {
    return Object.assign(fields, {
      break_type: this.position.kind,
      sst: this.position.getAdBreakOffset(),
      sidx: 0,
    });
  }

  // Loading

  /** Tries the first loader. Each loader that finds no ad calls this again, to try the next one. */
  loadAdBreak(): void {
    if (this.isDisposed()) return;
    this.state = 'loading';
    if (this.isPreroll() && !this.remainingSpecs.some(({ requestType }) => requestType & INSTREAM_TYPES)) {
      this.module.releaseAdPlaybackHold();
    }
    const spec = this.remainingSpecs.shift();
    if (this.isPlaceholder) this.endLoading('loaded');
    else if (spec) this.tryLoader(spec);
    else this.giveUp();
  }

  private tryLoader(spec: AdLoaderSpec): void {
    if (this.isPreroll()) this.module.timings.markLoaderAttempt();
    const loader = createAdLoader(spec, this, this.module);
    if (loader) this.registerDisposable(loader).load();
    else this.loadAdBreak();
  }

  /** Called if no loader has found an ad. The page may still fill the slot beside the player. */
  private giveUp(): void {
    if (this.module.adConfig.mpu && !this.isIndependent()) {
      this.setAdBreakAd(new PageMpuAd(this.module));
      return;
    }
    this.module.logger.logAdEvent(AdLogEvent.NoAd, this.addBreakLogFields({}));
    this.reportReservation(false);
    this.endLoading('error');
  }

  /**
   * Ends loading with this ad. `position`: when the ad is really shown. An overlay for the start comes some seconds
   * later.
   */
  setAdBreakAd(ad: PlayerAd, position = this.position): void {
    this.ad = this.registerDisposable(ad);
    this.position = position;
    this.interruptive = ad.isInterruptive();
    if (this.id === 0) this.module.timings.infos.at = ad.getAdTypeCode();
    this.endLoading('loaded');
  }

  private endLoading(state: 'loaded' | 'error'): void {
    this.state = state;
    this.publish('loadEnded');
  }

  // Showing

  /** Shows the ad. If it is an overlay that is already shown, it returns to its normal size. */
  show(): void {
    const { ad, isShown, module } = this;
    if (isShown) ad?.setSizeMode('normal');
    if (!ad || isShown) return;
    this.isShown = true;
    if (this.interruptive) module.timings.mark('bs');
    ad.subscribe('AD_LOGGING_EVENT', (code, fields) => module.logger.logAdEvent(code, this.addBreakLogFields(fields)));
    ad.subscribe('select', () => {
      this.resumeContentAfter = false;
    });
    ad.subscribe('resume', () => {
      this.resumeContentAfter = true;
    });
    ad.subscribe('adEnd', () => {
      module.onAdSeen();
      this.publish('adBreakComplete');
    });
    ad.subscribe('adSettled', () => this.publish('adBreakSettled'));
    ad.subscribe('adError', (error) => this.onAdError(error));
    ad.show();
    this.reportReservation(true);
  }

  /** Called after the video's end: an overlay may then fill the whole player. */
  expand(): void {
    if (this.isShown) this.ad?.setSizeMode('fullscreen');
  }

  private onAdError(error: unknown): void {
    if (error) {
      this.module.logger.logAdError(AdLogError.Failed, this.addBreakLogFields(describeAdError(error)));
    }
    this.publish(this.interruptive ? 'adBreakComplete' : 'adBreakSettled');
  }

  private reportReservation(isFilled: boolean): void {
    this.reservationManager?.pingAdUrls({ FILLED_OPPORTUNITY: Number(isFilled) });
    this.reservationManager?.dispose();
    this.reservationManager = undefined;
  }

  protected override releaseResources(): void {
    this.reservationManager?.dispose();
    super.releaseResources();
  }
}
