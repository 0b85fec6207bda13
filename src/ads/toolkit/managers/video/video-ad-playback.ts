/*
 * Runs one ad from loading to its end. The constructor already builds the UI, starts the
 * monitoring and loads the file; `show()` and `play()` are separate steps that follow. Most events
 * of the player and the UI pass through the monitor, and from there either go straight to the ads
 * manager or to a table of handlers in the class. Playback may be held back by the advertiser's
 * card and then by a notice. Disposing the object cancels what is pending and unloads the file if
 * the player still holds it.
 */
import { Disposable } from '../../../../base/events/disposable';
import type { Event } from '../../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../../base/events/listener-group';
import { logError } from '../../../../base/logging/error-log';
import { getIosVersion, isHandheldIos } from '../../../../base/page/user-agent';
import { adErrors, createAdPlayError } from '../../core/ad-errors';
import { isMobileDevice } from '../../core/devices';
import { adsSdkSettings, getAdsSdkFlags } from '../../core/settings';
import type { AdUi } from '../../display/ad-ui';
import { buildTrackingMacros } from '../../model/ad-macros';
import { getVideoIdFromAdUrl } from '../../model/ad-urls';
import { LinearCreative, type MediaFile } from '../../model/creatives';
import type { VastAd } from '../../model/vast-ad';
import { hasOnlyWebsiteCards } from '../../model/website-cards';
import { getLatencyLogger } from '../../tracking/latency-logger';
import { openUrlInNewWindow } from '../../tracking/tracking-urls';
import { AdInfoButton } from '../../ui/ad-info-button';
import type { AdUiConfig } from '../../ui/ad-ui-config';
import { VideoAdUi } from '../../ui/video-ad-ui';
import type { AdEventType } from '../ads-manager-events';
import { AdEndcap } from './ad-endcap';
import { buildAdPlaybackOptions } from './ad-playback-options';
import { buildAdUiConfig, getAdvertiserDomain, isPharmaAd, showsAdvertiserDomain } from './ad-ui-settings';
import { AdVideoLinks } from './ad-video-links';
import { AdVideoLookup } from './ad-video-metadata';
import { InterstitialNotice } from './interstitial-notice';
import { getPlayedCreative } from './media-choice';
import { VideoAdEventMonitor } from './video-ad-event-monitor';
import type { VideoAdsManager } from './video-ads-manager';

/** If an ad can be skipped, its view counts as "engaged" after this many seconds. */
const ENGAGED_VIEW = 30;
/** Allowed difference in seconds between a file's duration and the one in the ad server's response. */
const DURATION_TOLERANCE = 2;
const PRECAP_MS = 2000;

/** Events of the monitor that the ads manager raises, too, together with the current ad. */
const passedEvents = [
  'impression',
  'viewable_impression',
  'firstquartile',
  'midpoint',
  'thirdquartile',
  'pause',
  'resume',
  'videoClicked',
] as const satisfies readonly AdEventType[];

/** Events of the ad UI that are passed on unchanged. */
const passedUiEvents = ['urlNavigationRequested', 'zv-show-toast', 'videoIconClicked'];

/** Plays one ad: loads its file, shows its UI, reports its events and handles the viewer's clicks. */
export class VideoAdPlayback extends Disposable {
  readonly adUi: AdUi | undefined;
  private readonly adInfoButton: AdInfoButton | undefined;
  /**
   * Must stay above `macros`, whose initializer reads this field.
   */
  readonly player = this.manager.player;
  /**
   * This part and the next two receive the object while it is half built: `adUi` and the fields
   * below aren't set yet, so their constructors can't rely on them.
   */
  readonly endcap = this.registerDisposable(new AdEndcap(this));
  readonly metadata = this.registerDisposable(new AdVideoLookup(this));
  readonly links = new AdVideoLinks(this);
  private readonly macros = buildTrackingMacros(this.ad, this.player);
  private readonly monitor = this.registerDisposable(new VideoAdEventMonitor(this.manager.tracker));
  private readonly sources = this.registerDisposable(new ListenerGroup(this));
  /** Address of the ad's file, as the player returns it. */
  private loadedUrl = '';
  hasStarted = false;
  /** False until the advertiser's card and the notice before the ad have disappeared. */
  mayPlay = false;
  /**
   * Limits the comparison of durations to one run per ad, although time updates keep coming.
   */
  private isDurationChecked = false;
  private wasPausedBeforeAdInfo = false;
  private isPrecapShown = false;
  private readonly dispatchedOnce = new Set<string>();

