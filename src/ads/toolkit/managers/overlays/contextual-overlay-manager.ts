/*
 * Shows one or more ads in a common frame and reports each ad's views and clicks through that ad's
 * own tracker. `buildOverlay` fills `items` on its first run, and the view, click, close and log
 * code works from them afterwards. A large overlay also gets a display with a countdown, whose
 * `skip` and `end` events lead through `closeLargeOverlay`, `onCloseClicked` and `closeOverlay` to
 * `resumeContent`. `isContentPaused` ties each pause request to one resume request, even if the
 * manager is destroyed early.
 */
import { addElementClasses, setElementClass } from '../../../../base/dom/element-classes';
import { translateMessage } from '../../../../base/page/message-table';
import { type AdError, adErrors, createAdLoadError, createAdPlayError } from '../../core/ad-errors';
import { getElementBounds } from '../../core/element-measures';
import { getAdsExperimentRegistry } from '../../core/experiments';
import { type AdsRenderingSettings, adsSdkSettings, getAdsSdkFlags } from '../../core/settings';
import { renderTemplateToElement } from '../../core/templates';
import { makeLink } from '../../creatives/creative-templates';
import { FlashCompanionCreative } from '../../creatives/flash-companion';
import type { DisplayContainerView } from '../../display/ad-display-container';
import { isLargeContextualNonLinear } from '../../model/ad-systems';
import type { CompanionCreative } from '../../model/resource-creatives';
import type { VastAd } from '../../model/vast-ad';
import { ContextualAdUiSettings } from '../../model/vast-extensions';
import { getLatencyLogger } from '../../tracking/latency-logger';
import { sendAdsSdkLogPing } from '../../tracking/log-ping';
import { sendLabeledPing } from '../../tracking/tracking-urls';
import { FullslotAdDisplay } from '../../ui/fullslot-display';
import { AdEventTracker } from '../ad-event-tracker';
import type { AdContent, ViewMode } from '../ads-manager';
import { formatSize, getOverlayCreative, NonlinearAdsManager } from './nonlinear-ads-manager';
import { OverlayFrame, RotatingOverlayFrame, StackedOverlayFrame } from './overlay-frames';

const logIds = { shown: 33, closed: 35, built: 37 };
const frameTimings = { hoverHold: 100, firstHideDelay: 45_000, laterHideDelay: 6000 };
/** Space in pixels that the buttons of a large overlay need around it. */
const LARGE_MARGIN = { width: 15, height: 65 };

/** One of several ads that are shown together. Each reports to its own servers. */
interface OverlayItem {
  readonly ad: VastAd;
  readonly creative: CompanionCreative;
  /**
   * The manager's own tracker for the current ad and a new one for each other ad, so their reports
   * don't mix.
   */
  readonly tracker: AdEventTracker;
}

/**
 * Shows overlays of the contextual ad network: texts or pictures, with a link to the network. Large ones pause the
 * content, fill the player and close by themselves.
 */
export class OverlayAdsManager extends NonlinearAdsManager {
  /**
   * Empty until `buildOverlay` runs. Ads without an overlay creative don't get in.
   */
  private readonly items: OverlayItem[] = [];
  /**
   * Set only for a large overlay. Whether it exists also decides the margin in `findMisfit` and
   * what `resume` and `pause` do.
   */
  private largeDisplay: FullslotAdDisplay | undefined;
  /**
   * True from the pause request until the matching resume request.
   */
  private isContentPaused = false;

  override configure(
    display: DisplayContainerView,
    settings?: Partial<AdsRenderingSettings>,
    content?: AdContent,
  ): void {
    // A second call would fill the companions or dispatch `companionBackfill` again.
    if (this.isConfigured()) return;
    super.configure(display, settings, content);
    // Set after the base class has taken the caller's settings, so it holds whatever they say.
    this.renderingSettings.centersOverlays = true;
    const ad = this.currentAd!;
    if (ad.getCompanionEntries().length > 0) this.fillCompanions(ad);
    else if (adsSdkSettings.servicePlayerMode) this.dispatchAdEvent('companionBackfill');
  }

