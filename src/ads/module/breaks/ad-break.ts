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
  /** It has an ad, or there is none for it. */
  loadEnded: [];
  /** The video has stopped for its ad, which is over. */
  adBreakComplete: [];
  /** The video needn't stop for it: its ad shows elsewhere, or has failed to. */
  adBreakSettled: [];
};

/** One opportunity to show an ad: before, in or after the video. Its loaders are tried one after the other. */
export class AdBreak extends EventPublisher<AdBreakEvents> {
  state: 'unloaded' | 'loading' | 'loaded' | 'error' = 'unloaded';
  ad: PlayerAd | null = null;
  /** The video stops for it. A slot for one that is loaded elsewhere counts as such. */
  interruptive = this.isPlaceholder;
  /** False while the viewer follows the ad: the video then waits for them. */
  resumeContentAfter = true;
  /** Its server has kept a place and wants to know whether an ad came. */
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

  /** Comes besides the others. */
  isIndependent(): boolean {
    return this.position.kind === AdBreakKind.Independent;
  }

  get isVisible(): boolean {
    return this.ad?.isVisible ?? true;
  }

  /** Milliseconds of the video. */
  getAdBreakStartMs(): number {
    if (this.isPostroll()) return AFTER_MEDIA_END;
    // A range that lies before the media holds the video back.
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

  /** Starts loading, or goes on with the next loader when one has given up. */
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

  /** The page may still have something to show beside the player. */
  private giveUp(): void {
    if (this.module.adConfig.mpu && !this.isIndependent()) {
      this.setAdBreakAd(new PageMpuAd(this.module));
      return;
    }
    this.module.logger.logAdEvent(AdLogEvent.NoAd, this.addBreakLogFields({}));
    this.reportReservation(false);
    this.endLoading('error');
  }

  /** An ad for the start may turn out to belong some seconds later. */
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

  /** Again: an overlay takes its usual place. */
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

  /** With the video over, an overlay may take the whole picture. */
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
