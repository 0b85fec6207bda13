/*
 * Plays an ad whose creative is a Flash program, and keeps the manager's state in step with it.
 * Control goes out through call, which the subclasses carry to the movie with callMovie, and comes
 * back as named events through onHostFlashVpaidMessage. The usual order is init, flashReady,
 * AdLoaded, start and later stop. One subclass embeds the movie through a loader, and the other
 * can instead leave it to the host page. Once isStopped is set, call sends nothing more.
 */
import { OneShotTimer, setGuardedInterval, type TimerHandle } from '../../../base/timing/timers';
import { hasOwn } from '../../../base/values/own-properties';
import { AdEvent } from '../core/ad-event';
import { adsSdkSettings } from '../core/settings';
import type { ViewMode } from '../managers/ads-manager';
import type { AdEventData, AdEventType } from '../managers/ads-manager-events';
import { ProgramAdsManager } from '../managers/programs/program-ads-manager';
import { showIconOverlay } from '../managers/video/icon-overlay';
import { buildTrackingMacros } from '../model/ad-macros';
import { openUrlInNewWindow } from '../tracking/tracking-urls';
import { FlashVpaidLoader, type VpaidEvent } from './flash-vpaid-loader';

/**
 * Step by which elapsedMs grows, so the current time is exact to a quarter of a second.
 */
const CLOCK_MS = 250;
/** Seconds after which an overlay ends if it doesn't report how much time is left. */
const DEFAULT_STAY = 30;
const HOST_DELEGATED = 2;

/** Events of the creative that are reported unchanged to the ad's servers and to listeners. */
const reportedEvents: Readonly<Record<string, Exclude<AdEventType, keyof AdEventData>>> = {
  AdPaused: 'pause',
  AdPlaying: 'resume',
  AdUserClose: 'userClose',
  AdVideoFirstQuartile: 'firstquartile',
  AdVideoMidpoint: 'midpoint',
  AdVideoThirdQuartile: 'thirdquartile',
  AdSkipped: 'skip',
  AdSkippableStateChange: 'skippableStateChanged',
};

/** Data of some of the events. */
interface CreativeEventData {
  readonly message?: string;
  readonly url?: string;
  /** True if the toolkit must open the advertiser's page, because the creative doesn't. */
  readonly playerHandles?: boolean;
}

/** Plays a Flash ad that contains a program: translates its events, and measures its time. */
abstract class FlashVpaidManager extends ProgramAdsManager {
  override readonly kind = 'flash_vpaid';
  protected width = 0;
  protected height = 0;
  private isLoaded = false;
  /**
   * True while a call of start waits for AdLoaded.
   */
  private isStartRequested = false;
  private isStopped = false;
  private isCompleteReported = false;
  /**
   * Counted by the clock, not asked from the movie.
   */
  private elapsedMs = 0;
  private clock: TimerHandle | undefined;
  private readonly autoStopTimer = this.registerDisposable(new OneShotTimer(() => this.stop()));

  private readonly eventHandlers: Readonly<Record<string, (data: CreativeEventData) => void>> = {
    flashReady: () => this.initCreative(),
    AdLoaded: () => this.onCreativeLoaded(),
    AdStarted: () => {
      this.tracker.trackEvent('impression');
      this.tracker.trackEvent('creativeview');
      this.dispatchAdEvent('start');
    },
    AdVideoStart: () => this.tracker.trackEvent('start'),
    // The impression was tracked at AdStarted. Listeners hear of it here, and only if
    // showCompanions succeeds.
    AdImpression: () => {
      if (this.showCompanions()) this.dispatchAdEvent('impression');
    },
    AdClickThru: ({ playerHandles, url }) => {
      // An address in the event wins over the ad's own click-through address. The click is
      // reported even if the creative opens the page itself.
      if (playerHandles) openUrlInNewWindow(url || this.currentAd?.getClickThroughUrl() || '');
      this.reportAdEvent('click');
    },
    AdDurationChange: () => this.dispatchAdEvent('durationChange'),
    AdRemainingTimeChange: () => {
      this.dispatchAdEvent('durationChange');
      this.scheduleAutoStop();
    },
    AdExpandedChange: () => this.dispatchAdEvent('expandedChanged'),
    AdLinearChange: () => this.onLinearChange(),
    AdVolumeChange: () => this.onVolumeTold(this.getVolume()),
    AdUserMinimize: () => this.tracker.trackEvent('collapse'),
    AdUserAcceptInvitation: () =>
      this.tracker.trackEvent(this.isLinear() ? 'acceptinvitationlinear' : 'acceptinvitation'),
    AdVideoComplete: () => this.reportVpaidCompleteOnce(),
    AdStopped: () => {
      // If the toolkit has stopped the ad, the ad doesn't count as complete.
      if (!this.isStopped) this.reportVpaidCompleteOnce();
      this.tracker.trackEvent('stop');
      this.stop();
    },
    AdLog: () => this.dispatchEvent(new AdEvent('log', this.currentAd)),
    AdError: ({ message }) => this.endWithProgramError(message ?? 'AdError'),
  };

