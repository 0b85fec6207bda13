/*
 * Assembles the UI over a playing ad from smaller parts and connects them with the ad's owner. The
 * constructor creates the parts that the config asks for and attaches the root while it is hidden;
 * the owner then calls `show`, passes the time to `update` again and again, and listens to this
 * object, through which the parts raise their events. The config is shared with the parts and is
 * changed here: the break type is filled in, and a skip offset in percent becomes one in seconds.
 */
import { addElementClasses, setElementClass } from '../../../base/dom/element-classes';
import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { getConfigValueOrUndefined } from '../../../base/page/config-registry';
import { getPageGlobal } from '../../../base/page/page-globals';
import { UiElement } from '../../../ui/ui-component';
import { isMobileDevice } from '../core/devices';
import { adsSdkSettings, getAdsSdkFlags } from '../core/settings';
import type { AdUi } from '../display/ad-ui';
import { getOffsetSeconds } from '../model/time-offset';
import type { VastIcon } from '../model/vast-icon';
import { AdIconLayer } from './ad-icon-layer';
import { AdUiBars, type AdUiParts } from './ad-ui-bars';
import { type AdUiConfig, getMessageField, getUxSettings, POSTROLL, UxPart } from './ad-ui-config';
import { BrandInteractionUnit } from './brand-interaction';
import { BrandPrecapOverlay } from './brand-precap';
import { ClickCapture } from './click-capture';
import { FadingSkipControl } from './fading-skip-control';
import { MuteToggleButton } from './mute-toggle';
import type { AdUiVariant } from './overlay-templates';
import { AdPreviewPanel } from './preview-panel';
import { SkipControl } from './skip-control';
import { setElementShown } from './template-parts';

/** If an ad after the video is shorter than this, the UI doesn't show what follows the ad. */
const SHORT_POSTROLL_MS = 3500;
/** Up to this width in pixels, the texts are small. */
const SMALL_WIDTH = 400;

/**
 * Maps the name of a part to the event that a click on it raises. The link to the advertiser
 * raises the same "click" as the ad itself.
 */
const clickEvents: Readonly<Record<string, string>> = {
  videoAdUiAuthorIcon: 'videoAuthorIconClicked',
  videoAdUiAuthorName: 'videoAuthorClicked',
  videoAdUiTitle: 'videoTitleClicked',
  videoAdUiVisitAdvertiserLink: 'click',
};

/** The UI over an ad: how much time is left, who advertises, why the ad is shown, and how to skip it. */
export class VideoAdUi extends EventDispatcher implements AdUi {
  /**
   * Read from `config` before the constructor's body runs, so the parameter properties have to be
   * assigned before the field initializers. The mode is looked up once; a later change of the
   * settings doesn't alter the variant.
   */
  private readonly variant = chooseVariant(this.config);
  private readonly ui: UiElement;
  private readonly root: HTMLElement;
  private readonly parts: AdUiParts;
  private readonly bars: AdUiBars;
  private readonly icons: AdIconLayer;
  /**
   * Methods such as `openAdInfoPopup` are handed over unbound, and the group gets this UI to call
   * them on. Passing the same method again also lets `unlisten` find it.
   */
  private readonly sources = this.registerDisposable(new ListenerGroup(this));
  /**
   * Undefined if the ad has no skip offset, and again after `disposeSkipControl`, so every use has
   * to allow for that.
   */
  private skipControl: SkipControl | undefined;
  private readonly previewPanel: AdPreviewPanel | undefined;
  private readonly brandPrecap: BrandPrecapOverlay | undefined;
  private readonly brandInteraction: BrandInteractionUnit | undefined;
  private readonly muteToggle: MuteToggleButton | undefined;
  private clickLayer: HTMLElement | undefined;

