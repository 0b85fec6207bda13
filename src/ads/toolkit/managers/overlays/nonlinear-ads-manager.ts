import { DomListenerGroup } from '../../../../base/dom/dom-listener-group';
import { setElementClass } from '../../../../base/dom/element-classes';
import { EventDispatcher } from '../../../../base/events/event-dispatcher';
import { translateMessage } from '../../../../base/page/message-table';
import { passFocusOn } from '../../../../ui/focus-passing';
import { type AdError, AdErrorEvent, adErrors, createAdPlayError } from '../../core/ad-errors';
import { getElementBounds } from '../../core/element-measures';
import { adsSdkSettings } from '../../core/settings';
import { renderTemplateToElement } from '../../core/templates';
import { adInfoEvents } from '../../display/ad-ui';
import { buildTrackingMacros } from '../../model/ad-macros';
import type { Creative } from '../../model/creatives';
import { CompanionCreative, type Size } from '../../model/resource-creatives';
import type { VastAd } from '../../model/vast-ad';
import { getLatencyLogger } from '../../tracking/latency-logger';
import { sendAdsSdkLogPing } from '../../tracking/log-ping';
import { AdInfoPopup } from '../../ui/ad-info-popup';
import { overlayActionTrayTemplate } from '../../ui/popup-templates';
import { getActivityEvents } from '../activity-link';
import type { AdEventTracker } from '../ad-event-tracker';
import { AdsManager, type ViewMode } from '../ads-manager';
import { announceView, OverlayFrame } from './overlay-frames';

const UNFIT_LOG_ID = 38;
/** From this width in pixels on, an overlay leaves no room for buttons beside it. */
const WIDE_OVERLAY = 728;
/** Width in pixels. The buttons would cover most of a narrower overlay, such as a short text without a size. */
const NARROW_OVERLAY = 100;

/** Shows an ad over the content, which plays on. */
export class NonlinearAdsManager extends AdsManager {
  readonly kind = 'overlay';
  protected frame: OverlayFrame | undefined;
  protected isShown = false;
  /** Reports that wait until the overlay is in the page. */
  private deferredActions: (() => void)[] = [];
  /**
   * Overlays whose picture hasn't loaded. They don't count as seen. Each has its ad until the picture's failure is
   * reported.
   */
  protected readonly unloaded = new Map<CompanionCreative, VastAd | undefined>();
  private adInfoPopup: AdInfoPopup | undefined;
  private readonly adInfoEvents = this.registerDisposable(new EventDispatcher());
  protected readonly domEvents = this.registerDisposable(new DomListenerGroup(this));

  override init(viewMode?: ViewMode): void {
    super.init(viewMode);
    const types = ['measurable_impression', 'viewable_impression', 'externalActivityEvent'];
    this.events.listen(getActivityEvents(), types, this.onActivityMonitorEvent);
  }

  /** Shows the overlay. Throws if it has no content, doesn't fit into the player, or would be covered. */
  override start(): void {
    super.start();
    const error = this.findCover();
    if (error) throw error;
    this.tracker.trackEvent('show_ad');
    const element = this.buildOverlay();
    this.reportOverlay(getOverlayCreative(this.currentAd)?.getElement() ?? element);
    if (!this.currentAd?.isShownElsewhere) this.placeOverlay(element);
    this.isShown = true;
    const actions = this.deferredActions;
    this.deferredActions = [];
    for (const action of actions) if (!this.isDisposed()) action();
  }

  private reportOverlay(overlay: HTMLElement | undefined): void {
    getActivityEvents().setOverlay(overlay, this.display.getUiContainer());
  }

  private placeOverlay(element: HTMLElement): void {
    // An overlay without a size gets that of its picture. So its size is checked again when the picture has loaded.
    element.addEventListener('load', () => this.endWithError(this.findMisfit()), true);
    this.display.getCreativeContainer().appendChild(element);
    this.checkOverlayFits();
  }

  /** Delays the overlay's impression until its picture has loaded. Does nothing for texts, markup and frames. */
  private awaitPicture(ad: VastAd, creative: CompanionCreative): void {
    const picture = creative.creativeKind === 'Image' && creative.getElement().querySelector('img');
    if (!picture || this.currentAd?.isShownElsewhere) return;
    this.unloaded.set(creative, ad);
    this.domEvents.listen(picture, 'load', () => this.onPictureLoaded(creative));
    this.domEvents.listen(picture, 'error', () => this.onPictureMissing(ad, creative));
  }

  private onPictureLoaded(creative: CompanionCreative): void {
    this.unloaded.delete(creative);
    const element = creative.getElement();
    // The overlay may be closed or too large, or another one may have its turn.
    if (!element.isConnected) return;
    const error = this.findCover();
    if (error) this.endWithError(error);
    else announceView(element);
  }

