import { DomListenerGroup } from '../../../base/dom/dom-listener-group';
import { addElementClasses } from '../../../base/dom/element-classes';
import { ListenerGroup } from '../../../base/events/event-dispatcher';
import {
  hasTimingTick,
  recordCsiTick,
  setCsiInfo,
  startCsiAction,
  tickVideoToAd,
} from '../../../base/logging/latency-timing';
import { getMessage } from '../../../base/page/message-table';
import { OneShotTimer } from '../../../base/timing/timers';
import { PlayerTypes } from '../../../player/app/player-numbers';
import type { PlayerStateChange } from '../../../player/state/player-state';
import { addAdIdsToLogRecord } from '../../ad-log-record';
import type { AdErrorEvent } from '../../toolkit/core/ad-errors';
import type { VideoAdsManager } from '../../toolkit/managers/video-ads-manager';
import { AdLogError, AdLogEvent, type AdLogFields, describeAdError } from '../ad-log';
import type { AdModule } from '../ad-module';
import { PausableTimeout } from './pausable-timeout';
import { AdType, PlayerAd } from './player-ad';

/** Milliseconds for which an ad may wait for its media in all. */
const BUFFER_LIMIT = 15_000;
const AD_TO_VIDEO = 'ad_to_video';
const VIDEO_TO_AD = 'video_to_ad';

/** An ad that plays in place of the video. The toolkit's manager plays it; this tells the player how that goes. */
export class InstreamVideoAd extends PlayerAd {
  private isShown = false;
  private started = false;
  private isSkipped = false;
  /** Its end may be told in several ways. */
  private isOver = false;
  /** Where the viewer has clicked last. */
  private lastClick: MouseEvent | null = null;
  private readonly adPlayer = this.module.application.players.getOrCreatePlayer(PlayerTypes.Ad);
  private readonly managerEvents = this.registerDisposable(new ListenerGroup(this));
  private readonly domEvents = this.registerDisposable(new DomListenerGroup(this));
  private readonly bufferTimeout = this.registerDisposable(
    new PausableTimeout(() => this.abort(), getBufferLimit(this.module)),
  );

  private readonly failTimer = this.registerDisposable(
    new OneShotTimer(() => this.fail(new Error('Video player error.'))),
  );

  private readonly managerHandlers: Readonly<Record<string, (event: AdErrorEvent) => void>> = {
    start: () => this.onStart(),
    complete: () => this.finish(AdLogEvent.Completed, 'onAdComplete'),
    skip: () => this.finish(AdLogEvent.Skipped, 'onAdSkip'),
    click: () => this.onClick(),
    engagedview: () => this.log(AdLogEvent.EngagedView),
    skippableStateChanged: () => this.onSkippable(),
    adError: ({ error }) => this.fail(error),
  };

  constructor(
    private readonly module: AdModule,
    adSystem: number,
    private readonly adsManager: VideoAdsManager,
  ) {
    super(adSystem, AdType.Instream);
  }

  show(): void {
    const { application, adsContainer } = this.module;
    this.isShown = true;
    addElementClasses(application.rootView.element, ['ad-showing', 'ad-interrupting']);
    application.players.setPresentingPlayer(PlayerTypes.Ad);
    this.adPlayer.subscribe('statechange', this.onAdPlayerState, this);
    this.adPlayer.subscribe('internalAbandon', this.abandon, this);
    this.module.subscribe('control_play', this.resume, this);
    this.module.subscribe('control_pause', this.pause, this);
    this.domEvents.listen(adsContainer.adContainer, 'mouseup', (event: MouseEvent) => {
      this.lastClick = event;
    });
    try {
      for (const type of Object.keys(this.managerHandlers)) {
        this.managerEvents.listen(this.adsManager, type, this.managerHandlers[type]);
      }
      this.adsManager.start();
    } catch (error) {
      this.fail(error);
    }
  }

  private resume(): void {
    this.adsManager.resume();
  }

  private pause(): void {
    this.adsManager.pause();
  }

  private onStart(): void {
    if (this.started) return;
    this.started = true;
    this.log(AdLogEvent.Started);
    this.module.setAdStarted(true);
    if (hasTimingTick('_start', VIDEO_TO_AD)) {
      this.describeLatency(VIDEO_TO_AD);
      setCsiInfo('cpn', this.module.contentVideoData.clientPlaybackNonce, VIDEO_TO_AD);
    }
    tickVideoToAd('apbs');
    this.announce('ADS_INSTREAM_FIRST_PLAY');
  }

  /** Whoever can skip needs no limit. */
  private onSkippable(): void {
    const { experiments } = this.module.application.config;
    if (experiments.isEnabled('html5_ad_no_buffer_abort_after_skippable')) this.bufferTimeout.dispose();
    this.announce('ADS_INSTREAM_SKIPPABLE');
  }