  override start(): void {
    super.start();
    // If the base class has ended the manager while starting it, the content must not be paused
    // for an overlay that is gone.
    if (this.isDisposed()) return;
    if (this.isLarge() && !this.isContentPaused) {
      // Set before the event goes out: if a listener destroys the manager, `releaseResources` then
      // still sends the matching resume request.
      this.isContentPaused = true;
      this.dispatchAdEvent('contentPauseRequested');
      if (this.isDisposed()) return;
    }
    this.largeDisplay?.start();
    if (this.isShown) sendAdsSdkLogPing(logIds.shown, this.buildOverlayLogParams());
  }

  /** The content waits while a large overlay is shown, so "play" skips the overlay as soon as that is possible. */
  override resume(): void {
    this.largeDisplay?.skip();
  }

  override pause(): void {
    // Withdraws a skip that `resume` asked for but that has not been possible yet.
    if (this.largeDisplay) this.largeDisplay.isSkipWanted = false;
  }

  private isLarge(): boolean {
    return this.currentAd !== undefined && isLargeContextualNonLinear(this.currentAd);
  }

  private isText(): boolean {
    return this.items.some(({ creative }) => creative.creativeKind === 'Text');
  }

  private getUiSettings(): ContextualAdUiSettings {
    // The first item with this extension speaks for the whole overlay. If it has no UI settings,
    // the defaults apply, even when a later item has some.
    const item = this.items.find(({ ad }) => ad.extensions.Adlume);
    return item?.ad.extensions.Adlume?.uiSettings ?? new ContextualAdUiSettings();
  }

  // The overlay

  protected override buildOverlay(): HTMLElement {
    // When the overlay is built again, the items and their trackers are kept, and ads without
    // assets are not reported a second time.
    if (this.items.length === 0) this.collectItems();
    if (this.items.length === 0) throw createAdPlayError(adErrors.noAssets);
    const { signals } = this.getUiSettings();
    const elements = this.items.map((item) => {
      const { ad, creative, tracker } = item;
      if (creative instanceof FlashCompanionCreative && !ad.extensions.TemplateAd) creative.forceClickCapture = true;
      creative.setCreativeEventHandler(this.domEvents);
      // The handlers are bound to their item, so in a frame with several ads a click or view
      // reaches the servers of that ad alone.
      creative.setClickHandler((event) => this.onCreativeClick(item, event));
      creative.setCreativeViewHandler(() => this.onItemView(item));
      this.trackOverlay(tracker, ad, creative);
      const element = creative.getElement();
      this.registerDisposable(creative.installClickSignals(signals));
      return element;
    });
    sendAdsSdkLogPing(logIds.built, { ...this.buildOverlayLogParams(), rba: this.isShown });
    return this.showOverlay(elements);
  }

  /** Collects the ads that have something to show. For each other ad, reports an error to its servers. */
  private collectItems(): void {
    for (const ad of this.ads) {
      const creative = getOverlayCreative(ad);
      const tracker = ad === this.currentAd ? this.tracker : new AdEventTracker();
      if (creative) this.items.push({ ad, creative, tracker });
      else this.pingAdErrorUrls(createAdLoadError(adErrors.noAssets), ad);
    }
  }

  protected override createOverlayFrame(elements: readonly HTMLElement[], close: () => void): OverlayFrame {
    const { servicePlayerMode } = adsSdkSettings;
    const isText = this.isText();
    // A text gets no `close` callback, so its frame can't end it: it may fade, but it stays until
    // something else closes it.
    const frame = this.chooseFrame(elements, isText ? undefined : close);
    setElementClass(frame.displayElement, 'scalable', isText);
    setElementClass(frame.getElement(), 'zv-text-overlay', servicePlayerMode && isText);
    return frame;
  }