  /** Reports the error. Ends the ad if this was its only picture: just the buttons would be left. */
  private onPictureMissing(ad: VastAd, creative: CompanionCreative): void {
    if (!this.frame) return;
    this.unloaded.set(creative, undefined);
    const error = this.pingAdErrorUrls(createAdPlayError(adErrors.noAssets), ad);
    if (this.frame.overlays.length === 1) this.endWithError(error);
  }

  override reportLatePictures(): void {
    // The viewer may have closed the overlay already.
    if (!this.frame) return;
    this.unloaded.forEach((ad) => {
      if (ad) this.pingAdErrorUrls(createAdPlayError(adErrors.noAssets), ad);
    });
  }

  /** Reports and returns an error if other things hide the overlay. They never hide an ad that interrupts the content. */
  private findCover(): AdError | undefined {
    const { currentAd, renderingSettings } = this;
    const isOverContent = !currentAd?.isShownElsewhere && !currentAd?.isLinear();
    const isHidden = isOverContent && renderingSettings.isContentCovered();
    return isHidden ? this.pingAdErrorUrls(createAdPlayError(adErrors.nonLinearCovered)) : undefined;
  }

  private endWithError(error: AdError | undefined): void {
    if (!error) return;
    this.dispatchEvent(new AdErrorEvent(error));
    this.stop();
  }

  protected runOnceShown(action: () => void): void {
    if (this.isShown) action();
    else this.deferredActions.push(action);
  }

  // The overlay

  protected buildOverlay(): HTMLElement {
    const ad = this.currentAd!;
    const creative = getOverlayCreative(ad);
    if (!creative) throw this.pingAdErrorUrls(createAdPlayError(adErrors.noAssets));
    creative.setCreativeEventHandler(this.domEvents);
    creative.setClickHandler((event) => this.onOverlayClick(event));
    creative.setCreativeViewHandler(() => this.onCreativeView(ad, creative));
    this.showCompanions(ad);
    this.trackOverlay(this.tracker, ad, creative);
    return this.showOverlay([creative.getElement()]);
  }

  private showCompanions(ad: VastAd): void {
    if (adsSdkSettings.pageRendersCompanions && ad.playerRenderer) {
      if (ad.companionsAllowed) this.dispatchAdEvent('zuvioVantorCompanionShow');
      return;
    }
    try {
      this.fillCompanions(ad);
    } catch (error) {
      throw this.pingAdErrorUrls(createAdPlayError(adErrors.missingCompanions, error));
    }
  }

  protected trackOverlay(tracker: AdEventTracker, ad: VastAd, creative: CompanionCreative): void {
    tracker.trackAd(ad, creative, buildTrackingMacros(ad, this.videoPlayer));
    for (const url of creative.getChainClickTrackingUrls()) tracker.trackingEvents.addTrackingUrl('click', url);
    this.awaitPicture(ad, creative);
  }

  protected showOverlay(elements: readonly HTMLElement[]): HTMLElement {
    this.frame?.dispose();
    const frame = this.createOverlayFrame(elements, () => this.closeOverlay(false));
    this.frame = frame;
    const element = frame.getElement();
    const isFullscreen = adsSdkSettings.servicePlayerMode && this.viewMode === 'fullscreen';
    setElementClass(element, 'autoalign', this.renderingSettings.centersOverlays);
    setElementClass(element, 'viewmode-fullscreen', isFullscreen);
    this.domEvents.listen(element, 'click', (event: MouseEvent) => event.stopPropagation());
    if (this.currentAd?.isContextualNetworkAd() || this.renderingSettings.showOverlayButtons) {
      this.addActionTray(frame.displayElement);
    }
    return element;
  }

  protected createOverlayFrame(elements: readonly HTMLElement[], close: () => void): OverlayFrame {
    return new OverlayFrame(elements, close);
  }

  protected addActionTray(element: HTMLElement): void {
    const template = overlayActionTrayTemplate(translateMessage('Ad info'), translateMessage('Close'));
    const tray = renderTemplateToElement(template);
    const [infoButton, closeButton] = ['ad-info-padding', 'close-padding'].map(
      (name) => tray.getElementsByClassName(name)[0],
    );
    this.attachAdInfo(infoButton);
    this.domEvents.listen(closeButton, 'click', () => this.onCloseClicked());
    setElementClass(element, 'wide-overlay-ad', this.getOverlayWidth() >= WIDE_OVERLAY);
    element.appendChild(tray);
  }

  private getOverlayWidth(): number {
    return this.currentAd?.getSize().width ?? 0;
  }

