import { type Event, EventDispatcher, type EventHandler } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { logError } from '../../../base/logging/error-log';
import { flatMap } from '../../../base/values/flat-map';
import { type AdError, AdErrorEvent, adErrors, createAdLoadError, createAdPlayError } from '../core/ad-errors';
import { AdEvent } from '../core/ad-event';
import { viewabilityImpressionNames } from '../core/ad-events';
import { canShowSkippableAds, canUseSdkAdUi, isMobileDevice } from '../core/devices';
import { AdsRenderingSettings, adsSdkSettings } from '../core/settings';
import type { DisplayContainerView } from '../display/ad-display-container';
import type { AdUi } from '../display/ad-ui';
import type { AdVideoPlayer } from '../display/ad-video-player';
import type { CompanionManager } from '../display/companion-manager';
import { buildErrorMacros, buildTrackingMacros } from '../model/ad-macros';
import { CompanionEventRelay } from '../model/companions';
import type { VastAd } from '../model/vast-ad';
import type { ActivityEventData } from '../tracking/activity-events';
import type { AdActivitySnapshot } from '../tracking/direct-monitor';
import { sendTrackingPings } from '../tracking/tracking-urls';
import { ActivityLink } from './activity-link';
import { AdEventTracker } from './ad-event-tracker';
import type { AdEventData, AdEventType, AdsManagerEvents } from './ads-manager-events';
import { CompanionHandOff } from './companion-hand-off';
import { mergeRenderingSettings } from './rendering-settings';

/** Tells managers apart without importing their classes. A new kind adds its name here. */
export type AdsManagerKind = 'video' | 'overlay' | 'vpaid' | 'flash_vpaid' | 'sequence' | 'waterfall' | 'schedule';

const viewModes = ['normal', 'fullscreen'] as const;
export type ViewMode = (typeof viewModes)[number];

/** Position and duration of the video to which the ads belong. */
export interface AdContent {
  readonly currentTime: number;
  readonly duration?: number;
}

/**
 * Plays a list of ads, one after the other. Its owner calls `configure`, `init` and `start`, then listens to events.
 * The manager disposes itself after the last ad, and a listener may dispose it at any event.
 */
export abstract class AdsManager extends EventDispatcher {
  abstract readonly kind: AdsManagerKind;
  protected currentAd: VastAd | undefined;
  protected viewMode: ViewMode = 'normal';
  protected volume: number | undefined;
  renderingSettings = new AdsRenderingSettings();
  display!: DisplayContainerView;
  protected content: AdContent = { currentTime: 0 };
  protected videoPlayer: AdVideoPlayer | undefined;
  protected adUi: AdUi | undefined;
  /** Reports the events of the current ad to its servers. */
  tracker = new AdEventTracker();
  private isInitialized = false;
  private configured = false;
  /** Listeners that stay until the manager is disposed. */
  protected readonly events = this.registerDisposable(new ListenerGroup(this));
  protected readonly companions = this.registerDisposable(new CompanionHandOff());
  private readonly activity = this.registerDisposable(new ActivityLink(() => this.getActivitySnapshot()));

  constructor(protected readonly ads: readonly VastAd[]) {
    super();
    ads.forEach(({ podInfo }, index) => {
      podInfo.totalAds = ads.length;
      podInfo.position = podInfo.positionInList = index + 1;
    });
  }

  override listen<Type extends keyof AdsManagerEvents>(
    type: Type,
    handler: (event: AdsManagerEvents[Type]) => unknown,
    capture?: boolean,
    context?: unknown,
  ): void {
    super.listen(type, handler as EventHandler, capture, context);
  }

  /** Raises the event. Errors of listeners are only logged, so that the ads go on. */
  override dispatchEvent(event: Event | string): boolean {
    try {
      return super.dispatchEvent(event);
    } catch (error) {
      logError(error);
      return true;
    }
  }

  /** Raises an event with the current ad. */
  dispatchAdEvent<Type extends AdEventType>(
    type: Type,
    ...data: Type extends keyof AdEventData ? [AdEventData[Type]] : []
  ): void {
    this.dispatchEvent(new AdEvent(type, this.currentAd, data[0]));
  }

  // Before the first ad

  setCompanionManager(manager: CompanionManager | undefined): void {
    this.companions.manager = manager;
  }

  /** Sets where and how the ads are shown. Only the first call has an effect. */
  configure(display: DisplayContainerView, settings?: Partial<AdsRenderingSettings>, content?: AdContent): void {
    if (this.configured) return;
    if (!display) throw createAdPlayError(adErrors.invalidValue, undefined, 'displayContainer');
    if (settings) this.setRenderingSettings(settings);
    if (content) this.content = content;
    this.display = display;
    this.ensureCurrentAd();
    this.activity.setPlace(this.ads, display.getUiContainer());
    this.videoPlayer = display.getVideoPlayer();
    this.configured = true;
  }

  setRenderingSettings(settings: Partial<AdsRenderingSettings>): void {
    this.renderingSettings = mergeRenderingSettings(this.renderingSettings, settings);
  }

