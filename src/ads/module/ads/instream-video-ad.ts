import { DomListenerGroup } from '../../../base/dom/dom-listener-group';
import { addElementClasses } from '../../../base/dom/element-classes';
import { EventDispatcher, ListenerGroup } from '../../../base/events/event-dispatcher';
import { PlayerTypes } from '../../../player/app/player-numbers';
import type { PlayerStateChange } from '../../../player/state/player-state';
import { adErrors, createAdPlayError } from '../../toolkit/core/ad-errors';
import type { AdsManager } from '../../toolkit/managers/ads-manager';
import type { AdsManagerEvents } from '../../toolkit/managers/ads-manager-events';
import { AdLogError, AdLogEvent, type AdLogFields, describeAdError } from '../ad-log';
import type { AdModule } from '../ad-module';
import { setPageCompanion } from '../page-companions';
import { InstreamAdMetadata } from './instream-ad-metadata';
import { InstreamAdReports } from './instream-ad-reports';
import { PausableTimeout } from './pausable-timeout';
import { AdType, announceAd, describeClick, PlayerAd } from './player-ad';
import { showVantorCompanion } from './vantor-companion';

/** Milliseconds for which an ad may wait for its media in all. */
const BUFFER_LIMIT = 15_000;

type ManagerHandlers = { readonly [Type in keyof AdsManagerEvents]?: (event: AdsManagerEvents[Type]) => void };

/**
 * Ads that play in place of the video. The toolkit's manager plays them, one after the other, and decides what follows one
 * that ends or fails; this tells the player and the service how that goes.
 */
export class InstreamVideoAd extends PlayerAd {
  private isShown = false;
  private isPlaying = false;
  // Of the ad that plays
  private started = false;
  private isSkipped = false;
  private isAbandoned = false;
  /** Its end, or its failure, was told. */
  private isOver = false;
  /** Where the viewer has clicked last. */
  private lastClick: MouseEvent | null = null;
  private readonly adPlayer = this.module.application.players.getOrCreatePlayer(PlayerTypes.Ad);
  private readonly reports = new InstreamAdReports(this.module, this.adsManager, this.breakKind);
  private readonly metadata = new InstreamAdMetadata(this.module, this.adsManager, () => this.adSystem);
  private readonly managerEvents = this.registerDisposable(new ListenerGroup(this));
  private readonly domEvents = this.registerDisposable(new DomListenerGroup(this));
  private bufferTimeout = this.createBufferTimeout();

  private readonly managerHandlers: ManagerHandlers = {
    loaded: () => this.onNextAd(),
    start: () => this.onStart(),
    pause: () => this.setPlaying(false),
    complete: () => this.finish(AdLogEvent.Completed, 'onAdComplete'),
    skip: () => this.finish(AdLogEvent.Skipped, 'onAdSkip'),
    click: () => this.onClick(),
    engagedview: () => this.log(AdLogEvent.EngagedView),
    MUTE_AD: () => this.onMuted(),
    skippableStateChanged: () => this.onSkippable(),
    // Without an ad, a schedule tells of a break's source.
    log: (event) => event.getAd() && this.reportFailure(event.data),
    adError: ({ error }) => this.fail(error),
    allAdsCompleted: () => this.onManagerEnd(),
    zuvioChannelMetadata: () => this.metadata.tellChannel(),
    'zv-show-toast': (event) => this.module.raiseApiEvent('onZvShowToast', (event as { data?: unknown }).data),
    companionInitialized: (event) => this.onCompanionInitialized(event),
    ...(this.module.isVantorWatchPlayer() && {
      zuvioVantorCompanionShow: (event) => showVantorCompanion(this.module, event.getAd()),
      zuvioVantorCompanionHide: () => this.module.updateVantorCompanion({}),
    }),
  };

  constructor(
    private readonly module: AdModule,
    adSystem: number,
    private readonly adsManager: AdsManager,
    /** Where in the video it comes. */
    private readonly breakKind: number,
    /** The manager plays a whole schedule, and others start and end it. */
    private readonly isManaged = false,
  ) {
    super(adSystem, AdType.Instream);
  }