  private attachAdInfo(button: Element): void {
    const ad = this.currentAd;
    if (!ad) return;
    const popup = new AdInfoPopup(ad.getExtension('why_this_ad', true), ad.getExtension('mute', true));
    this.adInfoPopup = popup;
    this.domEvents.listen(button, 'click', () =>
      popup.openAdInfoPopup(button.closest('.html5-video-player'), this.adInfoEvents),
    );
    for (const type of adInfoEvents) this.adInfoEvents.listen(type, () => this.onAdInfoEvent(type));
    // Closes the overlay when the viewer mutes the ad.
    this.adInfoEvents.listen('MUTE_AD', () => this.closeOverlay(true));
  }

  private onAdInfoEvent(type: (typeof adInfoEvents)[number]): void {
    if (type === 'why_this_ad_url' || type === 'why_this_ad_got_it') this.reportAdEvent(type);
    else this.tracker.trackEvent(type);
  }

  /** Ends the ad and throws if the overlay is too large. */
  protected checkOverlayFits(): void {
    const error = this.findMisfit();
    if (!error) return;
    this.stop();
    throw error;
  }

  /** Returns an error if the overlay is too large, and reports it to the ad's servers. */
  protected findMisfit(extraWidth = 0, extraHeight = 0): AdError | undefined {
    const { currentAd, frame } = this;
    if (!frame) return undefined;
    getOverlayCreative(currentAd)?.fitToContent();
    const room = getElementBounds(this.display.getCreativeContainer());
    const { displayElement } = frame;
    const content = adsSdkSettings.servicePlayerMode ? displayElement.firstElementChild : null;
    const overlay = getElementBounds(content ?? displayElement);
    setElementClass(displayElement, 'narrow-overlay-ad', overlay.width > 0 && overlay.width < NARROW_OVERLAY);
    if (overlay.width + extraWidth <= room.width && overlay.height + extraHeight <= room.height) return undefined;
    const fields = {
      ...(currentAd?.adsRequest && { pid: getLatencyLogger().publisherId }),
      cz: formatSize(overlay),
      sz: formatSize(room),
      ct: getOverlayCreative(currentAd)?.creativeType,
      vm: this.viewMode,
    };
    sendAdsSdkLogPing(UNFIT_LOG_ID, fields, true);
    return this.pingAdErrorUrls(createAdPlayError(adErrors.nonLinearTooLarge));
  }

  // Events of the overlay

  /** Reports the overlay's impression, but only the first time. */
  protected onCreativeView(ad: VastAd, creative: CompanionCreative): void {
    if (this.unloaded.has(creative)) return;
    creative.setCreativeViewHandler(() => {});
    this.runOnceShown(() => this.recordOverlayImpression(ad, creative));
  }

  protected recordOverlayImpression(_ad: VastAd, _creative: CompanionCreative): void {
    this.reportAdEvent('impression');
    this.tracker.trackEvent('creativeview');
    this.reportAdEvent('start');
  }

  private onOverlayClick(event: MouseEvent): void {
    event.stopPropagation();
    this.reportAdEvent('click');
  }

  protected onCloseClicked(): void {
    if (this.unloaded.size === 0) this.tracker.trackEvent('close');
    this.closeOverlay(true);
  }

  protected closeOverlay(isByUser: boolean): void {
    if (!this.frame) return;
    if (!isByUser) this.reportLatePictures();
    this.removeFrame();
    this.dispatchAdEvent(isByUser ? 'userClose' : 'autoClose');
  }

  private removeFrame(): void {
    const { frame } = this;
    if (!frame) return;
    this.frame = undefined;
    this.reportOverlay(undefined);
    const element = frame.getElement();
    passFocusOn(element);
    element.remove();
    frame.dispose();
  }

  // Called by the owner

  override expand(): void {
    this.frame?.show();
    this.tracker.trackEvent('expand');
  }

  override collapse(): void {
    this.frame?.hide();
    this.tracker.trackEvent('collapse');
  }

  override resize(width: number, height: number, viewMode: ViewMode): void {
    super.resize(width, height, viewMode);
    this.checkOverlayFits();
    if (this.isShown) this.tracker.trackEvent('overlay_resize');
  }

  protected override releaseResources(): void {
    this.isShown = false;
    this.deferredActions = [];
    this.adInfoPopup?.close();
    this.removeFrame();
    super.releaseResources();
  }
}

/**
 * Returns the ad's overlay. Returns nothing if the overlay is invisible, unless the page shows its content elsewhere.
 */
export function getOverlayCreative(ad: VastAd | undefined): CompanionCreative | undefined {
  const creative: Creative | undefined = ad?.selectedCreative;
  const isShown = creative instanceof CompanionCreative && (creative.canBeSeen() || ad?.isShownElsewhere);
  return isShown ? creative : undefined;
}

/** Returns a text such as "480x70". */
export const formatSize = ({ width, height }: Size) => `${Math.round(width)}x${Math.round(height)}`;