  /**
   * The keys also serve as the list of event types to listen for, so a new entry needs no other
   * registration, and no type can arrive without a handler.
   */
  private readonly monitorHandlers: Readonly<Record<string, () => void>> = {
    start: () => this.onStart(),
    complete: () => this.onComplete(),
    click: () => this.onClick(),
    skipshown: () => this.manager.dispatchAdEvent('skippableStateChanged'),
    // During the endcap the video is already over, so a skip ends the endcap and not the ad.
    skip: () => (this.endcap.isShown() ? this.endcap.skip() : this.manager.skipAd()),
    engagedview: () => {
      this.links.sendStatsPing();
      this.manager.dispatchAdEvent('engagedview');
    },
    error: () => this.manager.onMediaError(),
    mediaLoadTimeout: () => this.manager.onMediaLoadTimeout(),
    videoLearnMoreClicked: () => this.onLearnMore(),
    videoAuthorIconClicked: () => this.links.openChannelPage(),
    videoAuthorClicked: () => this.links.openChannelPage(),
    videoTitleClicked: () => this.links.openWatchPage(),
    videoShareClicked: () => this.links.openShareUrl(),
    videoShareShown: () => this.links.sendShareShownPing(),
    videoMuteClicked: () => this.manager.muteVolume(),
    videoUnmuteClicked: () => this.manager.unmuteVolume(),
    why_this_ad_url: () => this.onAdInfoOpened(),
    why_this_ad_got_it: () => this.onAdInfoClosed(),
    MUTE_AD: () => this.manager.endMutedAd(),
  };

  constructor(
    readonly manager: VideoAdsManager,
    readonly ad: VastAd,
    private readonly file: MediaFile,
  ) {
    super();
    // An ID found in the file's address replaces the one that the ad had; without one, the old
    // value stays.
    ad.serviceVideoId = getVideoIdFromAdUrl(file.url) ?? ad.serviceVideoId;
    if (ad.extensions.Adlume?.uiSettings.isAudioMutedOnStart) manager.startMuted();
    // Only one of the two is created. If building the UI fails, `adUi` stays undefined and no info
    // button takes its place.
    if (manager.renderingSettings.useVideoAdUi) this.adUi = this.createAdUi();
    else this.adInfoButton = this.createAdInfoButton();
    // Not awaited: the ad loads without waiting for its cards.
    void this.metadata.pushAdInfoCards();
    // Comes after the UI or button is created, because the monitor listens to them, and before
    // loading, so that no event raised during the load is missed.
    this.attachEventMonitor();
    this.loadAdMedia();
  }

  private buildAdUiConfig(): AdUiConfig {
    const { ad, file, macros, manager } = this;
    const hasFreeTouch = manager.isMobileWithoutContextualAds() && manager.display.hasCustomClickElement();
    const config = buildAdUiConfig(ad, file.url, manager.renderingSettings, macros, hasFreeTouch);
    config.setAdInfoTooltip(ad.getExtension('why_this_ad', true), ad.getExtension('mute', true));
    return config;
  }