  /** Starts to load the movie. */
  protected abstract openMovie(url: string): void;
  /**
   * Runs on every release, so it must cope with a movie that was never opened.
   */
  protected abstract closeMovie(): void;
  /**
   * Returns undefined if there is no result, and the getters then use their defaults.
   */
  protected abstract callMovie(methodName: string, args: readonly unknown[]): unknown;

  /**
   * After a stop this returns undefined without reaching the movie, so getRemainingTime then gives
   * -1, for example.
   */
  private call(methodName: string, ...args: unknown[]): unknown {
    return this.isStopped ? undefined : this.callMovie(methodName, args);
  }

  // Before the start

  override init(viewMode?: ViewMode): void {
    super.init(viewMode);
    const url = this.currentAd?.getFlashVpaidUrl();
    if (url) {
      this.selectProgramFile(url);
      this.openMovie(url);
    } else {
      this.endWithProgramError('Flash VPAID ad url is empty.');
    }
  }

  private initCreative(): void {
    // VPAID wants the handshake before any other call. The size sent after it is the one that
    // resize stored last, or 0 by 0 if resize hasn't run.
    this.call('handshakeVersion', '2.0');
    const parameters = this.currentAd?.selectedCreative?.rawAdParameters;
    this.call('initAd', this.width, this.height, this.viewMode, this.renderingSettings.bitrate, parameters);
  }

  private onCreativeLoaded(): void {
    // Must be set before start is called below, or start would only note the request again.
    this.isLoaded = true;
    this.takeCompanions(this.call('getAdCompanions'));
    this.reportAdEvent('loaded');
    if (this.isStartRequested) this.start();
  }

  /** Starts the ad. If it hasn't loaded yet, it starts as soon as it has. */
  override start(): void {
    this.isStartRequested = !this.isLoaded;
    if (this.isStartRequested || this.isDisposed()) return;
    super.start();
    const { display, renderingSettings, tracker, videoPlayer } = this;
    const ad = this.getCurrentAd();
    tracker.trackAd(ad, ad.selectedCreative, buildTrackingMacros(ad, videoPlayer));
    this.adUi = showIconOverlay(ad, videoPlayer!, display.getUiContainer(), renderingSettings, ad.getDuration());
    tracker.trackEvent('show_ad');
    // Without a volume set earlier, the ad starts at 1.
    this.setVolume(this.volume ?? 1);
    // A linear ad takes the place of the content, while an overlay lets it go on.
    this.dispatchAdEvent(this.linear ? 'contentPauseRequested' : 'contentResumeRequested');
    // A listener of the event just sent may have disposed of the manager, and a clock started
    // after that would keep running.
    if (this.isDisposed()) return;
    this.scheduleAutoStop();
    this.startClock();
    // Comes last, so that tracking, the clock and the pause request are in place before the
    // creative reports AdStarted.
    this.call('startAd');
  }

  // During playback

