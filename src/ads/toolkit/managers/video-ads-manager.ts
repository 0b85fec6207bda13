/*
 * Tries a list of ads in order until one plays, treating the later ones as fallbacks. `configure`
 * must come first, since it supplies the player; `start` then picks a media file, wires a tracker,
 * a monitor and perhaps a UI to the player, and begins playback. The monitor's events drive the
 * rest: some are passed on, a skip or the end finishes the manager, and an error moves on to the
 * next ad. The player is shared, so it is unloaded only if an ad of this manager has used it.
 */
import { EventDispatcher, ListenerGroup } from '../../../base/events/event-dispatcher';
import { clearGuardedTimeout, setGuardedTimeout, type TimerHandle } from '../../../base/timing/timers';
import { type AdError, AdErrorEvent, adErrors, createAdPlayError } from '../core/ad-errors';
import { canShowSkippableAds } from '../core/devices';
import type { AdsRenderingSettings } from '../core/settings';
import type { DisplayContainerView } from '../display/ad-display-container';
import type { AdVideoPlayer } from '../display/ad-video-player';
import { buildErrorMacros } from '../model/ad-macros';
import type { MediaFile } from '../model/creatives';
import type { VastAd } from '../model/vast-ad';
import { openUrlInNewWindow, sendTrackingPings } from '../tracking/tracking-urls';
import { VideoAdUi } from '../ui/video-ad-ui';
import { AdEventTracker } from './ad-event-tracker';
import { buildAdPlaybackOptions, buildAdUiConfig } from './ad-playback-options';
import { VideoAdEventMonitor } from './video-ad-event-monitor';

/** What listeners hear as the monitor tells it. */
const passedEvents = [
  'impression',
  'start',
  'firstquartile',
  'midpoint',
  'thirdquartile',
  'pause',
  'resume',
  'engagedview',
];

/** Seconds by which a file may differ from the length that its response has promised. */
const DURATION_TOLERANCE = 2;

/** Plays the first of its ads that can be played. Its listeners may dispose it at any of its events. */
export class VideoAdsManager extends EventDispatcher {
  /**
   * Position of the ad being tried. It only grows, so a failed ad isn't tried again.
   */
  private index = 0;
  private display!: DisplayContainerView;
  private player!: AdVideoPlayer;
  private settings!: AdsRenderingSettings;
  private startTimer: TimerHandle | undefined;
  private isDurationChecked = false;
  // Of the ad that plays
  private tracker: AdEventTracker | undefined;
  private monitor: VideoAdEventMonitor | undefined;
  private adUi: VideoAdUi | undefined;
  private readonly adEvents = this.registerDisposable(new ListenerGroup(this));

  /**
   * The list must hold at least one ad, because `getCurrentAd` reads it without a check.
   */
  constructor(private readonly ads: readonly VastAd[]) {
    super();
  }

  configure(display: DisplayContainerView, settings: AdsRenderingSettings): void {
    this.display = display;
    this.settings = settings;
    this.player = display.getVideoPlayer();
  }

  /** Tells the listeners that there is something to play. */
  init(): void {
    this.dispatchEvent('loaded');
  }

  getCurrentAd(): VastAd {
    return this.ads[this.index];
  }

  /** In a turn of its own: the player may still be telling how the ad before has failed. */
  start(): void {
    this.startTimer = setGuardedTimeout(() => {
      // Catches what `showAd` throws while it sets up the ad. Errors during playback arrive later,
      // through the monitor's `error` event.
      try {
        this.showAd(this.getCurrentAd());
      } catch (error) {
        this.failCurrentAd(createAdPlayError(adErrors.videoPlay, error));
      }
    }, 0);
  }

  private showAd(ad: VastAd): void {
    const { adEvents, display, player, settings } = this;
    // Comes first because it may throw: at this point nothing has been created and the player is
    // untouched, so there is nothing to release.
    const file = this.chooseAdMediaFile(ad);
    const tracker = new AdEventTracker(ad, player);
    const adUi = settings.useVideoAdUi ? new VideoAdUi(buildAdUiConfig(ad, settings)) : undefined;
    // Without a target URL, the monitor gets no element and doesn't listen for clicks on it.
    const clickElement = ad.getClickThroughUrl() ? display.getClickElement() : null;
    const monitor = new VideoAdEventMonitor(tracker, player, ad.isSkippable(), adUi, clickElement);
    // Set before loading, so that `releaseAdState` can clean up even if `load` or `play` throws.
    Object.assign(this, { tracker, adUi, monitor });

    // Events such as `creativeview`, `mute` and `fullscreen` are tracked by the monitor but not
    // passed on.
    adEvents.listen(monitor, passedEvents, ({ type }) => this.dispatchEvent(type));
    // The UI appears only once the ad has started, not while it loads.
    adEvents.listen(monitor, 'start', () => adUi?.attachTo(display.getUiContainer()));
    adEvents.listen(monitor, 'click', this.openClickThrough);
    adEvents.listen(monitor, 'skipshown', () => this.dispatchEvent('skippableStateChanged'));
    adEvents.listen(monitor, ['skip', 'complete'], ({ type }) => this.end(type));
    adEvents.listen(monitor, 'error', () =>
      this.failCurrentAd(createAdPlayError(adErrors.videoPlay, player.getError())),
    );
    adEvents.listen(player, 'timeUpdate', this.onAdTimeUpdate);

    player.load(file.url, file.mimeType, buildAdPlaybackOptions(ad, settings));
    tracker.trackAdEvent('show_ad');
    player.play();
  }

