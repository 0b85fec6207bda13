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

/** Under which the player knows the module, and playback waits for it. */
const MODULE_KEY = 'ad';

/** The ads hear these from the module. */
const republishedEvents = [
  'beginseeking',
  'endseeking',
  'resize',
  'presentingplayerstatechange',
  'webglsettingschanged',
] as const;

/** Brings ads before, in and after the videos that have any: all that the ads know of the player goes through here. */
export class AdModule extends PlayerModule implements PlayerAdModule {
  created = false;
  // Made anew for each video
  adConfig!: AdConfig;
  logger!: AdEventLogger;
  timings!: AdTimings;
  contentVideoData!: VideoData;
  /** Plays the breaks that the video's arguments name. */
  scheduler: AdBreakScheduler | null = null;
  /** Plays those of the video's ad schedule, in place of the scheduler. */
  controller: AdsController | null = null;
  private playerEvents!: PlayerListeners;
  /** Of the last ad that has companions. */
  private companionTracker: CompanionEngageTracker | undefined;

  readonly adsContainer = this.registerDisposable(new VideoAdsContainer(this.application.config));
  /** Kept across videos. */
  readonly toolkit = this.registerDisposable(new AdToolkit(this));

  /** -1 before any ad, 1 while one plays, 0 after it. */
  private adState = -1;
  /** While the host hears of it under the name of the ad player's own event, which the toolkit listens to. */
  private echoedState: number | undefined;
  private isTimePingSent = false;
  /** The video, if an ad was seen in it since the viewer has opened it. */
  private lastAdVideoId: string | undefined;
  /** Milliseconds up to which the video has had its ads: one that is loaded anew goes on where it stood. */
  seenUntil = -1;
  /** The viewer has paused: the ad, what comes in its place, and then the video wait for them. */
  isPaused = false;
  /** The video stands still for an ad. */
  isInterrupted = false;
  readonly watch = this.registerDisposable(new AdWatch(this));
  private isGivingUp = false;
  /** The video, as it stands at the moment. */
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

  // One video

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

  /** A schedule that can't be read leaves the ads to the scheduler. */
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
    // Not before: when its ad leaves the screen, the player makes ads for the video if there are none.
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

  // What the breaks do with the video

  releaseAdPlaybackHold(): void {
    releasePlaybackHold(this.api, MODULE_KEY, PlayerTypes.Main);
  }

  /** Before the ad presents: afterwards the pause would hit the ad. What hasn't started yet waits by itself. */
  interruptContent(): void {
    const { commands, players, states } = this.application;
    const { mainPlayer } = players;
    const { state } = mainPlayer.states;
    // Else the pause is that of the ad before.
    if (!this.isInterrupted) this.isPaused = state.isPausedByViewer();
    this.isInterrupted = true;
    this.watch.start();
    // The host hears of the end once the ads there are over: it may open something else then.
    if (state.hasStateFlag(StateFlag.Unstarted | StateFlag.Ended)) return;
    commands.pausePlayback(PlayerTypes.Main);
    // A seek that leads here is still being told. Under an ad the video doesn't wait for its media.
    states.reportPlayerState(mainPlayer.states.state.removeStateFlags(StateFlag.Buffering));
  }

  /** What the viewer has paused, or seen to its end, stays so. Answers whether the video goes on. */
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
    // The state tells at once that the video will go on, so that a pause that comes first takes it back.
    const isTold = !mediaElement && states.state.isPausedByViewer() && playback.leavePause();
    this.commandSoon(({ commands }) => {
      if (!isTold || !states.state.isPausedByViewer()) commands.startPlayback(PlayerTypes.Main);
    });
  }

  seekContentSoon(seconds: number): void {
    this.commandSoon(({ commands }) => commands.seekPlayer(seconds, true, undefined, PlayerTypes.Main));
  }

  /** After whoever told of it. */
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
      // A video that hasn't begun would do so now.
      if (this.isPaused) commands.pausePlayback(PlayerTypes.Main);
      players.stopPresentingPlayer(PlayerTypes.Ad);
    }
    if (config.controlsMode === '3' && !config.isFullscreenOnlyDevice()) {
      rootView.nativeControlsSuppressed = false;
      rootView.updateNativeControls();
    }
    if (hadFocus) rootView.focus();
  }

  /** Seconds. */
  getContentTime(): number {
    return this.content.currentTime;
  }

  /** Null while an ad shows: both share one element. */
  getContentMediaElement(): MediaElement | null {
    return this.application.players.mainPlayer.mediaElement;
  }

  /** Whoever goes back has still had the ads behind. */
  private noteSeenTime(): void {
    this.seenUntil = Math.max(this.seenUntil, 1000 * this.getContentTime());
  }

  /** Lets the service know when the viewer has seen an ad last. */
  onAdSeen(): void {
    const { baseZvUrl, experiments } = this.application.config;
    this.lastAdVideoId = this.contentVideoData.videoId;
    this.noteSeenTime();
    if (this.isTimePingSent && !experiments.isEnabled('enable_html5_midroll_tsla_update')) return;
    this.isTimePingSent = true;
    sendPing(`${baseZvUrl}mac_204?action_fcts=1`);
  }

  // What the host hears and asks

  raiseApiEvent<E extends PlayerEvent>(name: E, ...args: PlayerEventMap[E]): void {
    this.application.events.raiseApiEvent(name, ...args);
  }

  setAdStarted(isStarted: boolean): void {
    this.adState = isStarted ? 1 : 0;
    this.raiseApiEvent(isStarted ? 'onAdStart' : 'onAdEnd');
  }

  /** -1: the ad player shows another ad, 1: it plays, 2: it is paused, 0: it is over. */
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
    // To the viewer, playback has started.
    csiTimer.tick('vr');
    startUp.onPlaybackStarted();
  }

  isAdStateEcho(state: number): boolean {
    return state === this.echoedState;
  }

  getAdState(): number {
    return this.adState;
  }

  /** Whoever leaves the ads at a video's end for another video doesn't wait for that end any more. */
  isEndPending(): boolean {
    return this.isGivingUp || (this.controller?.isEndPending ?? false);
  }

  /** The companion belongs to the video, not to the ad. */
  updateVantorCompanion(companion: object): void {
    this.raiseApiEvent('updatevantorcompanion', { contentVideoId: this.contentVideoData.videoId, ...companion });
  }

  onCompanionInitialized(source: EventDispatcher): void {
    this.companionTracker?.dispose();
    this.companionTracker = new CompanionEngageTracker(this, source);
  }

  /** The companions stay beside the video. */
  onInterruptionEnded(): void {
    this.isInterrupted = false;
    if (this.companionTracker) this.companionTracker.breakEnded = true;
  }

  getStatsParams(): Record<string, unknown> | undefined {
    if (!this.created) return undefined;
    const { adConfig, logger } = this;
    return { allowed: logger.allowedFormats, ex_ad: adConfig.excludedAds, at: logger.lastAdType };
  }

  /** Some ads want the video's title off the picture. */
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

  /** Its page shows companions by itself. */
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
    /** A page may end the video before its last second. */
    get duration() {
      const hasEnded = players.mainPlayer.states.state.hasStateFlag(StateFlag.Ended);
      return hasEnded ? players.getCurrentTime(PlayerTypes.Main) : players.getDuration(PlayerTypes.Main);
    },
  };
}