  /** Builds the UI. Throws if the ad server's settings are invalid. */
  constructor(
    readonly config: AdUiConfig,
    private readonly container: HTMLElement,
    durationMs: number,
    breakType: number,
  ) {
    super();
    // Has to come before `hasPreview`, which reads the break type from the config.
    config.breakType = breakType;
    const { adCounterText, adInfoTooltip, learnMoreText, skipOffset } = config;
    const { variant } = this;
    this.ui = new UiElement(config.rootTemplate({ adCounterText, adInfoTooltip, learnMoreText, variant }));
    this.root = this.ui.element;
    this.parts = this.ui.namedElements;
    this.bars = this.adopt(new AdUiBars(config, variant, this.parts, durationMs));
    this.icons = this.adopt(new AdIconLayer(this.root));

    // An ad gets either a skip control or a preview of what follows, not both: the preview is
    // considered if there is no skip offset.
    if (skipOffset) {
      const Control = adsSdkSettings.servicePlayerMode ? FadingSkipControl : SkipControl;
      this.skipControl = this.adopt(new Control(config, this.root));
      this.skipControl.variant = variant;
    } else if (this.hasPreview(durationMs)) {
      this.previewPanel = this.adopt(new AdPreviewPanel(config, this.root));
    }
    if (config.showBrandPrecap) this.brandPrecap = this.adopt(new BrandPrecapOverlay(config, container));
    if (this.hasBrandInteraction()) this.brandInteraction = this.adopt(new BrandInteractionUnit(config, this.root));
    this.muteToggle = this.addMuteToggle();
    this.clickLayer = this.addClickLayer();
    this.listenToParts();
    this.addRootClasses();
    // Hidden before it is attached, so that nothing appears until the owner calls `show`.
    this.ui.hide();
    this.ui.attachTo(container);
    // A negative duration counts as 0 here, so -1 shows 0 seconds and 15000 shows 15.
    this.bars.showTime(0, Math.max(durationMs, 0) / 1000, 1, 1);
    this.bars.updateAdUiVisibility();
  }

  // Building

  /** Makes a part belong to the UI: its events go to listeners of the UI, and both are disposed together. */
  private adopt<Part extends EventDispatcher>(part: Part): Part {
    part.setParentDispatcher(this);
    return this.registerDisposable(part);
  }

  /**
   * Anywhere but after the video, `showPreviewCountdown` alone decides. After the video, an ad of
   * 3000 ms gets no preview; one of 3500 ms gets it if the bumper countdown is on or the flag for
   * the simple preview is off.
   */
  private hasPreview(durationMs: number): boolean {
    const { breakType, showBumperCountdown, showPreviewCountdown } = this.config;
    if (!showPreviewCountdown || breakType !== POSTROLL) return showPreviewCountdown;
    const isPlain = getAdsSdkFlags().isEnabled('enable_simple_preview_for_postrolls_html5');
    return durationMs >= SHORT_POSTROLL_MS && (showBumperCountdown || !isPlain);
  }

  /**
   * Needs the setting, the service's player and a truthy first field in the ad server's message;
   * without that message's consent the buttons don't appear.
   */
  private hasBrandInteraction(): boolean {
    const isWanted = this.config.showBrandInteraction && adsSdkSettings.servicePlayerMode;
    return isWanted && Boolean(getMessageField(getUxSettings(this.config, UxPart.BrandInteraction), 1));
  }

  private addMuteToggle(): MuteToggleButton | undefined {
    const { videoAdUiBottomBar } = this.parts;
    if (!this.config.showMuteToggle || !videoAdUiBottomBar) return undefined;
    const toggle = this.adopt(new MuteToggleButton());
    videoAdUiBottomBar.prepend(toggle.element);
    return toggle;
  }

  /** Adds a layer whose clicks lead to the advertiser. Not needed if the UI has a link for that. */
  private addClickLayer(): HTMLElement | undefined {
    const { learnMoreUi, useClickLayer } = this.config;
    // The layer has no listener yet. Clicks on it count once `setClickLayerActive(true)` has been
    // called.
    if (learnMoreUi || !useClickLayer || this.variant === 'redesign2014q4') return undefined;
    const layer = document.createElement('div');
    layer.className = 'videoAdUiClickLayer';
    layer.style.cssText = 'width:100%;height:100%;pointer-events:auto;';
    return this.root.appendChild(layer);
  }