  show(): void {
    const { adPlayer, adsManager, metadata, module } = this;
    const { application, adsContainer } = module;
    this.isShown = true;
    setPageCompanion();
    if (module.isVantorWatchPlayer()) module.updateVantorCompanion({});
    addElementClasses(application.rootView.element, ['ad-showing', 'ad-interrupting']);
    application.players.setPresentingPlayer(PlayerTypes.Ad);
    adPlayer.subscribe('statechange', this.onAdPlayerState, this);
    adPlayer.subscribe('internalAbandon', this.abandon, this);
    adPlayer.subscribe('internalvideodatachange', metadata.onVideoDataChange, metadata);
    module.subscribe('control_play', this.resume, this);
    module.subscribe('control_pause', this.pause, this);
    module.subscribe('control_toggle_play_pause', this.togglePlayPause, this);
    this.domEvents.listen(adsContainer.adContainer, 'mouseup', (event: MouseEvent) => {
      this.lastClick = event;
    });
    metadata.tellAdInfoIcon();
    try {
      for (const type of Object.keys(this.managerHandlers) as (keyof AdsManagerEvents)[]) {
        this.managerEvents.listen(adsManager, type, this.managerHandlers[type] as (event: unknown) => void);
      }
      if (adsManager.isDisposed()) throw new Error('The ad has failed before its break.');
      if (!this.isManaged) adsManager.start();
    } catch (error) {
      this.fail(error);
    }
  }

  private createBufferTimeout(): PausableTimeout {
    const limit = getBufferLimit(this.module);
    return this.registerDisposable(new PausableTimeout(() => this.onBufferLimit(limit), limit));
  }

  private onNextAd(): void {
    // Nobody tells when one fails in a schedule.
    if (this.started) this.end();
    this.isOver = this.isSkipped = this.isAbandoned = false;
    this.bufferTimeout.dispose();
    this.bufferTimeout = this.createBufferTimeout();
  }

  // Playing

  private resume(): void {
    this.adsManager.resume();
    // Else the manager tells when it starts.
    if (this.started) this.setPlaying(true);
  }

  private pause(): void {
    this.adsManager.pause();
    this.setPlaying(false);
  }

  private togglePlayPause(): void {
    if (this.isPlaying) this.pause();
    else this.resume();
  }

  private setPlaying(isPlaying: boolean): void {
    if (this.isPlaying === isPlaying) return;
    this.isPlaying = isPlaying;
    this.module.setAdState(isPlaying ? 1 : 2);
  }

  private onStart(): void {
    if (!this.started) this.onFirstStart();
    this.setPlaying(true);
  }

  private onFirstStart(): void {
    this.started = true;
    this.log(AdLogEvent.Started);
    this.module.setAdStarted(true);
    this.suppressNativeControls(true);
    this.reports.recordStart();
    announceAd(this.module, 'ADS_INSTREAM_FIRST_PLAY');
  }

  /** The ad has controls of its own. */
  private suppressNativeControls(isSuppressed: boolean): void {
    const { adConfig, application } = this.module;
    const { config, rootView } = application;
    if (!adConfig.useVideoAdUi || config.controlsMode !== '3') return;
    rootView.nativeControlsSuppressed = isSuppressed;
    rootView.updateNativeControls();
  }

  /** Whoever can skip needs no limit. */
  private onSkippable(): void {
    const { experiments } = this.module.application.config;
    if (experiments.isEnabled('html5_ad_no_buffer_abort_after_skippable')) this.bufferTimeout.dispose();
    announceAd(this.module, 'ADS_INSTREAM_SKIPPABLE');
  }

  private onClick(): void {
    this.log(AdLogEvent.Clicked, describeClick(this.module, this.lastClick));
    this.adsManager.pause();
    this.publish('select');
  }

  private onAdPlayerState({ state }: PlayerStateChange): void {
    if (state.isBuffering()) this.bufferTimeout.start();
    else this.bufferTimeout.pause();
    if (!state.isError() || this.isOver) return;
    const cause = this.module.toolkit.errors.getAdVideoErrorText();
    this.adsManager.failCurrentAd(createAdPlayError(adErrors.videoPlay, undefined, cause));
  }