  /**
   * Returns a file or throws the specific error, which `start` catches and counts as the failure
   * of this ad.
   */
  private chooseAdMediaFile(ad: VastAd): MediaFile {
    const { bitrate, mimeTypes } = this.settings;
    if (ad.isSkippable() && !canShowSkippableAds()) {
      throw createAdPlayError(adErrors.unsupportedAdType, undefined, 'skippablevideo');
    }
    const creative = ad.getLinearCreative();
    if (!creative) throw createAdPlayError(adErrors.unexpectedLinearity);
    const file = this.player.selectMediaFile(creative.mediaFiles, bitrate, mimeTypes);
    if (!file) throw createAdPlayError(adErrors.noPlayableMediaFile);
    creative.selectedMediaFile = file;
    return file;
  }

  /**
   * Raises no event itself: listeners hear of the pause when the player reports it to the monitor.
   */
  pause(): void {
    this.player.pause();
  }

  resume(): void {
    this.player.play();
  }

  /** The viewer leaves while the ad plays. */
  abandon(): void {
    // Does nothing before an ad is set up or after it is released. Playback isn't stopped here.
    this.tracker?.trackAdEvent('abandon');
  }

  getAdCpn(): string | undefined {
    return this.player.getAdCpn();
  }

  private onAdTimeUpdate(): void {
    const time = this.player.getCurrentTime();
    const duration = this.player.getDuration();
    // While the length is unknown, the check waits for a later update.
    if (duration <= 0) return;
    this.adUi?.showTime(time, duration);
    if (!this.isDurationChecked) this.checkDuration(duration);
  }

  /** Tells the ad's servers of a wrong length; playback goes on. */
  private checkDuration(duration: number): void {
    this.isDurationChecked = true;
    const ad = this.getCurrentAd();
    const promised = ad.getDuration();
    const difference = Math.abs(duration - promised);
    // With 30 seconds promised, a file of 33.5 is reported as `3.50`, while one of 32 is still
    // accepted. A response that promises no length isn't checked.
    if (ad.vastVersion === 3 && promised > 0 && difference > DURATION_TOLERANCE) {
      this.pingAdErrorUrls(createAdPlayError(adErrors.durationMismatch, undefined, difference.toFixed(2)));
    }
  }

  private openClickThrough(): void {
    const url = this.getCurrentAd().getClickThroughUrl();
    // A click in the UI can arrive for an ad without a URL. The monitor has tracked it by then,
    // but listeners aren't told.
    if (!url) return;
    openUrlInNewWindow(url);
    this.dispatchEvent('click');
  }

  /**
   * Finishes the whole manager after a skip as well as after the end: ads left in the list aren't
   * played.
   */
  private end(type: string): void {
    // Listeners may dispose everything: the ad's servers hear of the end before them.
    if (type === 'complete') this.tracker?.trackAdEvent('instreamadcomplete');
    this.dispatchEvent(type);
    this.destroy();
  }

  private failCurrentAd(error: AdError): void {
    // Must come before `index` changes, because the URLs and macros are taken from the current ad.
    this.pingAdErrorUrls(error);
    // With three ads, failures at index 0 and 1 lead to the next ad without telling listeners.
    // Only the failure at index 2 raises an `AdErrorEvent`.
    if (this.index + 1 < this.ads.length) {
      this.releaseAdState();
      this.index++;
      this.start();
    } else {
      this.dispatchEvent(new AdErrorEvent(error));
      this.destroy();
    }
  }

  private pingAdErrorUrls(error: AdError): void {
    const ad = this.getCurrentAd();
    sendTrackingPings(ad.getErrorUrlsOfChain(), buildErrorMacros(error, ad, this.player));
  }

  /** The player may belong to the ad of another manager. */
  private releaseAdState(): void {
    // No monitor means that `showAd` hasn't got as far as using the player.
    if (!this.monitor) return;
    // Listeners go first and the player is unloaded last, so that nothing raised during the
    // cleanup is taken for an event of the ad.
    this.adEvents.removeAll();
    this.monitor.dispose();
    this.adUi?.dispose();
    this.tracker = this.monitor = this.adUi = undefined;
    this.isDurationChecked = false;
    this.player.unload();
  }

  destroy(): void {
    this.dispose();
  }

  protected override releaseResources(): void {
    // Otherwise an ad could still start after the manager has been disposed.
    clearGuardedTimeout(this.startTimer);
    this.releaseAdState();
    super.releaseResources();
  }
}