  /**
   * Creates the UI over the ad. Returns nothing if the ad server's settings are invalid: the ad then plays without a
   * UI.
   */
  private createAdUi(): AdUi | undefined {
    const { ad, manager } = this;
    const container = manager.display.getUiContainer();
    try {
      const config = this.buildAdUiConfig();
      const adUi = new VideoAdUi(config, container, 1000 * ad.getDuration(), ad.getBreakType());
      // Registered before the calls that follow, so a UI that fails in one of them is still
      // disposed with the ad.
      this.registerDisposable(adUi);
      adUi.setMuteToggleState(manager.isVolumeOff());
      // The text is only set if there is a page to open and no "Learn more" button that leads to
      // it.
      if (this.getClickThroughUrl() && !config.showLearnMore) {
        adUi.setVisitAdvertiserText(showsAdvertiserDomain() ? getAdvertiserDomain(ad) : '');
      }
      return adUi;
    } catch (error) {
      logError(error);
      return undefined;
    }
  }

  /**
   * Creates a button that explains the ad, on phones that play videos only in fullscreen. It is visible before and
   * after the ad.
   */
  private createAdInfoButton(): AdInfoButton | undefined {
    const isWanted = getAdsSdkFlags().isEnabled('mweb_add_ad_info_button_on_fullscreen_only_devices');
    // All three conditions must hold: with the flag on, an iPhone with iOS 9 gets the button and
    // one with iOS 10 doesn't.
    if (!isWanted || !isHandheldIos() || getIosVersion() >= 10) return undefined;
    return this.registerDisposable(new AdInfoButton(this.buildAdUiConfig(), this.manager.display.getUiContainer()));
  }

  private attachEventMonitor(): void {
    const { ad, adInfoButton, adUi, macros, manager, monitor, player, sources } = this;
    // Without a page to open, the display's own element is left out. The monitor then takes clicks
    // from the UI, or from the player if there is no UI.
    const clickElement = this.getClickThroughUrl() ? manager.display.getClickElement() : null;
    // The tracker has to know the ad before monitoring starts, as the monitor sends its reports
    // through it.
    manager.tracker.trackAd(ad, ad.selectedCreative, macros);
    // Other ads keep -1, which turns the engaged view off. A skippable ad of 15 seconds never
    // reaches 30, so the monitor counts it when it ends.
    if (ad.isSkippable()) monitor.engagedViewSeconds = ENGAGED_VIEW;
    monitor.startAdMonitoring(ad, { player, adUi, adInfoButton, clickElement });
    // The cast only satisfies the signature. At run time the type can be any entry of
    // `passedEvents`.
    sources.listen(monitor, passedEvents, ({ type }: Event) => manager.dispatchAdEvent(type as 'impression'));
    sources.listen(monitor, passedUiEvents, (event: Event) => manager.dispatchEvent(event));
    sources.listen(monitor, Object.keys(this.monitorHandlers), ({ type }: Event) => this.monitorHandlers[type]());
    sources.listen(player, 'loaded', () => manager.dispatchAdEvent('adCanPlay'));
    sources.listen(player, 'timeUpdate', this.onAdTimeUpdate);
    sources.listen(player, 'volumeChange', () => manager.onDisplayVolumeChange());
    sources.listen(player, 'cardsStateChange', () => adUi?.setDrawerOpen(player.isInfoCardDrawerOpen()));
    sources.listen(player, 'shareClicked', () => this.links.onShareClicked());
  }

  private loadAdMedia(): void {
    const { ad, adUi, file, manager, metadata, player } = this;
    const traits = {
      isPharma: isPharmaAd(ad, file.url),
      hasCallToAction: metadata.appliesWebsiteActionCta(),
      hasOnlyWebsiteCards: hasOnlyWebsiteCards(ad),
    };
    player.setPlaybackOptions(buildAdPlaybackOptions(ad, manager.renderingSettings, adUi, traits));
    player.load(file.url, file.mimeType);
    // Read back from the player rather than taken from the file, because the check on release
    // compares it with what the player returns then.
    this.loadedUrl = player.getVideoUrl();
  }

  // Showing the ad

  show(): void {
    const { ad, adUi } = this;
    // Without a UI there is nothing to show, but `play()` still works.
    if (!adUi) return;
    adUi.setClickLayerActive(Boolean(this.getClickThroughUrl()));
    const { selectedCreative } = ad;
    if (selectedCreative instanceof LinearCreative && selectedCreative.icons.length > 0) {
      adUi.setAdIcons(selectedCreative.icons);
    }
    adUi.show();
  }

