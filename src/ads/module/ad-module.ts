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

/** Playback waits for the module under this name. */
const MODULE_KEY = 'ad';

/** Events of the player that the module passes on to the ads. */
const republishedEvents = [
  'beginseeking',
  'endseeking',
  'resize',
  'presentingplayerstatechange',
  'webglsettingschanged',
] as const;

/** Shows the ads before, in and after a video. They reach the player only through this class. */
export class AdModule extends PlayerModule implements PlayerAdModule {
  created = false;
  // These are created anew for each video.
  adConfig!: AdConfig;
  logger!: AdEventLogger;
  timings!: AdTimings;
  contentVideoData!: VideoData;
  /** Plays the breaks that the video's arguments name. */
  scheduler: AdBreakScheduler | null = null;
  /** Plays the breaks of the video's ad schedule. Such a video has no `scheduler`. */
  controller: AdsController | null = null;
  private playerEvents!: PlayerListeners;
  /** Handles the companions of the last ad that had any. */
  private companionTracker: CompanionEngageTracker | undefined;

  readonly adsContainer = this.registerDisposable(new VideoAdsContainer(this.application.config));
  /** Stays the same when the video changes. */
  readonly toolkit = this.registerDisposable(new AdToolkit(this));

  /** -1 before any ad, 1 while one plays, 0 after it. */
  private adState = -1;
  /** The state that is being reported to the host right now. The toolkit gets the same event, and must ignore it. */
  private echoedState: number | undefined;
  private isTimePingSent = false;
  /** Id of the current video if the viewer has seen an ad in it since opening it. */
  private lastAdVideoId: string | undefined;
  /** Breaks up to this time (in milliseconds) have had their ads, and don't return if the player reloads the video. */
  seenUntil = -1;
  /** The viewer has paused. Ads that come meanwhile, and then the video, stay paused, too. */
  isPaused = false;
  /** The video is stopped for an ad. */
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

  /** Returns false without a schedule, or if it can't be read. The scheduler then plays the ads. */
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
    // Set after `restoreAfterAd`, which brings the video back: if it were false by then, the player would start the ads
    // again.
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

  /** Pauses the video for an ad. Must run before the ad presents, or the pause would hit the ad. */
  interruptContent(): void {
    const { commands, players, states } = this.application;
    const { mainPlayer } = players;
    const { state } = mainPlayer.states;
    // During an interruption the video is paused for the ad, not by the viewer.
    if (!this.isInterrupted) this.isPaused = state.isPausedByViewer();
    this.isInterrupted = true;
    this.watch.start();
    // A video that hasn't started or has ended needs no pause. The host is told of the end only after the ads.
    if (state.hasStateFlag(StateFlag.Unstarted | StateFlag.Ended)) return;
    commands.pausePlayback(PlayerTypes.Main);
    // The seek that led to the break may still be buffering, but under an ad the host should see the video as paused.
    states.reportPlayerState(mainPlayer.states.state.removeStateFlags(StateFlag.Buffering));
  }

  /** Returns whether the video goes on. It doesn't if the viewer has paused it, or if it is over. */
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
    // The state changes to playing at once. If the viewer pauses before the command runs, the command is dropped.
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
      // Keeps a video that hasn't begun from starting now.
      if (this.isPaused) commands.pausePlayback(PlayerTypes.Main);
      players.stopPresentingPlayer(PlayerTypes.Ad);
    }
    if (config.controlsMode === '3' && !config.isFullscreenOnlyDevice()) {
      rootView.nativeControlsSuppressed = false;
      rootView.updateNativeControls();
    }
    if (hadFocus) rootView.focus();
  }

  /** In seconds. */
  getContentTime(): number {
    return this.content.currentTime;
  }

  /** Null while an ad shows, because ad and video share one element. */
  getContentMediaElement(): MediaElement | null {
    return this.application.players.mainPlayer.mediaElement;
  }

  /** Never lowers the time: a viewer who seeks back has already had the ads that follow. */
  private noteSeenTime(): void {
    this.seenUntil = Math.max(this.seenUntil, 1000 * this.getContentTime());
  }

  /** Reports to the service when the viewer last saw an ad. */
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

  /** `state`: -1 for a new ad, 1 while it plays, 2 while it is paused, 0 when it is over. */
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

  /** Whether the host must not get the video's end yet: ads at the end are still loading, or are being given up. */
  isEndPending(): boolean {
    return this.isGivingUp || (this.controller?.isEndPending ?? false);
  }

  /** Tells the page which companion to show. The companion is assigned to the video, not to the ad. */
  updateVantorCompanion(companion: object): void {
    this.raiseApiEvent('updatevantorcompanion', { contentVideoId: this.contentVideoData.videoId, ...companion });
  }

  onCompanionInitialized(source: EventDispatcher): void {
    this.companionTracker?.dispose();
    this.companionTracker = new CompanionEngageTracker(this, source);
  }

  /** The companions stay on the page. From now on, clicks on them count as engagement. */
  onInterruptionEnded(): void {
    this.isInterrupted = false;
    if (this.companionTracker) this.companionTracker.breakEnded = true;
  }

  getStatsParams(): Record<string, unknown> | undefined {
    if (!this.created) return undefined;
    const { adConfig, logger } = this;
    return { allowed: logger.allowedFormats, ex_ad: adConfig.excludedAds, at: logger.lastAdType };
  }

  /** Returns false if the ads want the video's title off the picture. */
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
    /** A page may end the video early. Then the time of its end counts as the duration. */
    get duration() {
      const hasEnded = players.mainPlayer.states.state.hasStateFlag(StateFlag.Ended);
      return hasEnded ? players.getCurrentTime(PlayerTypes.Main) : players.getDuration(PlayerTypes.Main);
    },
  };
}
