import { logError } from '../../../../base/logging/error-log';
import { isHandheldIos, isIos } from '../../../../base/page/user-agent';
import { type AdError, AdErrorEvent, adErrors, createAdPlayError } from '../../core/ad-errors';
import { adsSdkSettings, getAdsSdkFlags } from '../../core/settings';
import type { AdVideoPlayer } from '../../display/ad-video-player';
import type { EndcapDisplays } from '../../display/endcap-display';
import type { MediaFile } from '../../model/creatives';
import type { VastAd } from '../../model/vast-ad';
import { getLatencyLogger } from '../../tracking/latency-logger';
import { sendAdsSdkLogPing } from '../../tracking/log-ping';
import { AdEventTracker } from '../ad-event-tracker';
import { AdsManager } from '../ads-manager';
import { ManagerSteps } from '../manager-steps';
import { applySkipExperiments } from './ad-ui-settings';
import { chooseAdMediaFile, logMediaLoadTimeout } from './media-choice';
import { VideoAdPlayback } from './video-ad-playback';

const END_SLATE_LOG_ID = 34;

/** Plays video ads in place of the content. If an ad can't be played, the next one starts. */
export class VideoAdsManager extends AdsManager {
  readonly kind = 'video';
  readonly steps = this.registerDisposable(new ManagerSteps());
  private playback: VideoAdPlayback | undefined;
  private hasShownAd = false;
  private isUnloaded = false;
  private volumeBeforeMute = 1;

  constructor(
    ads: readonly VastAd[],
    readonly endcapDisplays?: EndcapDisplays,
  ) {
    super(ads);
    this.volume = 1;
    this.numberLinearAds();
    applySkipExperiments();
    const latency = getLatencyLogger();
    latency.setLatencyParameter('gqid', ads[0]?.getMetricsEventId() ?? '');
    latency.setLatencyParameter('qqid', ads[0]?.getViralQueryId() ?? '');
  }

  /**
   * Sets the number of each video ad, and how many there are. In the service's player, only the first video ad counts.
   */
  private numberLinearAds(): void {
    const linearAds = this.ads.filter((ad) => ad.getLinearCreative());
    const totalAds = adsSdkSettings.servicePlayerMode ? Math.min(linearAds.length, 1) : linearAds.length;
    for (const ad of this.ads) ad.podInfo.totalAds = totalAds;
    linearAds.slice(0, totalAds).forEach((ad, index) => {
      ad.podInfo.position = index + 1;
    });
  }

  // Before the first ad

  protected override onLoaded(): void {
    if (this.canPreload()) this.preloadCurrentAd();
    super.onLoaded();
    this.dispatchAdEvent('adMetadata');
  }

  /** Loads the first ad's file. Ignores errors: they occur again when the ad starts, and are reported then. */
  private preloadCurrentAd(): void {
    try {
      const ad = this.getCurrentAd();
      const file = this.chooseFile(ad);
      this.runForAd(ad, () => {
        if (!this.isUnloaded) this.loadAd(ad, file);
      });
    } catch {}
  }

  override unload(): void {
    this.isUnloaded = true;
    this.releaseAd();
    // The old tracker has the ad's addresses already, and would get them twice.
    this.tracker = new AdEventTracker();
  }

  /** Runs the step asynchronously. Does nothing if another ad has become the current one meanwhile. */
  private runForAd(ad: VastAd, step: () => void): void {
    this.steps.runAsync(() => {
      if (ad === this.currentAd) step();
    });
  }

  private chooseFile(ad: VastAd): MediaFile {
    return chooseAdMediaFile(ad, this.player, this.display, this.renderingSettings);
  }

  private loadAd(ad: VastAd, file: MediaFile): VideoAdPlayback {
    const playback = this.playback ?? new VideoAdPlayback(this, ad, file);
    // A listener may have disposed the manager while the file was loaded.
    if (this.isDisposed()) playback.dispose();
    else this.playback = playback;
    return playback;
  }

  // One ad after the other

  override start(): void {
    super.start();
    try {
      const ad = this.getCurrentAd();
      const file = this.chooseFile(ad);
      getLatencyLogger().markLatency('am');
      this.runForAd(ad, () => this.tryToShowAd(ad, file));
    } catch (error) {
      this.failCurrentAd(createAdPlayError(adErrors.mediaFailed, error));
    }
  }

  private tryToShowAd(ad: VastAd, file: MediaFile): void {
    try {
      this.showAd(ad, file);
    } catch (error) {
      this.failCurrentAd(createAdPlayError(adErrors.mediaFailed, error));
    }
  }