  /** Plays the ad, after the advertiser's card if there is one. */
  play(): void {
    const { brandPrecapAdId, showBrandPrecap } = this.adUi?.config ?? {};
    // A card without an ad ID fits any ad. A card for ad "7" isn't shown before ad "8", which goes
    // straight on to the notice or the video.
    const isForThisAd = brandPrecapAdId === undefined || brandPrecapAdId === this.ad.id;
    if (showBrandPrecap && isForThisAd && !isMobileDevice()) this.runBrandPrecap();
    else this.playAfterNotice();
  }

  private runBrandPrecap(): void {
    const { adUi, manager, player } = this;
    const flags = getAdsSdkFlags();
    const isForced = flags.isEnabled('use_forced_brand_precap_duration');
    const duration = isForced ? flags.getNumber('forced_brand_precap_duration_ms') : PRECAP_MS;
    // Remembers that the controls were hidden here, so that `endBrandPrecap()` brings them back
    // exactly once.
    this.isPrecapShown = true;
    player.hideControls();
    adUi?.playBrandPrecap(duration);
    manager.steps.runAfter(duration, () => {
      // The ad may have been disposed while the card was showing. Going on would start a video
      // that has already been given up.
      if (this.isDisposed()) return;
      this.endBrandPrecap();
      this.playAfterNotice();
    });
  }

  private endBrandPrecap(): void {
    // Runs both after the delay and on release. The flag makes the second call do nothing, so
    // controls that were hidden for another reason stay hidden.
    if (!this.isPrecapShown) return;
    this.isPrecapShown = false;
    this.player.showControls();
  }

  /** Plays the ad. Phones that play videos only in fullscreen first show a notice that an ad follows. */
  private playAfterNotice(): void {
    const { display, renderingSettings } = this.manager;
    // Both are needed: with the setting on, iOS 9 still gets the notice, while iOS 10 plays at
    // once.
    const playsInline = renderingSettings.notFullscreenOnlyDevice && getIosVersion() >= 10;
    // Registering the notice ties it to this ad: disposal during the notice also cancels the start
    // of the video.
    if (!isHandheldIos() || playsInline) this.playVideo();
    else this.registerDisposable(new InterstitialNotice(() => this.playVideo())).attachTo(display.getUiContainer());
  }

  private playVideo(): void {
    // Set before the call, so that code that runs during `play()` already sees it.
    this.mayPlay = true;
    this.player.play();
  }

  private onStart(): void {
    const { adUi, manager } = this;
    // Has to precede `showPageCompanion()`, which does nothing until the ad has started.
    this.hasStarted = true;
    getLatencyLogger().markLatency('ff');
    manager.dispatchAdEvent('start');
    this.showPageCompanion();
    adUi?.setAdStarted();
  }

  /** Some pages draw the ad's companion by themselves. Raises the event that tells them to show it. */
  showPageCompanion(): void {
    const { servicePlayerMode, pageRendersCompanions } = adsSdkSettings;
    const { companionsAllowed, playerRenderer } = this.ad;
    // A call before the start is simply dropped; `onStart()` makes the call again.
    if (!servicePlayerMode || !pageRendersCompanions || !this.hasStarted) return;
    if (!companionsAllowed || !playerRenderer) return;
    this.manager.dispatchAdEvent('zuvioVantorCompanionShow');
  }

  onAdTimeUpdate(): void {
    const { adUi, endcap, manager, player } = this;
    const duration = manager.getDuration();
    const time = manager.getCurrentTime();
    // Negative values can't be drawn or compared. The duration check therefore waits for the first
    // update in which both values are usable.
    if (duration < 0 || time < 0) return;
    if (!this.isDurationChecked) this.checkDuration();
    const { position, totalAds } = this.ad.podInfo;
    // While the endcap is shown, the whole duration counts as buffered, whatever the player
    // reports.
    adUi?.update(time, endcap.isShown() ? duration : player.getBufferedTime(), duration, position, totalAds);
  }