  isConfigured(): boolean {
    return this.configured;
  }

  protected assertAdsManagerConfigured(): void {
    if (this.isConfigured()) return;
    throw createAdPlayError(adErrors.invalidUsage, undefined, 'Ads manager is not correctly configured.');
  }

  /** Whether ads may load before they start. Always false in the service's player. */
  canPreload(): boolean {
    return this.renderingSettings.enablePreloading && canUseSdkAdUi(this.display);
  }

  init(viewMode: ViewMode = 'normal'): void {
    this.assertAdsManagerConfigured();
    this.setViewMode(viewMode);
    this.isInitialized = true;
    this.activity.open();
    this.onLoaded();
  }

  /** Reports that the ads are ready to start. */
  protected onLoaded(): void {
    this.dispatchAdEvent('loaded');
  }

  /** Frees the media element if the ad was loaded early. The ad is loaded again when it starts. */
  unload(): void {}

  // The list of ads

  protected ensureCurrentAd(): void {
    if (this.currentAd) return;
    if (this.ads.length === 0) throw createAdPlayError(adErrors.noAssets);
    this.setCurrentAd(this.ads[0]);
    if (!this.ads[0].selectedCreative) throw createAdLoadError(adErrors.noAssets);
  }

  protected setCurrentAd(ad: VastAd | undefined): void {
    this.currentAd = ad;
    if (ad) this.tracker.adInstanceId = ad.instanceId;
    this.activity.setAd(ad);
  }

  getFirstAd(): VastAd | undefined {
    return this.ads[0];
  }

  /** Returns the current ad, if there is one. Unlike `getCurrentAd`, this never throws. */
  peekCurrentAd(): VastAd | undefined {
    return this.currentAd;
  }

  hasCurrentAd(): boolean {
    return this.peekCurrentAd() !== undefined;
  }

  /** Returns the current ad. Throws if there is none, or if this device can't show it. */
  getCurrentAd(): VastAd {
    const currentAd = this.peekCurrentAd();
    if (!currentAd) {
      throw createAdPlayError(adErrors.invalidUsage, undefined, `An ad has not been selected.\n${new Error().stack}`);
    }
    if (currentAd.isSkippable() && !canShowSkippableAds()) throw createUnsupportedError('skippablevideo');
    if (
      currentAd.selectedCreative?.getJavaScriptVpaidUrl() &&
      currentAd.getWrappers().some(({ extensions }) => extensions.adquix)
    ) {
      throw createUnsupportedError('vpaidWithSkippabilityOverride');
    }
    return currentAd;
  }

  /** Makes the next ad the current one. After the last ad, there is no current ad. */
  protected selectNextAd(): void {
    this.setCurrentAd(this.peekNextAd());
  }

  protected hasNextAd(): boolean {
    return this.peekNextAd() !== undefined;
  }

  protected peekNextAd(): VastAd | undefined {
    const index = this.currentAd ? this.ads.indexOf(this.currentAd) : -1;
    return index < 0 ? undefined : this.ads[index + 1];
  }

  isMobileWithoutContextualAds(): boolean {
    const chains = flatMap(this.ads, (ad) => ad.getChain());
    return isMobileDevice() && !chains.some((ad) => ad.isContextualNetworkAd());
  }

  // Playing

  start(): void {
    this.assertAdsManagerConfigured();
    if (!this.isInitialized) {
      throw createAdLoadError(adErrors.invalidUsage, undefined, 'Must call init before start.');
    }
  }

  stop(): void {
    this.destroy();
  }

  /** Disposes the manager. Errors are only logged, so that the caller can go on. */
  destroy(): void {
    try {
      this.dispose();
    } catch (error) {
      logError(error);
    }
  }

  /** Reports the error to the ad's servers and to listeners, then ends the ad. */
  failCurrentAd(error: AdError): void {
    this.dispatchEvent(new AdErrorEvent(this.pingAdErrorUrls(error)));
    this.stop();
  }

  pause(): void {}
  resume(): void {}
  skip(): void {}

  isPlaying(): boolean {
    return this.videoPlayer?.isPlaying() ?? false;
  }

  /** Returns the position in seconds, or -1 if it is unknown. */
  getCurrentTime(): number {
    return -1;
  }

  /** Returns the duration in seconds, or -1 if it is unknown. */
  getDuration(): number {
    return -1;
  }

  /** Returns the seconds that are left, or -1 if they are unknown. */
  getRemainingTime(): number {
    return -1;
  }

  getVolume(): number {
    return this.volume ?? 0;
  }

  setVolume(volume: number): void {
    this.volume = volume;
    if (volume >= 0 && volume <= 1) return;
    this.dispatchEvent(new AdErrorEvent(createAdPlayError(adErrors.invalidValue, undefined, 'volume', volume)));
  }

  /** Start times of a schedule's breaks, in seconds. */
  getCuePoints(): readonly number[] {
    return [];
  }

  /** Id of the ad's playback in the service's statistics. */
  getAdCpn(): string | undefined {
    return undefined;
  }

