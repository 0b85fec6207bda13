import { Disposable } from '../../base/events/disposable';
import { ListenerGroup } from '../../base/events/listener-group';
import { logError } from '../../base/logging/error-log';
import { clearGuardedTimeout, setGuardedInterval, type TimerHandle } from '../../base/timing/timers';
import { PlayerTypes } from '../../base/values/player-numbers';
import { BEFORE_MEDIA_START } from '../../player/cues/cue-range';
import { StateFlag } from '../../player/state/player-state';
import type { AdModule } from './ad-module';
import { AD_NAMESPACE } from './breaks/ad-cue-range';

const CHECK_MS = 1000;
/** Checks without a sign of life. They are counted, not timed: a page in the background sleeps between them. */
const MAX_SILENCE = 15;
/** The same where nothing is left that could give one. Between two ads there may be nothing for a moment. */
const MAX_ABSENCE = 2;

/** Each answer of an ad server brings the break on its way a step further. */
const answerEvents = ['adsManagerLoaded', 'adError', 'adsLoaderSdkAdLoaded', 'adsLoaderSdkAdError'];

/** An ad that has the screen. */
export interface WatchedAd {
  /** Differs from moment to moment while the ad plays; undefined when nothing of it is left. */
  getSignsOfLife(): string | undefined;
  /** Has the next ad play, or none. Answers whether its manager has obeyed. */
  giveUp(): boolean;
}

/**
 * The net under all ads: they keep the screen, and keep the video waiting, only while they live. Every known fault is dealt
 * with where it arises, so whatever the net catches is reported.
 */
export class AdWatch extends Disposable {
  /** The one on the screen. */
  ad: WatchedAd | undefined;
  private timer: TimerHandle | undefined;
  private silence = 0;
  private lastSigns: string | undefined;
  private readonly signals = this.registerDisposable(new ListenerGroup(this));

  constructor(private readonly module: AdModule) {
    super();
  }

  /** Ends by itself as soon as nothing waits. */
  start(): void {
    if (this.timer || !this.isVideoWaiting()) return;
    this.silence = 0;
    this.timer = setGuardedInterval(() => this.check(), CHECK_MS);
    this.signals.listen(this.module.adsLoader, answerEvents, this.noteSign);
    this.signals.listen(window, 'message', ({ source }: MessageEvent) => {
      const frames = this.module.adsContainer.element.getElementsByTagName('iframe');
      if (source && Array.from(frames).some(({ contentWindow }) => contentWindow === source)) this.noteSign();
    });
  }

  stop(): void {
    clearGuardedTimeout(this.timer);
    this.timer = undefined;
    this.signals.removeAll();
  }

  private noteSign(): void {
    this.silence = 0;
  }

  private check(): void {
    if (!this.isVideoWaiting()) {
      this.stop();
      return;
    }
    const signs = this.ad?.getSignsOfLife();
    const isLost = signs === undefined && !this.isAdOnItsWay();
    const isAlive = !isLost && (this.isViewersTurn() || signs !== this.lastSigns);
    this.lastSigns = signs;
    this.silence = isAlive ? 0 : this.silence + 1;
    if (this.silence >= (isLost ? MAX_ABSENCE : MAX_SILENCE)) this.endWait(signs);
  }

  /** For an ad, or for the news that there is none. */
  private isVideoWaiting(): boolean {
    return this.module.created && (this.module.isInterrupted || this.isAdOnItsWay());
  }

  private isAdOnItsWay(): boolean {
    const { application, isInterrupted } = this.module;
    const { cueRanges, loading, states } = application.players.mainPlayer;
    if (isInterrupted || states.state.isError()) return false;
    if (this.module.isEndPending()) return true;
    const [first] = cueRanges.getCueRanges();
    const isHeld =
      loading.playbackHolds.includes(AD_NAMESPACE) ||
      (first?.namespace === AD_NAMESPACE && first.start <= BEFORE_MEDIA_START);
    return isHeld && loading.playbackRequested && loading.capabilitiesKnown;
  }

  /** They have paused, or the browser lets nothing play before they touch it. */
  private isViewersTurn(): boolean {
    const { isInterrupted, isPaused, application } = this.module;
    const { players, states } = application;
    if ((isInterrupted && isPaused) || states.isRemotePlaybackLoaded()) return true;
    const player = isInterrupted ? players.getPlayerByType(PlayerTypes.Ad) : players.mainPlayer;
    const state = player?.states.state;
    return state !== undefined && (state.isPausedByViewer() || state.hasStateFlag(StateFlag.PausedByPage));
  }

  private endWait(signs: string | undefined): void {
    this.silence = 0;
    const error = new Error('An ad has kept the video waiting without a sign of life.');
    logError(Object.assign(error, { params: { signs, isInterrupted: this.module.isInterrupted } }));
    let hasObeyed = false;
    try {
      hasObeyed = signs !== undefined && this.ad!.giveUp();
    } catch (cause) {
      logError(cause);
    }
    if (!hasObeyed) this.takeScreenBack();
  }

  private takeScreenBack(): void {
    const { ad, module } = this;
    try {
      module.breakPlayer?.giveUpBreak();
    } catch (cause) {
      logError(cause);
    }
    module.releaseAdPlaybackHold();
    // The ad of another break may have followed.
    if (!module.isInterrupted || (this.ad && this.ad !== ad)) return;
    module.onInterruptionEnded();
    module.restoreAfterAd();
    module.returnToContent();
  }

  protected override releaseResources(): void {
    this.stop();
    super.releaseResources();
  }
}
