import { addElementClasses, removeElementClasses } from '../../base/dom/element-classes';
import type { EventDispatcher } from '../../base/events/event-dispatcher';
import { logError } from '../../base/logging/error-log';
import { hasTimingTick } from '../../base/logging/latency-timing';
import { sendPing } from '../../base/net/pings';
import { setGuardedTimeout } from '../../base/timing/timers';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { MediaElement } from '../../media/element/media-element';
import type { PlayerModuleApi } from '../../player/api/module-api';
import type { ApplicationContext, Rect } from '../../player/app/application-context';
import type { PlayerEvent, PlayerEventMap } from '../../player/app/player-event-map';
import type { CueRange } from '../../player/cues/cue-range';
import type { AdModule as PlayerAdModule } from '../../player/modules/module-types';
import {
  addPlayerCueRanges,
  releasePlaybackHold,
  removeCueRangeNamespace,
  removePlayerCueRanges,
} from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { PlayerModule } from '../../player/modules/player-module';
import { StateFlag } from '../../player/state/player-state';
import { Layer } from '../../player/view/layers';
import type { VideoData } from '../../videodata/video-data';
import { getMessageField, UxPart } from '../toolkit/ui/ad-ui-config';
import { AdConfig } from './ad-config';
import { AdNotificationCountdown } from './ad-countdown';
import { AdEventLogger } from './ad-log';
import { getAdOptionNames, readAdOption } from './ad-options';
import { AdTimings } from './ad-timings';
import { AdToolkit } from './ad-toolkit';
import { AdWatch } from './ad-watch';
import { AdBreakScheduler } from './breaks/ad-break-scheduler';
import { AD_NAMESPACE } from './breaks/ad-cue-range';
import { DueRanges } from './breaks/due-ranges';
import { LiveAdBreakScheduler } from './breaks/live-scheduler';
import { PreloadingAdBreakScheduler } from './breaks/preloading-scheduler';
import { CompanionEngageTracker, keepCompanionData } from './companion-engagement';
import { resetPageCompanions } from './page-companions';
import { AdsController } from './schedule/ads-controller';
import { VideoAdsContainer } from './video-ads-container';

/** This module's name in the list of modules for which playback waits. */
const MODULE_KEY = 'ad';

/** Events of the player that the module passes on to the ads. */
const republishedEvents = [
  'beginseeking',
  'endseeking',
  'resize',
  'presentingplayerstatechange',
  'webglsettingschanged',
] as const;

/** Shows the ads before, in and after a video. The ads control the player only through this class. */
export class AdModule extends PlayerModule implements PlayerAdModule {
  created = false;
  // The following fields are set anew for each video.
  adConfig!: AdConfig;
  logger!: AdEventLogger;
  timings!: AdTimings;
  contentVideoData!: VideoData;
  /** Plays the ad breaks whose times are in the video's arguments. */
  scheduler: AdBreakScheduler | null = null;
  /** Plays the video's ad schedule (VMAP), if it has one. Such a video has no `scheduler`. */
  controller: AdsController | null = null;
  private playerEvents!: PlayerListeners;
  /** Reports clicks on companions, the ads beside the player, for the last ad that had any. */
  private companionTracker: CompanionEngageTracker | undefined;

  readonly adsContainer = this.registerDisposable(new VideoAdsContainer(this.application.config));
  /** Requests and plays the ads. Stays the same when the video changes. */
  readonly toolkit = this.registerDisposable(new AdToolkit(this));

  /** -1 before the first ad, 1 during an ad, 0 after it. */
  private adState = -1;
  /** The state that is being reported to the host right now. The toolkit gets the same event, and must ignore it. */
  private echoedState: number | undefined;
  private isTimePingSent = false;
  /** Id of the video in which the viewer last saw an ad. Undefined before the first ad. */
  private lastAdVideoId: string | undefined;
  /** Breaks up to this time (in milliseconds) have had their ads, and don't return if the player reloads the video. */
  seenUntil = -1;
  /** True if the viewer has paused. Ads that come meanwhile stay paused, and so does the video after them. */
  isPaused = false;
  /** True while the video is stopped for an ad. */
  isInterrupted = false;
  readonly watch = this.registerDisposable(new AdWatch(this));
  private isGivingUp = false;
  /** Reads the video's current time and duration. */
  readonly content = describeContent(this.application);