  getActivitySnapshot(): AdActivitySnapshot {
    return {
      currentTime: this.getCurrentTime(),
      duration: this.getDuration(),
      isPlaying: this.isPlaying(),
      isVpaid: Boolean(this.currentAd?.selectedCreative?.getJavaScriptVpaidUrl()),
      isZuvio: adsSdkSettings.servicePlayerMode,
      volume: this.getVolume(),
    };
  }

  // Size and view mode

  resize(_width: number, _height: number, viewMode: ViewMode): void {
    this.setViewMode(viewMode);
  }

  expand(): void {
    this.assertAdsManagerConfigured();
    this.setViewMode('fullscreen');
  }

  collapse(): void {
    this.assertAdsManagerConfigured();
    this.setViewMode('normal');
  }

  setViewMode(viewMode: ViewMode): void {
    if (!viewModes.includes(viewMode)) {
      throw createAdPlayError(adErrors.invalidValue, undefined, 'view mode', viewMode);
    }
    this.viewMode = viewMode;
  }

  // Called by players that draw the ad UI themselves

  reportSkipShown(): void {}
  muteAdClicked(): void {}
  muteAd(): void {}
  whyThisAdClicked(): void {}
  whyThisAdClosed(): void {}

  /** Handles a message from the host page, which runs a Flash ad for the toolkit. */
  onHostFlashVpaidMessage(_message: unknown): void {}

  // Reports to the ad's servers

  /** Reports to the ad's servers that the viewer has left while the ad played. */
  abandon(): void {
    this.tracker.trackEvent('abandon');
  }

  /**
   * Reports the ad's impression, for owners that use the ad without showing it. If the ad starts all the same, its
   * impression isn't reported again.
   */
  pingAdUrls(macros?: Readonly<Record<string, unknown>>): void {
    const { currentAd, tracker, videoPlayer } = this;
    if (!adsSdkSettings.servicePlayerMode || !currentAd || !tracker.claimImpression()) return;
    sendTrackingPings([...new Set(currentAd.getImpressionUrlsOfChain())], {
      ...buildTrackingMacros(currentAd, videoPlayer),
      ...macros,
    });
  }

  /** Reports the error to the ad's servers, and returns it. */
  pingAdErrorUrls(error: AdError, ad = this.currentAd): AdError {
    if (ad) sendTrackingPings(ad.getErrorUrlsOfChain(), buildErrorMacros(error, ad, this.videoPlayer));
    return error;
  }

  /** For overlays. Reports the pictures that still haven't come when their overlay ends by itself. */
  reportLatePictures(): void {}

  /** Hides an overlay whose content the page shows beside the player. Its events are still reported. */
  drawNothing(): void {
    const ad = this.getFirstAd();
    if (ad) ad.isShownElsewhere = true;
  }

  /** Delays the impression of an ad that only consists of companions: it is reported when the companions are shown. */
  leaveImpressionToCompanions(): void {
    const service = this.companions.manager?.getCompanionService();
    if (service && this.currentAd) service.impressionUrls = this.currentAd.impressionUrls.splice(0);
  }

  /** Reports an event to the ad's servers, then to listeners. */
  reportAdEvent(type: Exclude<AdEventType, keyof AdEventData>): void {
    this.tracker.trackEvent(type);
    this.dispatchAdEvent(type);
  }

  /** Reports how much of the ad was seen. Managers with a `VideoAdEventMonitor` don't need this method. */
  protected onActivityMonitorEvent({ type, data }: AdEvent): void {
    const { eventName, queryId } = data as ActivityEventData;
    if (queryId !== this.currentAd?.instanceId) return;
    const name = type === 'externalActivityEvent' ? eventName : type;
    const known = viewabilityImpressionNames.find((other) => other === name);
    if (known) this.reportAdEvent(known);
  }

  /**
   * For ads that are programs. Tells the ad UI the time in seconds, because it shows the ad's icons only at certain
   * times.
   */
  protected updateAdUiTime(time: number, duration: number): void {
    if (time >= 0 && duration >= 0) this.adUi?.update(time, 0, duration, 0, 0);
  }

  /** Pauses the ad, because a click on its icon opens another page. */
  protected onVideoIconClicked(): void {
    if (!this.renderingSettings.suppressClickThrough) this.pause();
  }

  // Companions

  /** Shows the ad's companions. Throws if required ones can't be shown. */
  protected fillCompanions(ad: VastAd): void {
    if (!ad.companionsAllowed) return;
    const events = this.companions.fillCompanions(ad, () => this.onCompanionClick());
    if (events && adsSdkSettings.servicePlayerMode) {
      this.dispatchAdEvent('companionInitialized', new CompanionEventRelay(ad, events));
    }
  }

  protected onCompanionClick(): void {}

  protected override releaseResources(): void {
    this.currentAd?.setSelectedCreative(undefined);
    this.currentAd = undefined;
    this.configured = false;
    this.adUi?.dispose();
    this.adUi = undefined;
    super.releaseResources();
  }
}

const createUnsupportedError = (type: string) => createAdPlayError(adErrors.unsupportedAdType, undefined, type);