  /** The service knows such an ad as aborted, its own servers as one whose file didn't come in time. */
  private onBufferLimit(limit: number): void {
    this.reportAbort();
    this.adsManager.failCurrentAd(createAdPlayError(adErrors.mediaLoadTimeout, undefined, limit / 1000));
  }

  private onCompanionInitialized(event: AdsManagerEvents['companionInitialized']): void {
    if (event.data instanceof EventDispatcher) this.publish('adCompanionInitialized', event.getAd(), event.data);
  }

  // The end

  /** The viewer leaves, if not for ever: the ad may still go on. */
  override abandon(): void {
    if (!this.started || this.isOver || this.isAbandoned) return;
    this.isAbandoned = true;
    this.adsManager.abandon();
    this.log(AdLogEvent.Abandoned);
    this.suppressNativeControls(false);
  }

  private finish(event: number, apiEvent: 'onAdComplete' | 'onAdSkip'): void {
    if (this.isOver) return;
    this.isSkipped = event === AdLogEvent.Skipped;
    this.log(event);
    if (this.module.application.config.isTrustedEmbedder) this.module.raiseApiEvent(apiEvent);
    this.reports.recordEnd();
    this.end();
    this.publish('adEnd');
  }

  /** A schedule goes on with the next ad by itself. */
  private onMuted(): void {
    this.reportAbort();
    if (!this.isManaged) this.publish('adEnd');
  }

  private reportAbort(): void {
    if (this.isOver) return;
    this.log(AdLogEvent.Error, { ad_error: AdLogError.Aborted });
    this.reports.recordEnd();
    this.end();
  }

  private reportFailure(error: unknown): void {
    if (this.isOver) return;
    this.log(AdLogEvent.Error, { ad_error: AdLogError.Failed, ...describeAdError(error) });
    this.end();
  }

  /** No other ad follows. */
  private fail(error: unknown): void {
    if (this.isOver) {
      this.publish('adEnd');
      return;
    }
    this.reportFailure(error);
    const { experiments } = this.module.application.config;
    if (experiments.isEnabled('html5_ad_error_releases')) this.adPlayer.playback.stopVideo();
    else this.adPlayer.playback.endPlayback();
    this.publish('adError', error);
  }

  /** Whatever was told before: programs, for instance, may stop without a word. */
  private onManagerEnd(): void {
    if (this.isManaged) return;
    if (this.started) this.end();
    this.publish('adEnd');
  }

  private end(): void {
    const { module, started } = this;
    this.isOver = true;
    this.started = this.isPlaying = false;
    module.setAdState(0);
    // Nobody has heard of an ad that never started.
    if (started) module.setAdStarted(false);
    this.suppressNativeControls(false);
  }

  private log(event: number, fields: AdLogFields = {}): void {
    this.publish('AD_LOGGING_EVENT', event, { ...this.reports.describeAd(this.getAdTypeCode()), ...fields });
  }

  override getAdFormatCode(): string {
    return this.reports.getFormatCode(this.getAdTypeCode());
  }

  override getDisplayState(): Record<string, unknown> {
    const skippable = this.adsManager.peekCurrentAd()?.isSkippable() ?? false;
    return { adFormat: this.adType, adSkipped: this.isSkipped, hasVideoStarted: this.started, skippable };
  }

  protected override releaseResources(): void {
    const { adPlayer, metadata, module } = this;
    if (this.started) this.end();
    adPlayer.unsubscribe('statechange', this.onAdPlayerState, this);
    adPlayer.unsubscribe('internalAbandon', this.abandon, this);
    adPlayer.unsubscribe('internalvideodatachange', metadata.onVideoDataChange, metadata);
    module.unsubscribe('control_play', this.resume, this);
    module.unsubscribe('control_pause', this.pause, this);
    module.unsubscribe('control_toggle_play_pause', this.togglePlayPause, this);
    this.managerEvents.dispose();
    if (!this.isManaged) this.adsManager.destroy();
    // Another ad may be on the screen.
    if (this.isShown) module.restoreAfterAd();
    super.releaseResources();
  }
}

function getBufferLimit({ application }: AdModule): number {
  const { experiments } = application.config;
  return experiments.isEnabled('use_variable_buffer_timeout')
    ? experiments.getNumber('variable_buffer_timeout_ms')
    : BUFFER_LIMIT;
}