  constructor(
    readonly application: ApplicationContext,
    api: PlayerModuleApi,
  ) {
    super(api);
    const { config, rootView } = application;
    if (['enable_midroll_notify', 'enable_postroll_notify'].some((flag) => config.experiments.isEnabled(flag))) {
      const countdown = this.registerDisposable(new AdNotificationCountdown(api));
      rootView.insertIntoPlayerLayer(countdown.element, Layer.Overlay);
    }
    rootView.insertIntoPlayerLayer(this.adsContainer.element, Layer.Overlay);
  }

  get adsLoader() {
    return this.toolkit.adsLoader;
  }

  get displayContainer() {
    return this.toolkit.displayContainer;
  }

  override shouldUnloadOnVideoChange(): boolean {
    return false;
  }

  // Start and end of a video's ads

  create(): void {
    const { application, api } = this;
    this.created = true;
    this.playerEvents = new PlayerListeners(api);
    this.contentVideoData = application.players.getMainVideoData();
    this.adConfig = new AdConfig(application.config, this.contentVideoData.playerArgs);
    this.timings = new AdTimings(application.modules);
    this.timings.mark('i');
    this.logger = new AdEventLogger(this);
    this.timings.reportInfo('allowed', this.logger.allowedFormats);
    this.isTimePingSent = false;
    const { reloadCount, videoId } = this.contentVideoData;
    if (!reloadCount) this.lastAdVideoId = undefined;
    if (reloadCount && videoId === this.lastAdVideoId) this.noteSeenTime();
    else this.seenUntil = -1;
    this.toolkit.startSession();
    addElementClasses(application.rootView.element, ['ad-created']);

    for (const event of republishedEvents) this.playerEvents.listen(event, (...args) => this.publish(event, ...args));
    const dueRanges = new DueRanges(application.players, this.playerEvents, (range) => {
      this.breakPlayer?.onCueRangeEnter(range);
    });
    this.playerEvents.listen('crn_ad', (range) => dueRanges.enter(range));
    this.playerEvents.listen('applicationplayerstatechange', () => this.watch.start());
    this.playerEvents.listen('crx_ad', (range) => this.breakPlayer?.onCueRangeExit(range));
    if (this.isVantorWatchPlayer()) keepCompanionData(this.playerEvents);
    if (!this.startSchedule()) {
      this.scheduler = this.createAdBreakScheduler();
      this.timings.mark('bd');
      this.scheduler.startAdBreakLoading();
    }
  }

  get breakPlayer() {
    return this.controller ?? this.scheduler;
  }

  /**
   * Starts the video's ad schedule. Returns false if there is none, or if it can't be read. `scheduler` then plays the
   * ads.
   */
  private startSchedule(): boolean {
    const { forcedAd, vmap } = this.adConfig;
    if (!vmap || forcedAd) return false;
    try {
      this.controller = new AdsController(this);
      this.controller.load(vmap);
      return true;
    } catch (error) {
      logError(error);
      this.controller?.dispose();
      this.controller = null;
      return false;
    }
  }

  private createAdBreakScheduler(): AdBreakScheduler {
    const { isLiveStream, midrollPrefetchSize } = this.adConfig;
    if (isLiveStream) return new LiveAdBreakScheduler(this);
    return midrollPrefetchSize > 0 ? new PreloadingAdBreakScheduler(this) : new AdBreakScheduler(this);
  }

  destroy(): void {
    if (!this.created) return;
    const { config, rootView } = this.application;
    this.playerEvents.dispose();
    this.watch.stop();
    this.isGivingUp = true;
    try {
      this.breakPlayer?.dispose();
    } finally {
      this.isGivingUp = false;
    }
    this.scheduler = this.controller = null;
    this.companionTracker?.dispose();
    this.companionTracker = undefined;
    resetPageCompanions();
    if (!config.experiments.isEnabled('disable_new_pause_state3')) removeCueRangeNamespace(this.api, AD_NAMESPACE);
    this.isPaused = this.isInterrupted = false;
    this.restoreAfterAd();
    // Set only after `restoreAfterAd`, which brings the video back: if `created` were already false then, the player
    // would start the ads again.
    this.created = false;
    removeElementClasses(rootView.element, ['ad-created']);
  }

  // Cue ranges

  addAdCueRanges(ranges: CueRange[]): void {
    addPlayerCueRanges(this.api, ranges, PlayerTypes.Main);
  }

  removeAdCueRanges(ranges: CueRange[]): void {
    removePlayerCueRanges(this.api, ranges, PlayerTypes.Main);
  }

  // How the breaks control the video

