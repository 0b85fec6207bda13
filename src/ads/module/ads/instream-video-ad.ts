import { DomListenerGroup } from '../../../base/dom/dom-listener-group';
import { addElementClasses } from '../../../base/dom/element-classes';
import type { EventDispatcher } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { PlayerTypes } from '../../../base/values/player-numbers';
import { type PlayerStateChange, StateFlag } from '../../../player/state/player-state';
import type { AdsManager } from '../../toolkit/managers/ads-manager';
import { isLargeContextualNonLinear } from '../../toolkit/model/ad-systems';
import { AdLogEvent } from '../ad-log';
import type { AdModule } from '../ad-module';
import type { WatchedAd } from '../ad-watch';
import { handleManagerEvents, type ManagerHandlers } from '../manager-handlers';
import { setPageCompanion } from '../page-companions';
import { InstreamAdMetadata } from './instream-ad-metadata';
import { InstreamAdReports } from './instream-ad-reports';
import { InstreamAdRun } from './instream-ad-run';
import { AdType, describeClick, PlayerAd } from './player-ad';
import { showVantorCompanion } from './vantor-companion';

/**
 * Shows the ads that play in place of the video. The toolkit's manager plays them one after the other, and decides what
 * follows if one ends or fails.
 */
export class InstreamVideoAd extends PlayerAd implements WatchedAd {
  private isShown = false;
  /** The viewer's last click on the ad. */
  private lastClick: MouseEvent | null = null;
  private readonly adPlayer = this.module.application.players.getOrCreatePlayer(PlayerTypes.Ad);
  private readonly reports = new InstreamAdReports(this.module, this, this.adsManager, this.breakKind);
  private readonly metadata = new InstreamAdMetadata(this.module, this.adsManager, () => this.adSystem);
  private readonly managerEvents = this.registerDisposable(new ListenerGroup(this));
  private readonly domEvents = this.registerDisposable(new DomListenerGroup(this));
  /** The ad that plays at the moment. */
  private run = this.createRun();

  private readonly managerHandlers: ManagerHandlers = {
    loaded: () => this.onNextAd(),
    start: () => this.onStart(),
    resume: () => this.onResumed(),
    pause: () => this.onPaused(),
    complete: () => this.finish(false),
    skip: () => this.finish(true),
    userClose: () => this.onPictureClosed(),
    click: () => this.onClick(),
    engagedview: () => this.reports.log(AdLogEvent.EngagedView),
    MUTE_AD: () => this.onMuted(),
    skippableStateChanged: () => this.run.onSkippable(),
    // Events without an ad are ignored: in a schedule, they report an ad server that had none.
    log: (event) => event.getAd() && this.run.fail(event.data),
    adError: ({ error }) => this.fail(error),
    zuvioChannelMetadata: () => this.metadata.tellChannel(),
    'zv-show-toast': (event) => this.module.raiseApiEvent('onZvShowToast', (event as { data?: unknown }).data),
    // In a schedule, `AdsController` handles these events.
    ...(!this.isScheduled && {
      allAdsCompleted: () => this.onManagerEnd(),
      // If an interactive ad turns into an overlay, it no longer stops the video, and counts as over.
      linearChanged: (event) => event.getAd()?.isLinear() || this.onManagerEnd(),
      companionInitialized: ({ data }) => this.module.onCompanionInitialized(data as EventDispatcher),
    }),
    ...(this.module.isVantorWatchPlayer() && {
      zuvioVantorCompanionShow: (event) => showVantorCompanion(this.module, event.getAd()),
      zuvioVantorCompanionHide: () => this.module.updateVantorCompanion({}),
    }),
  };

  constructor(
    private readonly module: AdModule,
    adSystem: number,
    private readonly adsManager: AdsManager,
    /** Whether the ad comes before, in or after the video. */
    private readonly breakKind: number,
    /** True if `adsManager` plays the video's whole ad schedule. `AdsController` then starts and ends the manager. */
    private readonly isScheduled = false,
  ) {
    super(adSystem, AdType.Instream);
  }