  private showAd(ad: VastAd, file: MediaFile): void {
    if (ad.endcapCompanion) sendAdsSdkLogPing(END_SLATE_LOG_ID, { evt: 'filled' }, true);
    if (!this.hasShownAd) this.dispatchAdEvent('contentPauseRequested');
    if (ad !== this.currentAd) return;
    this.hasShownAd = true;
    const playback = this.loadAd(ad, file);
    if (playback.isDisposed()) return;
    this.player.setVolume(this.volume ?? 1);
    playback.show();
    this.tracker.trackEvent('show_ad');
    this.display.showVideoDisplay();
    this.showCompanions();
    if (playback.isDisposed()) return;
    getLatencyLogger().markLatency('pi');
    playback.play();
  }

  /** Fills the page's companion slots, unless the page draws companions by itself. */
  showCompanions(): void {
    if (adsSdkSettings.pageRendersCompanions) {
      this.playback?.showPageCompanion();
      return;
    }
    try {
      if (this.currentAd) this.fillCompanions(this.currentAd);
    } catch (error) {
      this.failCurrentAd(createAdPlayError(adErrors.missingCompanions, error));
    }
  }

  protected override selectNextAd(): void {
    this.releaseAd();
    this.tracker = new AdEventTracker();
    super.selectNextAd();
    if (this.currentAd) this.dispatchAdEvent('loaded');
  }

  private advanceToNextAd(): void {
    // A listener may have disposed the manager. In that case, no other ad starts.
    if (this.isDisposed()) return;
    this.hidePageCompanion();
    if (this.hasNextAd()) {
      this.selectNextAd();
      if (!this.isDisposed()) this.start();
    } else {
      this.stop();
    }
  }

  private hidePageCompanion(): void {
    const flags = getAdsSdkFlags();
    const isPod = (this.currentAd?.podInfo.totalAds ?? 0) > 1;
    const isHidden =
      flags.isEnabled('disable_companion_persist') || (isPod && flags.isEnabled('ad_pod_disable_companion_persist'));
    if (isHidden && adsSdkSettings.pageRendersCompanions) this.dispatchAdEvent('zuvioVantorCompanionHide');
  }

  /**
   * Reports the end of the ad, then starts the next one. The ad's servers get the report before listeners do, because a
   * listener may dispose the manager.
   */
  completeAd(endcapEvent?: 'video_card_endcap_dismiss' | 'video_card_endcap_collapse'): void {
    if (endcapEvent) this.tracker.trackEvent(endcapEvent);
    this.tracker.trackEvent('instreamAdComplete');
    this.dispatchAdEvent('complete');
    if (endcapEvent) this.dispatchAdEvent(endcapEvent);
    this.advanceToNextAd();
  }

  skipAd(): void {
    this.dispatchAdEvent('skip');
    if (getAdsSdkFlags().isEnabled('skip_ad_pod_to_end')) this.stop();
    else this.advanceToNextAd();
  }

  endMutedAd(): void {
    this.dispatchAdEvent('MUTE_AD');
    this.advanceToNextAd();
  }

  // Failures

  /** Ends the ad. If it was loaded early and hasn't started yet, it gets another try at its start. */
  onMediaError(): void {
    if (this.hasShownAd) this.failCurrentAd(createAdPlayError(adErrors.mediaFailed, this.player.getError()));
    else this.unload();
  }

  onMediaLoadTimeout(): void {
    const { bitrate, loadTimeout } = this.renderingSettings;
    logMediaLoadTimeout(this.getCurrentAd(), bitrate);
    this.failCurrentAd(createAdPlayError(adErrors.mediaLoadTimeout, this.player.getError(), loadTimeout / 1000));
  }

  /** Reports the error, then starts the next ad. */
  override failCurrentAd(error: AdError): void {
    if (this.isDisposed()) return;
    // Ignores the events that the player raises while it stops: they would count as another failure.
    this.playback?.stopMonitoring();
    this.pingAdErrorUrls(error);
    const isLast = !this.hasNextAd();
    if (isLast && !this.hasShownAd) this.companions.emptyCompanionSlots();
    // Raises "log" in place of "adError" if another ad follows, or if other ads were shown and the last one can't even
    // be loaded.
    if (isLast && (this.playback || !this.hasShownAd)) this.dispatchEvent(new AdErrorEvent(error));
    else this.dispatchAdEvent('log', error);
    if (this.isDisposed()) return;
    if (isLast) {
      this.stop();
    } else {
      this.selectNextAd();
      if (!this.isDisposed()) this.start();
    }
  }