  releaseAdPlaybackHold(): void {
    releasePlaybackHold(this.api, MODULE_KEY, PlayerTypes.Main);
  }

  /** Pauses the video for an ad. Must run before the ad takes over the screen, or the ad would be paused instead. */
  interruptContent(): void {
    const { commands, players, states } = this.application;
    const { mainPlayer } = players;
    const { state } = mainPlayer.states;
    // If an ad has already interrupted the video, `isPaused` keeps its value: the video is then paused for the ad, not
    // by the viewer.
    if (!this.isInterrupted) this.isPaused = state.isPausedByViewer();
    this.isInterrupted = true;
    this.watch.start();
    // A video that hasn't started or has ended needs no pause. The host gets the video's end only after the ads.
    if (state.hasStateFlag(StateFlag.Unstarted | StateFlag.Ended)) return;
    commands.pausePlayback(PlayerTypes.Main);
    // The seek that led to the break may still be buffering, but under an ad the host should see the video as paused.
    states.reportPlayerState(mainPlayer.states.state.removeStateFlags(StateFlag.Buffering));
  }

  /**
   * Resumes the video after an ad. Returns false if the video stays as it is, because the viewer has paused it or it is
   * over.
   */
  returnToContent(): boolean {
    const { states } = this.application.players.mainPlayer;
    if (this.isPaused || states.state.hasStateFlag(StateFlag.Ended)) return false;
    this.resumeContentSoon();
    return true;
  }

  pauseContentSoon(): void {
    this.commandSoon(({ commands }) => commands.pausePlayback(PlayerTypes.Main));
  }

  resumeContentSoon(): void {
    const { mediaElement, playback, states } = this.application.players.mainPlayer;
    // Changes the player's state to playing at once, but sends the command later. If the viewer pauses in between, no
    // command is sent.
    const isTold = !mediaElement && states.state.isPausedByViewer() && playback.leavePause();
    this.commandSoon(({ commands }) => {
      if (!isTold || !states.state.isPausedByViewer()) commands.startPlayback(PlayerTypes.Main);
    });
  }

  seekContentSoon(seconds: number): void {
    this.commandSoon(({ commands }) => commands.seekPlayer(seconds, true, undefined, PlayerTypes.Main));
  }

  /** Runs the command after the current event has been handled, unless the video has changed by then. */
  private commandSoon(command: (application: ApplicationContext) => void): void {
    const { contentVideoData } = this;
    setGuardedTimeout(() => {
      if (this.created && this.contentVideoData === contentVideoData) command(this.application);
    }, 0);
  }

  /** Takes the ad off the screen. */
  restoreAfterAd(): void {
    const { commands, config, players, rootView } = this.application;
    const hadFocus = this.adsContainer.element.contains(document.activeElement);
    removeElementClasses(rootView.element, ['ad-showing', 'ad-interrupting']);
    if (players.presentingPlayer?.playerType === PlayerTypes.Ad) {
      // If the viewer has paused, a video that hasn't begun must not start when the ad leaves the screen.
      if (this.isPaused) commands.pausePlayback(PlayerTypes.Main);
      players.stopPresentingPlayer(PlayerTypes.Ad);
      // The ad has taken the video's media off the element. A paused video gets it back, so that its picture is shown.
      const { resources, states } = players.mainPlayer;
      if (this.isPaused && states.state.isPausedByViewer()) resources.ensureElementSource();
    }
    if (config.controlsMode === '3' && !config.isFullscreenOnlyDevice()) {
      rootView.nativeControlsSuppressed = false;
      rootView.updateNativeControls();
    }
    if (hadFocus) rootView.focus();
  }

  /** Returns the video's current time in seconds. */
  getContentTime(): number {
    return this.content.currentTime;
  }

  /** Returns the video's media element, or null while an ad shows: ad and video share one element. */
  getContentMediaElement(): MediaElement | null {
    return this.application.players.mainPlayer.mediaElement;
  }

  /**
   * Stores the video's current time in `seenUntil`, but never lowers it: a viewer who seeks back has already had the
   * ads up to there.
   */
  private noteSeenTime(): void {
    this.seenUntil = Math.max(this.seenUntil, 1000 * this.getContentTime());
  }

  /** Reports to the service that the viewer has just seen an ad. */
  onAdSeen(): void {
    const { baseZvUrl, experiments } = this.application.config;
    this.lastAdVideoId = this.contentVideoData.videoId;
    this.noteSeenTime();
    if (this.isTimePingSent && !experiments.isEnabled('enable_html5_midroll_tsla_update')) return;
    this.isTimePingSent = true;
    sendPing(`${baseZvUrl}mac_204?action_fcts=1`);
  }