  show(): void {
    const { adPlayer, adsManager, metadata, module } = this;
    const { application, adsContainer } = module;
    this.isShown = true;
    module.watch.ad = this;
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
      handleManagerEvents(this.managerEvents, adsManager, this.managerHandlers);
      if (adsManager.isDisposed()) throw new Error('The ad has failed before its break.');
      if (!this.isScheduled) adsManager.start();
    } catch (error) {
      this.fail(error);
    }
  }

  private createRun(): InstreamAdRun {
    return new InstreamAdRun(this.module, this.adsManager, this.reports);
  }

  private onNextAd(): void {
    this.run.dispose();
    this.run = this.createRun();
  }

  private onStart(): void {
    const { adsManager, module, run } = this;
    const ad = adsManager.peekCurrentAd();
    // A large picture also appears while the viewer has paused. The pause then outlasts it.
    if (!ad || !isLargeContextualNonLinear(ad)) module.isPaused = false;
    run.start();
    if (module.isPaused) run.setPlaying(false);
  }

  /** Called when the ad plays again after a pause. If the ad hasn't started yet, `onStart` reports that it plays. */
  private onResumed(): void {
    this.module.isPaused = false;
    this.publish('resume');
    if (this.run.isRunning) this.run.setPlaying(true);
  }

  private onPaused(): void {
    this.module.isPaused = true;
    this.run.setPlaying(false);
  }

  // What the viewer does

  private resume(): void {
    // Cleared before `resume()`: while `isPaused` is true, an ad that hasn't started yet stays paused.
    this.module.isPaused = false;
    this.adsManager.resume();
    this.onResumed();
  }

  private pause(): void {
    this.adsManager.pause();
    this.onPaused();
  }

  private togglePlayPause(): void {
    if (this.run.isPlaying) this.pause();
    else this.resume();
  }

  /**
   * Called when an ad that is a large picture closes, by itself or because the viewer skips it. If the viewer skips it,
   * the video goes on even after a pause.
   */
  private onPictureClosed(): void {
    if (this.module.adsContainer.coverPicture()) this.module.isPaused = false;
  }

  private onClick(): void {
    this.reports.log(AdLogEvent.Clicked, describeClick(this.module, this.lastClick));
    this.adsManager.pause();
    this.publish('select');
  }

  override abandon(): void {
    this.run.abandon();
  }

  private onAdPlayerState({ state }: PlayerStateChange): void {
    this.run.onPlayerState(state);
  }

  // Called by `AdWatch`

  getSignsOfLife(): string | undefined {
    const { adPlayer, adsManager, module } = this;
    const ad = adsManager.peekCurrentAd();
    if (!ad) return undefined;
    const loaded = module.application.players.getPlayerLoadedFraction(PlayerTypes.Ad);
    // Ads that are pictures have no playback time. The countdown in their text shows that they still run.
    const text = module.adsContainer.element.textContent;
    return [ad.instanceId, adPlayer.states.state.flags, adsManager.getCurrentTime(), loaded, text].join();
  }

  giveUp(): boolean {
    const ad = this.adsManager.peekCurrentAd();
    this.run.giveUp();
    return this.adsManager.peekCurrentAd() !== ad;
  }

  // The end

  private finish(isSkipped: boolean): void {
    if (this.run.isOver) return;
    // If the viewer skips a paused ad or answers a survey, the video goes on. If a paused ad's file has reached its
    // end, the pause stays.
    if (isSkipped || !this.adPlayer.states.state.hasStateFlag(StateFlag.Ended)) this.module.isPaused = false;
    if (isSkipped) {
      this.module.adsContainer.coverPicture();
      this.publish('resume');
    }
    this.run.finish(isSkipped);
    this.publish('adEnd');
  }

  /** Ends an ad that the viewer no longer wants to see ("mute"). A schedule goes on with the next ad by itself. */
  private onMuted(): void {
    this.module.isPaused = false;
    this.run.abort();
    if (!this.isScheduled) this.publish('adEnd');
  }

  /** Handles an error after which no other ad follows. */
  private fail(error: unknown): void {
    if (this.run.isOver) {
      this.publish('adEnd');
      return;
    }
    this.run.fail(error);
    const { experiments } = this.module.application.config;
    if (experiments.isEnabled('html5_ad_error_releases')) this.adPlayer.playback.stopVideo();
    else this.adPlayer.playback.endPlayback();
    this.publish('adError', error);
  }

  /** Ends the ad when its manager ends. Interactive ads, for instance, may stop without any other event. */
  private onManagerEnd(): void {
    this.run.dispose();
    this.publish('adEnd');
  }

  override getAdFormatCode(): string {
    return this.reports.getFormatCode();
  }

  override getDisplayState(): Record<string, unknown> {
    const { isRunning, isSkipped } = this.run;
    const skippable = this.adsManager.peekCurrentAd()?.isSkippable() ?? false;
    return { adFormat: this.adType, adSkipped: isSkipped, hasVideoStarted: isRunning, skippable };
  }

  protected override releaseResources(): void {
    const { adPlayer, metadata, module } = this;
    this.run.dispose();
    adPlayer.unsubscribe('statechange', this.onAdPlayerState, this);
    adPlayer.unsubscribe('internalAbandon', this.abandon, this);
    adPlayer.unsubscribe('internalvideodatachange', metadata.onVideoDataChange, metadata);
    module.unsubscribe('control_play', this.resume, this);
    module.unsubscribe('control_pause', this.pause, this);
    module.unsubscribe('control_toggle_play_pause', this.togglePlayPause, this);
    this.managerEvents.dispose();
    if (!this.isScheduled) this.adsManager.destroy();
    if (module.watch.ad === this) module.watch.ad = undefined;
    // If this ad was never shown, the ad on the screen is another one, and stays.
    if (this.isShown) module.restoreAfterAd();
    super.releaseResources();
  }
}