  private startClock(): void {
    // resume can come without a pause before it, and two clocks would count the time twice.
    clearInterval(this.clock);
    this.clock = setGuardedInterval(() => {
      this.elapsedMs += CLOCK_MS;
      const duration = this.getDuration();
      // With a duration of 15 and 12 seconds left, the display is told 3 of 15.
      this.updateAdUiTime(duration - this.getRemainingTime(), duration);
    }, CLOCK_MS);
  }

  /** Stops an overlay when its time is over, because it may not end by itself. */
  private scheduleAutoStop(): void {
    if (this.linear || this.isDisposed()) return;
    const remaining = this.getRemainingTime();
    // 12.5 seconds left gives 12,500 ms. The answer -1, for an unknown time, gives 30,000 ms. Zero
    // counts as a real answer, so the ad then stops without a further stay.
    this.autoStopTimer.start(1000 * (remaining >= 0 ? remaining : DEFAULT_STAY));
  }

  /**
   * Takes the events of the embedded movie as well as messages from the host page. Unknown names
   * are ignored, and hasOwn keeps an inherited name such as 'toString' from being taken for an
   * entry of the tables.
   */
  override onHostFlashVpaidMessage({ data, eventName }: Pick<VpaidEvent, 'eventName' | 'data'>): void {
    if (this.isDisposed()) return;
    if (hasOwn(reportedEvents, eventName)) this.reportAdEvent(reportedEvents[eventName]);
    else if (hasOwn(this.eventHandlers, eventName)) this.eventHandlers[eventName]((data ?? {}) as CreativeEventData);
  }

  private onLinearChange(): void {
    const isLinear = this.isLinear();
    if (isLinear) this.autoStopTimer.stop();
    // Comes before scheduleAutoStop, which reads the linear field to decide whether the ad needs a
    // stop timer.
    this.setLinear(isLinear);
    this.scheduleAutoStop();
    this.dispatchAdEvent('linearChanged');
  }

  /**
   * AdVideoComplete and AdStopped can both arrive for one ad, and the flag lets only the first of
   * them report the end.
   */
  private reportVpaidCompleteOnce(): void {
    if (this.isCompleteReported) return;
    this.isCompleteReported = true;
    this.reportAdEvent('complete');
  }

  // State of the creative

  override isLinear(): boolean {
    const answer = this.call('getAdLinear');
    // An answer that isn't a boolean, such as undefined from a movie that hasn't loaded, leaves
    // the last known value in force.
    return typeof answer === 'boolean' ? answer : this.linear;
  }

  private askNumber(methodName: string): number | undefined {
    const answer = this.call(methodName);
    return typeof answer === 'number' ? answer : undefined;
  }

  override getRemainingTime(): number {
    // -1 means unknown; scheduleAutoStop and getDuration test for it with >= 0.
    return this.askNumber('getAdRemainingTime') ?? -1;
  }

  override getVolume(): number {
    return this.askNumber('getAdVolume') ?? -1;
  }

  override getCurrentTime(): number {
    return this.elapsedMs / 1000;
  }

  override getDuration(): number {
    const duration = this.askNumber('getAdDuration');
    if (duration !== undefined) return duration;
    const remaining = this.getRemainingTime();
    // Without a duration from the creative, adds the time played to the time left: 4.5 + 10.5
    // gives 15. If the time left is unknown too, the result is -2.
    return remaining >= 0 ? this.getCurrentTime() + remaining : -2;
  }

  // Called by the owner

  override setVolume(volume: number): void {
    super.setVolume(volume);
    this.call('setAdVolume', volume);
  }

  override resize(width: number, height: number, viewMode: ViewMode): void {
    super.resize(width, height, viewMode);
    this.width = width;
    this.height = height;
    this.call('resizeAd', width, height, viewMode);
  }

  override pause(): void {
    // Keeps the time of the pause from counting as played time; resume starts the clock again.
    clearInterval(this.clock);
    this.call('pauseAd');
  }

  override resume(): void {
    this.startClock();
    this.call('resumeAd');
  }

  override expand(): void {
    super.expand();
    this.call('expandAd');
  }

  override collapse(): void {
    super.collapse();
    this.call('collapseAd');
  }

  override skip(): void {
    this.call('skipAd');
  }