  /** Reports to the ad's servers if the file's duration isn't the announced one. The ad plays on. */
  private checkDuration(): void {
    this.isDurationChecked = true;
    const { ad, manager, player } = this;
    const promised = ad.getDuration();
    const difference = Math.abs(player.getDuration() - promised);
    // Applies to VAST 3 only, and only if a duration was announced. With 30 seconds announced, a
    // file of 33.5 seconds is reported as "3.50", while one of 31.5 seconds is within the
    // tolerance.
    if (ad.vastVersion === 3 && promised > 0 && difference > DURATION_TOLERANCE) {
      manager.pingAdErrorUrls(createAdPlayError(adErrors.durationMismatch, undefined, difference.toFixed(2)));
    }
  }

  private onComplete(): void {
    // If the endcap is shown, the ad isn't completed here and stays current.
    if (!this.endcap.showEndcap()) this.manager.completeAd();
  }

  // Actions of the viewer

  getClickThroughUrl(): string | undefined {
    // Besides opening the page, this value decides whether the click layer is active and which
    // element is watched for clicks.
    return getPlayedCreative(this.ad)?.clickThroughUrl;
  }

  /** Opens the advertiser's page. If there is a button for that, a click on the ad only pauses or resumes it. */
  private onClick(): void {
    // The monitor doesn't report a click on an ad with this button to the servers, but still
    // dispatches it, so it arrives here.
    if (!this.adUi?.config.showLearnMore) this.openClickThrough();
    else if (this.player.isPaused()) this.manager.resume();
    else this.manager.pause();
  }

  private onLearnMore(): void {
    this.endcap.reportAction();
    if (!adsSdkSettings.servicePlayerMode) this.links.sendStatsPing();
    this.openClickThrough();
    this.player.pause();
  }

  private openClickThrough(): void {
    const { embeddedInPlayer, servicePlayerMode } = adsSdkSettings;
    const opensPage = embeddedInPlayer || servicePlayerMode;
    const url = this.getClickThroughUrl();
    if (opensPage && url) openUrlInNewWindow(url);
    // The two modes differ. If pages are opened here, the event needs an address but not a started
    // ad. Otherwise no window opens, and the event is raised once the ad has started, even without
    // an address.
    if (opensPage ? url : this.hasStarted) this.manager.dispatchAdEvent('click');
  }

  private onAdInfoOpened(): void {
    const { manager, player } = this;
    // Must be read before the pause below, which would hide whether the viewer had paused the ad.
    this.wasPausedBeforeAdInfo = player.isPaused();
    manager.pause();
    this.dispatchOnce('why_this_ad_url');
  }

  private onAdInfoClosed(): void {
    // An ad that the viewer had paused beforehand stays paused.
    if (!this.wasPausedBeforeAdInfo) this.manager.resume();
    this.dispatchOnce('why_this_ad_got_it');
  }

  private dispatchOnce(type: 'why_this_ad_url' | 'why_this_ad_got_it'): void {
    if (this.dispatchedOnce.has(type)) return;
    // Marked before the event is raised, so a listener that triggers the same type again can't
    // cause a second one. Pausing and resuming aren't limited this way and happen each time.
    this.dispatchedOnce.add(type);
    this.manager.dispatchAdEvent(type);
  }

  stopMonitoring(): void {
    // Disposing the monitor is final, so this object can't report events again. The UI and the
    // loaded file are left alone.
    this.monitor.dispose();
    this.sources.removeAll();
  }

  /** Unloads the ad, unless the player has already loaded another one. */
  protected override releaseResources(): void {
    // Brings the controls back if the ad is dropped while its card is showing.
    this.endBrandPrecap();
    super.releaseResources();
    // Comes after the registered parts are released, so the monitor no longer reacts to events
    // that unloading may cause.
    if (this.player.getVideoUrl() === this.loadedUrl) this.player.unload();
  }
}