  /**
   * Connects the parts' clicks with events of the UI. A template may lack some of the parts, so
   * names are looked up without a check and `captureClicks` accepts undefined.
   */
  private listenToParts(): void {
    const { config, sources, parts, root } = this;
    if (!config.allowTouchMove) sources.listen(root, 'touchmove', (event: TouchEvent) => event.preventDefault());
    for (const name of Object.keys(clickEvents)) this.captureClicks(parts[name], clickEvents[name]);
    this.captureClicks(this.bars.getShareControl(), 'videoShareClicked');
    // The flag switches the behaviour off, so immediate clicks are the default.
    const isImmediate = !getAdsSdkFlags().isEnabled('mweb_disable_click_on_all_touches_for_visit_advertiser');
    // If `showLearnMore` is set, the link raises an event of its own. If not, a click on the link counts as one on the
    // ad.
    const learnMoreEvent = config.showLearnMore ? 'videoLearnMoreClicked' : 'click';
    for (const name of ['videoAdUiLearnMore', 'videoAdUiLearnMoreText']) {
      this.captureClicks(parts[name], learnMoreEvent, isImmediate);
    }
    const { videoAdUiAttributionContainer: attribution, videoAdUiTopBar: topBar } = parts;
    if (topBar && (adsSdkSettings.servicePlayerMode || !isMobileDevice())) {
      sources.listenOnce(root, 'mouseover', () => addElementClasses(topBar, ['videoAdUiTopBarTransitions']));
    }
    // What follows is for the dialog alone. Listeners that every ad needs belong above this line.
    if (!attribution || !config.adInfoPopup) return;
    addElementClasses(attribution, ['videoAdUiWtaClickable']);
    attribution.setAttribute('role', 'button');
    attribution.tabIndex = 0;
    sources.listen(attribution, 'click', this.openAdInfoPopup);
    // The dialog gets this UI as its dispatcher in `openAdInfoPopup`, so its closing event arrives
    // here and brings back the buttons that were hidden when it opened.
    sources.listen(this, 'why_this_ad_got_it', () => this.setButtonsShown(true));
  }

  private captureClicks(part: HTMLElement | undefined, event: string, isImmediate = false): void {
    const clicks = this.registerDisposable(new ClickCapture(isImmediate));
    clicks.listen('click', () => this.dispatchEvent(event));
    clicks.attach(part);
  }

  private addRootClasses(): void {
    const { config, container, root, variant } = this;
    // "400px" gives 400. If the computed width isn't a number, as with "auto", or is 0,
    // `clientWidth` is used. The container is measured because the root isn't attached yet, and it
    // is measured once: later resizing doesn't change the class.
    const width = Number.parseInt(getComputedStyle(container).width, 10) || container.clientWidth;
    if (width <= SMALL_WIDTH) addElementClasses(root, ['videoAdUi-mobile']);
    if (config.torvikUi) addElementClasses(root, ['torvik', 'torvik-ui-for-vendral', ...describeMobilePage()]);
    const player = this.getPlayerElement();
    if (!player) return;
    if (variant === 'redesign2014q4') addElementClasses(player, ['videoAdUiRedesign']);
    // Sets or removes the class, because the player can outlive this UI and may still carry the
    // class from an earlier ad.
    setElementClass(player, 'zvp-video-ad-learn-more-ui', config.learnMoreUi);
  }

  /**
   * The container itself counts, too. Null means that the UI isn't inside the service's player,
   * and callers then do nothing to the player.
   */
  private getPlayerElement(): Element | null {
    return this.container.closest('.html5-video-player');
  }

  // Why this ad

  private openAdInfoPopup(): void {
    const player = this.getPlayerElement();
    if (!player) return;
    this.config.adInfoPopup?.openAdInfoPopup(player, this);
    this.setButtonsShown(false);
  }

  /**
   * At most one of the two exists, since the constructor creates one or the other.
   */
  private setButtonsShown(areShown: boolean): void {
    this.skipControl?.setSkipControlVisible(areShown);
    setElementShown(this.previewPanel?.button, areShown);
  }

  // Called by the owner

  show(): void {
    this.ui.show();
  }

  /**
   * Returns false if there is no skip control or if it refuses, for example before the countdown
   * is over or after the first skip.
   */
  skip(): boolean {
    return this.skipControl?.skip() ?? false;
  }

  /** Shows the ad's current time, in seconds. Called many times a second. */
  update(time: number, bufferedTime: number, duration: number, adPosition: number, totalAds: number): void {
    this.bars.showTime(time, duration, adPosition, totalAds);
    // Without a known duration, a skip offset of 25% would turn into 0 seconds and stay that way,
    // because it is converted once. The clock and the icons are updated regardless.
    if (duration > 0) {
      this.bars.showProgress(time, bufferedTime, duration);
      this.updateSkipControl(time, duration);
      this.brandInteraction?.update();
      this.previewPanel?.update(time, duration);
    }
    this.icons.update(time, duration);
  }