  /**
   * Stops the ad. The ad may immediately report its end, which calls this method again: the second call does nothing.
   */
  override stop(): void {
    if (this.isStopped) return;
    this.isStopped = true;
    // Goes past call, which would refuse because isStopped is already set.
    this.callMovie('stopAd', []);
    super.stop();
  }

  protected override releaseResources(): void {
    // From here on neither call nor stop reaches the movie, so a release without an earlier stop
    // closes it without stopAd.
    this.isStopped = true;
    clearInterval(this.clock);
    // Can dispatch an event, so it runs before the base class releases its own resources.
    this.closeMovie();
    super.releaseResources();
  }
}

/** Loads the movie into the toolkit's own page. */
export class SwfVpaidAdsManager extends FlashVpaidManager {
  private loader: FlashVpaidLoader | undefined;

  protected override openMovie(url: string): void {
    const { display, events, height, renderingSettings, width } = this;
    this.loader = new FlashVpaidLoader(display.getCreativeContainer());
    // Events of the embedded movie take the same path as messages from a host page.
    events.listen(this.loader, 'vpaidEventType', this.onHostFlashVpaidMessage);
    events.listen(this.loader, 'loadError', this.onLoadError);
    this.loader.load(url, width, height, renderingSettings.loadTimeout);
  }

  /**
   * Runs if the movie hasn't reported AdLoaded within the load timeout.
   */
  protected onLoadError(): void {
    this.endWithLoadTimeout();
  }

  protected override callMovie(methodName: string, args: readonly unknown[]): unknown {
    return this.loader?.call(methodName, ...args);
  }

  override resize(width: number, height: number, viewMode: ViewMode): void {
    // The movie's element gets its new size before the base class tells the creative with
    // resizeAd.
    this.loader?.setSize(width, height);
    super.resize(width, height, viewMode);
  }

  protected override closeMovie(): void {
    this.loader?.dispose();
  }
}

/**
 * Plays a Flash ad. If the toolkit must not run programs itself, the host page runs the movie, and gets the calls of
 * its methods as events.
 */
export class FlashVpaidAdsManager extends SwfVpaidAdsManager {
  /**
   * Read once for each manager, so that one ad keeps to one way even if the setting changes.
   */
  private readonly isHostDelegated = adsSdkSettings.vpaidMode === HOST_DELEGATED;
  /**
   * The last result of each method. The host page returns results later, so a call returns the result of the previous
   * call.
   */
  private readonly results = new Map<string, unknown>();

  protected override openMovie(url: string): void {
    // The host answers with a flashReady message, which leads to the handshake and initAd.
    if (this.isHostDelegated) this.dispatchAdEvent('initInsecureFlashVpaid', { url });
    else super.openMovie(url);
  }

  protected override onLoadError(): void {
    this.endWithProgramError('Flash VPAID loader failed to load.');
  }

  protected override callMovie(methodName: string, args: readonly unknown[]): unknown {
    if (!this.isHostDelegated) return super.callMovie(methodName, args);
    this.dispatchAdEvent('callFlashVpaidMethod', { methodName, args });
    // If the host answers during the dispatch, its new result is already in the map and is
    // returned at once.
    return this.results.get(methodName);
  }

  override setVolume(volume: number): void {
    // Stored as if the host had answered, so that getVolume gives the new volume without waiting
    // for a message.
    this.results.set('getAdVolume', volume);
    super.setVolume(volume);
  }

  override onHostFlashVpaidMessage(message: Pick<VpaidEvent, 'eventName' | 'data'>): void {
    if (message.eventName === 'flashVpaidMethodResults') {
      const { methodName, result } = (message.data ?? {}) as { methodName?: string; result?: unknown };
      // Only stores the result and reports no event. The next call of the same method returns it.
      if (methodName) this.results.set(methodName, result);
    } else {
      super.onHostFlashVpaidMessage(message);
    }
  }

  protected override closeMovie(): void {
    if (this.isHostDelegated) this.dispatchAdEvent('destroyInsecureFlashVpaid');
    else super.closeMovie();
  }
}
