/*
 * Covers the player with a card for a set time and reports the start and the end with tracking
 * pings. The constructor adds the card hidden. After show, control passes through two timers:
 * hideTimer starts the fade-out, and endTimer finishes when that fade is over. Meanwhile the
 * player element carries a class that marks the override.
 */
import { setElementClass } from '../../../base/dom/element-classes';
import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { defaultStatsHost, serviceProtocol } from '../../../base/page/service-settings';
import { OneShotTimer } from '../../../base/timing/timers';
import { renderTemplateToElement } from '../core/templates';
import { sendTrackingPing } from '../tracking/tracking-urls';
import { type AdUiConfig, getMessageField, getMessageText, getUxSettings, UxPart } from './ad-ui-config';
import { toCssColor } from './alpha-colors';
import { opacityFade } from './css-transition';
import { brandPrecapAutoGenTemplate, brandPrecapTemplate } from './overlay-templates';
import { keepClicksFromPage, setElementShown } from './template-parts';

const FADE_SECONDS = 0.2;

const PING_MACROS =
  'ei=[EID]&cpn=[CPN]&content_v=[CONTENT_V]&ad_cpn=[AD_CPN]&ad_v=[AD_V]&ad_id=[AD_ID]&ad_len=[AD_LEN]';

/** The advertiser's card, which covers the player for a moment before the ad. */
export class BrandPrecapOverlay extends EventDispatcher {
  private readonly element: HTMLElement;
  private readonly player: Element | null;
  private readonly hideTimer = this.registerDisposable(new OneShotTimer(() => this.fadeAway()));
  private readonly endTimer = this.registerDisposable(new OneShotTimer(() => this.finish(), 1000 * FADE_SECONDS));

  /** Builds the card. Throws if the ad server has sent an invalid colour. */
  constructor(
    private readonly config: AdUiConfig,
    container: HTMLElement,
  ) {
    super();
    // An invalid colour throws here, before anything is added to the container.
    this.element = renderBrandPrecap(getUxSettings(config, UxPart.BrandPrecap));
    this.player = container.closest('.html5-video-player');
    setElementShown(this.element, false);
    keepClicksFromPage(this.element);
    container.appendChild(this.element);
  }

  /**
   * The time includes the fade-in but not the fade-out. With 2000, the card is opaque at 200 ms,
   * starts to fade at 2000 ms and is hidden at 2200 ms, when the "complete" ping is sent.
   */
  show(milliseconds: number): void {
    this.sendBrandPrecapPing('impression');
    this.setDisplayOverride(true);
    setElementShown(this.element, true);
    this.fadeBrandPrecap(0, 1);
    this.hideTimer.start(milliseconds);
  }

  private fadeAway(): void {
    this.fadeBrandPrecap(1, 0);
    this.endTimer.start();
  }

  private finish(): void {
    this.setDisplayOverride(false);
    setElementShown(this.element, false);
    this.sendBrandPrecapPing('complete');
  }

  private fadeBrandPrecap(from: number, to: number): void {
    this.registerDisposable(opacityFade(this.element, FADE_SECONDS, 'ease-in-out', from, to)).play();
  }

  private setDisplayOverride(isOn: boolean): void {
    // Outside a player element there is nothing to mark, and the card works without the class.
    if (this.player) setElementClass(this.player, 'zvp-ad-display-override', isOn);
  }

  private sendBrandPrecapPing(event: string): void {
    const url = `${serviceProtocol}://${defaultStatsHost}/gen_204?action=sarvel-brand-precap&event=${event}&${PING_MACROS}`;
    sendTrackingPing(url, this.config.macroValues);
  }

  protected override releaseResources(): void {
    // One of the timers runs from show until finish, so an active timer means that the class is
    // still set. Check this before the base class releases the timers. No "complete" ping is sent
    // in this case.
    if (this.hideTimer.isActive() || this.endTimer.isActive()) this.setDisplayOverride(false);
    this.element.remove();
    super.releaseResources();
  }
}

function renderBrandPrecap(precap: unknown): HTMLElement {
  // If field 5 is set, the card is built from field 6 alone, and the name, image, message and
  // colours are ignored.
  if (getMessageField(precap, 5)) return renderTemplateToElement(brandPrecapAutoGenTemplate(getMessageText(precap, 6)));
  const [name, imageUrl, message] = [1, 2, 3].map((field) => getMessageText(precap, field));
  const element = renderTemplateToElement(brandPrecapTemplate(imageUrl), { name, message });
  // The defaults are opaque: "#000000FF" becomes rgba(0,0,0,1), since the alpha 255 is divided by
  // 255.
  element.style.backgroundColor = toCssColor(getMessageField(precap, 7) ?? '#000000FF');
  element.style.color = toCssColor(getMessageField(precap, 8) ?? '#FFFFFFFF');
  return element;
}