  /**
   * Replaces an offset in percent by seconds at the first known duration: 25% of 40 seconds
   * becomes 10. From then on `isPercent` is false, so a later change of the duration doesn't move
   * the offset. The config gets a new object; the old one isn't modified.
   */
  private updateSkipControl(time: number, duration: number): void {
    const { skipOffset } = this.config;
    if (skipOffset?.isPercent) {
      this.config.skipOffset = { value: getOffsetSeconds(skipOffset, duration), isPercent: false };
    }
    this.skipControl?.update(time, duration);
  }

  setAdStarted(): void {
    this.bars.setAdStarted();
  }

  setAdVideoTitle(title: string): void {
    this.bars.setAdVideoTitle(title);
  }

  setAdChannel(authorName: string, iconUrl: string): void {
    this.bars.setAdChannel(authorName, iconUrl);
  }

  setVisitAdvertiserText(text: string): void {
    this.bars.setVisitAdvertiserText(text);
  }

  setMuteToggleState(isMuted: boolean): void {
    this.muteToggle?.setMuted(isMuted);
  }

  setClickLayerActive(isActive: boolean): void {
    const { clickLayer, sources, parts } = this;
    if (!clickLayer) return;
    // Removed first in either case, so that repeated calls with true don't make one click count
    // twice.
    sources.unlisten(clickLayer, 'click', this.onLayerClick);
    if (isActive) sources.listen(clickLayer, 'click', this.onLayerClick);
    // The hand cursor appears if the "learn more" link exists but is hidden. If the template has
    // no such link, the comparison is false and the cursor stays normal, though clicks still
    // count.
    const isLink = isActive && parts.videoAdUiLearnMore?.style.display === 'none';
    clickLayer.style.cursor = isLink ? 'pointer' : 'default';
  }

  private onLayerClick(): void {
    this.dispatchEvent('click');
  }

  hideClickLayer(): void {
    setElementShown(this.clickLayer, false);
  }

  /**
   * Afterwards `skip` returns false, and `update` and the dialog pass over the missing control.
   */
  disposeSkipControl(): void {
    this.skipControl?.dispose();
    this.skipControl = undefined;
  }

  playBrandPrecap(milliseconds: number): void {
    this.brandPrecap?.show(milliseconds);
  }

  setAdIcons(icons: readonly VastIcon[]): void {
    this.icons.setAdIcons(icons);
  }

  setDrawerOpen(isOpen: boolean): void {
    setElementClass(this.root, 'zvp-iv-drawer-open', isOpen);
  }

  setEndcapPlayerClasses(isShown: boolean): void {
    const player = this.getPlayerElement();
    if (!player) return;
    const isClickable = getAdsSdkFlags().isEnabled('desktop_pxn_action_endcap_background_clickable');
    for (const name of ['zvp-ad-end-cap', 'zvp-ad-display-override']) setElementClass(player, name, isShown);
    // Left alone while the flag is off, so in that case the class is neither added nor removed.
    if (isClickable) setElementClass(player, 'zvp-endcap-background-clickable', isShown);
  }

  protected override releaseResources(): void {
    this.ui.dispose();
    // Closes the dialog before the listeners are removed, so that they still get its event.
    this.config.adInfoPopup?.close();
    super.releaseResources();
  }
}

/**
 * The service's player is decided first, so `fixedDirectionality` has no effect there. An empty
 * string is the variant without a name of its own; the click layer is left out for
 * 'redesign2014q4'.
 */
function chooseVariant({ torvikUi }: AdUiConfig): AdUiVariant {
  const { fixedDirectionality, servicePlayerMode } = adsSdkSettings;
  if (servicePlayerMode) return torvikUi ? '' : 'redesign2014q4';
  return fixedDirectionality ? 'fixedDirectionality' : '';
}

/** Returns the classes by which the service's mobile page distinguishes phones and tablets. */
function describeMobilePage(): string[] {
  // Either source is enough to make the page a tablet's: the page's global settings or the config
  // registry. Custom controls are looked up for tablets alone, so a phone gets the one class
  // 'phone' even if they are switched on.
  const settings = getPageGlobal<{ isTablet?: boolean; customControls?: boolean }>('settings');
  if (!settings?.isTablet && !getConfigValueOrUndefined('IS_TABLET')) return ['phone'];
  const hasControls = settings?.customControls || getConfigValueOrUndefined('USE_CUSTOM_CONTROLS');
  return hasControls ? ['tablet', 'customControls'] : ['tablet'];
}
