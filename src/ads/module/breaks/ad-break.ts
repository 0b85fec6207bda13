import { EventPublisher } from '../../../base/events/event-publisher';
import { AFTER_MEDIA_END, BEFORE_MEDIA_START, MEDIA_START } from '../../../player/cues/cue-range';
import { AdBreakKind, type AdBreakPosition } from '../../ad-break-position';
import { AdLogEvent, type AdLogFields } from '../ad-log';
import type { AdModule } from '../ad-module';
import type { PlayerAd } from '../ads/player-ad';
import type { AdLoaderSpec } from '../loaders/ad-loader-specs';
import { INSTREAM_TYPES } from '../loaders/ad-request-type';

type AdBreakEvents = {
  /** It has an ad, or there is none for it. */
  loadEnded: [adBreak: AdBreak];
  /** Its ad is over. */
  adBreakComplete: [adBreak: AdBreak];
};

/** One opportunity to show an ad: before, in or after the video. Its loaders are tried one after the other. */
export class AdBreak extends EventPublisher<AdBreakEvents> {
  state: 'unloaded' | 'loading' | 'loaded' | 'error' = 'unloaded';
  ad: PlayerAd | null = null;
  /** False once the viewer has followed the ad: the video then waits for them. */
  resumeContentAfter = true;

  constructor(
    private readonly module: AdModule,
    readonly id: number,
    readonly position: AdBreakPosition,
    private readonly loaderSpecs: AdLoaderSpec[],
  ) {
    super();
  }

  isPreroll(): boolean {
    return this.position.kind === AdBreakKind.Preroll;
  }

  isPostroll(): boolean {
    return this.position.kind === AdBreakKind.Postroll;
  }

  /** Milliseconds of the video. */
  getAdBreakStartMs(): number {
    if (this.isPostroll()) return AFTER_MEDIA_END;
    // A range that lies before the media holds the video back.
    if (this.isPreroll()) return this.ad ? BEFORE_MEDIA_START : MEDIA_START;
    return 1000 * this.position.getAdBreakOffset();
  }

  addBreakLogFields(fields: AdLogFields): AdLogFields {
    return Object.assign(fields, {
      break_type: this.position.kind,
      sst: this.position.getAdBreakOffset(),
      sidx: 0,
    });
  }

  /** Starts loading, or goes on with the next loader when one has given up. */
  loadAdBreak(): void {
    if (this.isDisposed()) return;
    this.state = 'loading';
    if (this.isPreroll() && !this.loaderSpecs.some(({ requestType }) => requestType & INSTREAM_TYPES)) {
      this.module.releaseAdPlaybackHold();
    }
    const spec = this.loaderSpecs.shift();
    if (spec) {
      if (this.isPreroll()) this.module.timings.markLoaderAttempt();
      this.registerDisposable(spec.create(this, this.module)).load();
      return;
    }
    this.module.logger.logAdEvent(AdLogEvent.NoAd, this.addBreakLogFields({}));
    this.state = 'error';
    this.publish('loadEnded', this);
  }

  setAdBreakAd(ad: PlayerAd): void {
    this.ad = this.registerDisposable(ad);
    if (this.id === 0) this.module.timings.infos.at = ad.getAdTypeCode();
    this.state = 'loaded';
    this.publish('loadEnded', this);
  }

  show(): void {
    const { ad, module } = this;
    if (!ad) return;
    module.timings.mark('bs');
    ad.subscribe('AD_LOGGING_EVENT', (code, fields) => module.logger.logAdEvent(code, this.addBreakLogFields(fields)));
    ad.subscribe('select', () => {
      this.resumeContentAfter = false;
    });
    ad.subscribe('adEnd', () => {
      module.sendMidrollTimePing();
      this.publish('adBreakComplete', this);
    });
    ad.show();
  }
}