  // Called by the owner

  get player(): AdVideoPlayer {
    return this.videoPlayer!;
  }

  override skip(): void {
    if (!this.currentAd?.isSkippable()) return;
    const adUi = this.playback?.adUi;
    if (adUi) {
      adUi.skip();
    } else {
      this.tracker.trackEvent('skip');
      this.skipAd();
    }
  }

  override pause(): void {
    this.assertAdsManagerConfigured();
    const { endcap } = this.playback ?? {};
    if (endcap?.isShown()) endcap.pause();
    else this.player.pause();
  }

  /** Resumes the ad. Does nothing while a card or notice is shown before the ad, which then starts by itself. */
  override resume(): void {
    this.assertAdsManagerConfigured();
    const { endcap, mayPlay } = this.playback ?? {};
    if (endcap?.isShown()) endcap.play();
    else if (mayPlay) this.player.play();
  }

  override getCurrentTime(): number {
    this.assertAdsManagerConfigured();
    return this.player.getCurrentTime() + (this.playback?.endcap.getElapsedTime() ?? 0);
  }

  override getDuration(): number {
    this.assertAdsManagerConfigured();
    return this.player.getDuration();
  }

  override getRemainingTime(): number {
    const duration = this.getDuration();
    const time = this.getCurrentTime();
    return duration >= 0 && time >= 0 ? Math.max(duration - time, 0) : -1;
  }

  override getAdCpn(): string | undefined {
    return this.videoPlayer?.getAdCpn();
  }

  // Volume, which also applies to the next ad

  override getVolume(): number {
    this.assertAdsManagerConfigured();
    return this.player.isMuted() ? 0 : this.player.getVolume();
  }

  override setVolume(volume: number): void {
    this.assertAdsManagerConfigured();
    if (this.hasShownAd) this.player.setVolume(volume);
    else this.volume = volume;
  }

  startMuted(): void {
    this.volume = 0;
  }

  isVolumeOff(): boolean {
    return this.volume === 0;
  }

  muteVolume(): void {
    this.volumeBeforeMute = this.volume ?? 1;
    this.setVolume(0);
  }

  unmuteVolume(): void {
    this.setVolume(this.volumeBeforeMute);
  }

  onDisplayVolumeChange(): void {
    const volume = this.player.getVolume();
    if (volume === this.volume) return;
    this.volume = volume;
    this.playback?.adUi?.setMuteToggleState(volume === 0);
    this.dispatchAdEvent('volumeChange', { volume });
    if (volume === 0) this.dispatchAdEvent('mute');
  }

  // Called by players that draw the ad UI themselves

  override reportSkipShown(): void {
    this.reportAdEvent('skipshown');
  }

  override muteAdClicked(): void {
    if (adsSdkSettings.servicePlayerMode) this.tracker.trackEvent('mute_interaction_url');
  }

  override muteAd(): void {
    if (!adsSdkSettings.servicePlayerMode) return;
    this.tracker.trackEvent('mute_url');
    this.endMutedAd();
  }

  override whyThisAdClicked(): void {
    if (adsSdkSettings.servicePlayerMode) this.tracker.trackEvent('why_this_ad_url');
  }

  override whyThisAdClosed(): void {
    if (adsSdkSettings.servicePlayerMode) this.tracker.trackEvent('why_this_ad_got_it');
  }

  protected override onCompanionClick(): void {
    this.player.sendEngageEvent(1);
  }

  // The end

  /** Ends the current ad. Errors of listeners are only logged, so that the next ad or the content always follows. */
  private releaseAd(): void {
    const { playback } = this;
    this.playback = undefined;
    try {
      playback?.dispose();
    } catch (error) {
      logError(error);
    }
  }

  /** Releases the ad before the content resumes, because a listener may then start the next manager. */
  protected override releaseResources(): void {
    this.steps.dispose();
    if (this.hasShownAd && !this.display.usesServicePlayer()) this.releaseOwnElement();
    this.releaseAd();
    if (this.hasShownAd) {
      this.display.hide();
      this.dispatchAdEvent('contentResumeRequested');
      this.dispatchAdEvent('allAdsCompleted');
    }
    super.releaseResources();
  }

  /** Resets the toolkit's own media element, because phones would keep showing the ad's last video frame. */
  private releaseOwnElement(): void {
    const { player } = this;
    if (!player.isPaused() && !player.isEnded()) player.pause();
    if (isIos()) player.setCurrentTime(0.001);
    if (isHandheldIos() && player.isFullscreen()) player.leaveFullscreen();
  }
}