  /** Screen readers say what the page has a text for. */
  private announce(key: string): void {
    const text = getMessage(key);
    if (text) this.module.raiseApiEvent('onAdAnnounce', text);
  }

  private onClick(): void {
    const { left, top } = this.module.getPlayerBounds();
    const click = this.lastClick;
    this.log(
      AdLogEvent.Clicked,
      click ? { ck_xy: `${Math.round(click.pageX - left)}x${Math.round(click.pageY - top)}` } : {},
    );
    this.adsManager.pause();
    this.publish('select');
  }

  /** The toolkit hears only of the end of an ad that can't be played. */
  private onAdPlayerState({ state }: PlayerStateChange): void {
    if (state.isBuffering()) this.bufferTimeout.start();
    else this.bufferTimeout.pause();
    if (!state.isError() || this.isOver) return;
    this.adPlayer.playback.endPlayback();
    // Once the toolkit has heard of it and told the ad's servers, it fails the ad itself.
    this.failTimer.start();
  }

  // The end

  /** The viewer leaves, if not for ever: the ad may still go on. */
  abandon(): void {
    if (!this.started || this.isOver) return;
    this.adsManager.abandon();
    this.log(AdLogEvent.Abandoned);
  }

  private finish(event: number, apiEvent: 'onAdComplete' | 'onAdSkip'): void {
    if (this.isOver) return;
    this.isSkipped = event === AdLogEvent.Skipped;
    this.log(event);
    if (this.module.application.config.isTrustedEmbedder) this.module.raiseApiEvent(apiEvent);
    this.end();
    this.publish('adEnd');
  }

  private abort(): void {
    if (this.isOver) return;
    this.log(AdLogEvent.Error, { ad_error: AdLogError.Aborted });
    this.end();
    this.publish('adEnd');
  }

  private fail(error: unknown): void {
    if (this.isOver) return;
    this.log(AdLogEvent.Error, { ad_error: AdLogError.Failed, ...describeAdError(error) });
    this.end();
    this.publish('adEnd');
  }

  private end(): void {
    this.isOver = true;
    this.recordEnd();
    this.module.setAdStarted(false);
  }

  /** From here the way back to the video is measured. */
  private recordEnd(): void {
    startCsiAction(AD_TO_VIDEO, ['pbresume']);
    this.describeLatency(AD_TO_VIDEO);
    recordCsiTick('adc', undefined, AD_TO_VIDEO);
  }

  private describeLatency(action: string): void {
    const { clientPlaybackNonce, videoId } = this.adPlayer.videoData;
    setCsiInfo('zv_abt', this.adsManager.getCurrentAd().getBreakType(), action);
    setCsiInfo('ad_cpn', clientPlaybackNonce, action);
    if (videoId) setCsiInfo('ad_docid', videoId, action);
  }

  // Reports

  private log(event: number, fields: AdLogFields = {}): void {
    this.publish('AD_LOGGING_EVENT', event, { ...this.describe(), ...fields });
  }

  private describe(): AdLogFields {
    const { seeking, videoData } = this.adPlayer;
    const fields: AdLogFields = {};
    addAdIdsToLogRecord(this.adsManager.getCurrentAd(), fields);
    return Object.assign(fields, {
      at: this.getAdTypeCode(),
      format: this.getAdFormatCode(),
      ad_v: videoData.videoId ?? '0',
      ad_cpn: this.adsManager.getAdCpn(),
      ad_len: seeking.getDuration() || undefined,
      ad_mt: Math.round(1000 * seeking.getCurrentTime()),
    });
  }

  private getAdFormatCode(): string {
    return this.adsManager.getCurrentAd().isSkippable() ? `${this.getAdTypeCode()}_1` : this.getAdTypeCode();
  }

  getDisplayState(): Record<string, unknown> {
    const skippable = this.adsManager.getCurrentAd().isSkippable();
    return { adFormat: this.adType, adSkipped: this.isSkipped, hasVideoStarted: this.started, skippable };
  }

  protected override releaseResources(): void {
    this.adPlayer.unsubscribe('statechange', this.onAdPlayerState, this);
    this.adPlayer.unsubscribe('internalAbandon', this.abandon, this);
    this.module.unsubscribe('control_play', this.resume, this);
    this.module.unsubscribe('control_pause', this.pause, this);
    this.managerEvents.dispose();
    this.adsManager.destroy();
    // Another ad may be on the screen.
    if (this.isShown) this.module.restoreAfterAd();
    super.releaseResources();
  }
}

function getBufferLimit({ application }: AdModule): number {
  const { experiments } = application.config;
  return experiments.isEnabled('use_variable_buffer_timeout')
    ? experiments.getNumber('variable_buffer_timeout_ms')
    : BUFFER_LIMIT;
}