  /** Returns the frame that shows the ads. A frame with several ads never closes by itself. */
  private chooseFrame(elements: readonly HTMLElement[], close: (() => void) | undefined): OverlayFrame {
    const { servicePlayerMode } = adsSdkSettings;
    // In the service player several texts use the plain frame too, instead of taking turns.
    const isSingle = elements.length === 1 || (servicePlayerMode && this.isText());
    if (isSingle) return new OverlayFrame(elements, close, frameTimings);
    // Three pictures of normal size take turns, for example, but are stacked in a fullscreen
    // service player. Large ones are stacked in either case.
    const isStacked = this.isLarge() || (servicePlayerMode && this.viewMode === 'fullscreen');
    const Frame = isStacked ? StackedOverlayFrame : RotatingOverlayFrame;
    return new Frame(elements, undefined, frameTimings);
  }

  protected override showOverlay(elements: readonly HTMLElement[]): HTMLElement {
    const element = super.showOverlay(elements);
    if (this.isLarge()) addElementClasses(element, ['fullslot']);
    return element;
  }

  protected override addActionTray(element: HTMLElement): void {
    const attribution = this.getAttribution();
    // The large display is built on the parent, so without one even a large overlay gets the
    // normal tray.
    if (this.isLarge() && element.parentElement) {
      this.openLargeDisplay(element.parentElement, attribution);
      return;
    }
    super.addActionTray(element);
    // With this flag the attribution link is left out and just the tray of the base class remains.
    if (getAdsSdkFlags().isEnabled('enable_overlays_wta')) return;
    const link = makeLink(attribution.url, { class: 'attribution-button', text: '{{text}}' });
    element.appendChild(renderTemplateToElement(link, { text: attribution.text }));
  }

  private getAttribution(): { text: string; url: string } {
    const { attributionText, attributionUrl } = this.getFirstAd()?.extensions.Adlume ?? {};
    const settings = this.getUiSettings();
    // The first ad's own values win over the UI settings, and the text has a translated default as
    // its last resort. `||` lets an empty string fall through as well.
    return {
      text: attributionText || settings.attributionText || translateMessage('Ads by Norbix'),
      url: attributionUrl || settings.attributionUrl,
    };
  }

  private openLargeDisplay(element: HTMLElement, attribution: { text: string; url: string }): void {
    const display = new FullslotAdDisplay(element, this.getUiSettings(), 'fullslot', {
      attribution,
      hasCountdown: true,
    });
    this.largeDisplay = this.registerDisposable(display);
    this.events.listen(display, 'skip', () => this.closeLargeOverlay('skip'));
    this.events.listen(display, 'end', () => this.closeLargeOverlay('close'));
  }

  private closeLargeOverlay(reason: 'skip' | 'close'): void {
    sendAdsSdkLogPing(logIds.closed, { pid: getLatencyLogger().publisherId, evt: reason });
    // When the countdown has run out, pictures that never answered are reported as errors. After a
    // skip they might still have come, so nothing is said. This must precede `onCloseClicked`,
    // because a closed overlay has no late pictures left to report.
    if (reason === 'close') this.reportLatePictures();
    this.onCloseClicked();
  }

  protected override findMisfit(): AdError | undefined {
    // The margin counts only once the large display is open. An overlay of 300 by 100 then asks
    // for 315 by 165 pixels.
    const { height, width } = this.largeDisplay ? LARGE_MARGIN : { width: 0, height: 0 };
    return super.findMisfit(width, height);
  }

  private buildOverlayLogParams(): Record<string, unknown> {
    const creatives = this.items.map(({ creative }) => creative);
    // Spreading `false` adds nothing, so without items `cz` and `ct` are absent rather than empty.
    return {
      pid: getLatencyLogger().publisherId,
      fsmode: this.largeDisplay !== undefined,
      ...(creatives.length > 0 && {
        cz: creatives.map(formatSize).join(),
        ct: creatives.map(({ creativeType }) => creativeType).join(),
      }),
      vm: this.viewMode,
    };
  }

  // Events of the overlay