  // Events and information for the host

  raiseApiEvent<E extends PlayerEvent>(name: E, ...args: PlayerEventMap[E]): void {
    this.application.events.raiseApiEvent(name, ...args);
  }

  setAdStarted(isStarted: boolean): void {
    this.adState = isStarted ? 1 : 0;
    this.raiseApiEvent(isStarted ? 'onAdStart' : 'onAdEnd');
  }

  /** Reports an ad's state to the host: -1 for a new ad, 1 while it plays, 2 while it is paused, 0 when it is over. */
  setAdState(state: number, info?: object): void {
    const { config, csiTimer, startUp } = this.application;
    if (info) this.raiseApiEvent('onAdInfoChange', info);
    if (config.isLiveTvWebClient() || (config.isTvClient() && config.isTrustedEmbedder)) {
      this.echoedState = state;
      try {
        this.raiseApiEvent('onAdStateChange', state);
      } finally {
        this.echoedState = undefined;
      }
    }
    if (state !== 1 || hasTimingTick('vr')) return;
    // The start of the first ad counts as the start of playback.
    csiTimer.tick('vr');
    startUp.onPlaybackStarted();
  }

  isAdStateEcho(state: number): boolean {
    return state === this.echoedState;
  }

  getAdState(): number {
    return this.adState;
  }

  /**
   * Returns true if the host must not get the video's end yet: ads at the end are still loading, or are being removed.
   */
  isEndPending(): boolean {
    return this.isGivingUp || (this.controller?.isEndPending ?? false);
  }

  /**
   * Tells the page which companion (an ad beside the player) to show. The page gets the id of the video, not that of
   * the ad.
   */
  updateVantorCompanion(companion: object): void {
    this.raiseApiEvent('updatevantorcompanion', { contentVideoId: this.contentVideoData.videoId, ...companion });
  }

  onCompanionInitialized(source: EventDispatcher): void {
    this.companionTracker?.dispose();
    this.companionTracker = new CompanionEngageTracker(this, source);
  }

  /**
   * Called when an ad that stopped the video is over. Its companions stay on the page: from now on, clicks on them are
   * reported as engagement with the ad's video.
   */
  onInterruptionEnded(): void {
    this.isInterrupted = false;
    if (this.companionTracker) this.companionTracker.breakEnded = true;
  }

  getStatsParams(): Record<string, unknown> | undefined {
    if (!this.created) return undefined;
    const { adConfig, logger } = this;
    return { allowed: logger.allowedFormats, ex_ad: adConfig.excludedAds, at: logger.lastAdType };
  }

  /** Returns false if the ad settings forbid the bar with the video's title. */
  allowsInfoBar(): boolean {
    return !getMessageField(this.adConfig.adUxConfig, 1, UxPart.InfoBar, 1);
  }

  getOptionNames(): string[] {
    return getAdOptionNames();
  }

  handleOption(name: string, argument?: unknown): unknown {
    return readAdOption(this, name, argument);
  }

  // The player and its page

  getPlayerBounds(): Rect {
    const { config, rootView } = this.application;
    if (config.isTvClient()) return { left: 0, top: 0, ...rootView.computePlayerSize() };
    const { left, top, width, height } = rootView.element.getBoundingClientRect();
    return { left, top, width, height };
  }

  /** Whether the page around the player draws the companions itself. */
  isVantorWatchPlayer(): boolean {
    const { config } = this.application;
    return config.isWebClient() && !config.isLiveTvWebClient() && config.playerStyle === 'desktop-palmir';
  }

  hasSeveralAdBreaks(): boolean {
    return this.adConfig.sffb && (this.scheduler?.breaks.length ?? 0) > 1;
  }

  protected override releaseResources(): void {
    this.destroy();
    super.releaseResources();
  }
}

function describeContent({ players }: ApplicationContext) {
  return {
    get currentTime() {
      return players.getCurrentTime(PlayerTypes.Main);
    },
    /** If the page has ended the video early, the time at which it ended counts as its duration. */
    get duration() {
      const hasEnded = players.mainPlayer.states.state.hasStateFlag(StateFlag.Ended);
      return hasEnded ? players.getCurrentTime(PlayerTypes.Main) : players.getDuration(PlayerTypes.Main);
    },
  };
}
