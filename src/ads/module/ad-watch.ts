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
/**
 * An ad is given up after this many checks without a sign of life. Checks are counted instead of seconds, because
 * browsers delay them on background pages.
 */
const MAX_SILENCE = 15;
/**
 * A break is given up after this many checks that find no ad. One isn't enough: there is a short gap between two ads.
 */
const MAX_ABSENCE = 2;

/** Events that report the answer of an ad server. Each shows that the break is still loading. */
const answerEvents = ['adsManagerLoaded', 'adError', 'adsLoaderSdkAdLoaded', 'adsLoaderSdkAdError'];

/** An ad that is on the screen. */
export interface WatchedAd {
  /** Returns a text that keeps changing while the ad plays, or undefined if there is no ad any more. */
  getSignsOfLife(): string | undefined;
  /** Makes the ads manager drop the ad and go on to the next one, or end. Returns false if the ad stays. */
  giveUp(): boolean;
}

/**
 * Ends ads that hang, so that none can keep the screen or delay the video forever. Known faults are handled where they
 * arise, so every case that ends here is reported as an error.
 */
export class AdWatch extends Disposable {
  /** The ad that plays in place of the video, if there is one. */
  ad: WatchedAd | undefined;
  private timer: TimerHandle | undefined;
  private silence = 0;
  private lastSigns: string | undefined;
  private readonly signals = this.registerDisposable(new ListenerGroup(this));

  constructor(private readonly module: AdModule) {
    super();
  }

  /** Starts the checks if the video waits for an ad. They end by themselves once it doesn't. */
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

  /** Whether the video waits for an ad, or for the answer whether there is one. */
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

  /** Whether the viewer must act: after a pause, or because the browser has blocked playback until a click. */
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
    // Does nothing more if the video plays on, or if the next break's ad is already on the screen.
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