  /** Reports the impression and the start of an ad when the ad is seen for the first time. */
  private onItemView({ creative, tracker }: OverlayItem): void {
    // While the picture is still missing, a view doesn't count. The handler stays in place, so a
    // later view can.
    if (this.unloaded.has(creative)) return;
    // From the first counted view on the handler is empty, so an ad that comes round again in a
    // rotating frame isn't reported twice.
    creative.setCreativeViewHandler(() => {});
    this.dispatchAdEvent('impression');
    // The event above goes out in any case, while the pings and `start` wait until the overlay is
    // really shown.
    this.runOnceShown(() => {
      tracker.trackEvent('impression');
      tracker.trackEvent('creativeview');
      tracker.trackEvent('start');
      this.dispatchAdEvent('start');
    });
  }

  /** Reports the click. The browser itself opens the link. */
  private onCreativeClick({ ad, creative, tracker }: OverlayItem, event: MouseEvent): void {
    const { conversionUrl } = ad.extensions.Adlume ?? {};
    if (conversionUrl) sendLabeledPing(conversionUrl, 'elementclick', this.describeClick(creative, event));
    tracker.trackEvent('click');
    this.dispatchAdEvent('click');
  }

  private describeClick(creative: CompanionCreative, { clientX, clientY, offsetX, offsetY }: MouseEvent): string[] {
    const element = creative.getElement();
    // A creative without a size, such as a text, is measured on the page instead. `??` keeps an
    // offset of 0, which is a valid click position.
    const values: Record<string, unknown> = {
      aw: creative.width || element.offsetWidth,
      ah: creative.height || element.offsetHeight,
      nx: offsetX ?? clientX,
      ny: offsetY ?? clientY,
      viewMode: this.viewMode,
      sdkv: 'h.0.0.0',
      eids: getAdsExperimentRegistry().getActiveAdsExperimentIds(),
      ...(!adsSdkSettings.servicePlayerMode && this.describeSurroundings()),
    };
    // The result is a list such as `0`, `aw=300`, `ah=50`, with the names in the order in which
    // they were added above.
    return ['0', ...Object.keys(values).map((name) => `${name}=${values[name]}`)];
  }

  private describeSurroundings(): Record<string, number> {
    const { height, width } = getElementBounds(this.display.getCreativeContainer());
    // Without a large display there is no skip button to locate, and -1 is sent for both
    // coordinates.
    const { x, y } = this.largeDisplay?.getSkipButtonPosition() ?? { x: -1, y: -1 };
    return { bw: width, bh: height, sx: x, sy: y };
  }

  protected override onCloseClicked(): void {
    // An ad whose picture never came was not counted as seen, so its closing isn't reported
    // either.
    for (const { creative, tracker } of this.items) if (!this.unloaded.has(creative)) tracker.trackEvent('close');
    this.closeOverlay(true);
  }

  protected override closeOverlay(isByUser: boolean): void {
    // The base class goes first, so listeners hear `userClose` before the content is asked to
    // resume.
    super.closeOverlay(isByUser);
    this.resumeContent();
  }

  /** Resumes the content after a large overlay, which is always the last ad. */
  private resumeContent(): void {
    if (!this.isContentPaused) return;
    // Cleared before the events, because a listener may destroy the manager, and
    // `releaseResources` calls this method again.
    this.isContentPaused = false;
    this.dispatchAdEvent('contentResumeRequested');
    this.dispatchAdEvent('allAdsCompleted');
  }

  override setViewMode(viewMode: ViewMode): void {
    // Compared before the base class stores the new mode; afterwards the two would be equal.
    const hasChanged = viewMode !== this.viewMode;
    super.setViewMode(viewMode);
    if (hasChanged) this.dispatchAdEvent('expandedChanged');
  }

  protected override releaseResources(): void {
    // Without this, destroying the manager during a large overlay would leave the content paused.
    // It runs before the base class lets go of its own resources.
    this.resumeContent();
    super.releaseResources();
  }
}
