/*
 * Builds a text ad from the extensions of the ad that the creative belongs to. `buildElement`
 * needs `ad` and `clickThroughUrl` to be set beforehand and keeps the finished element, from which
 * `width` is then measured. The height is fixed.
 */
import { isRightToLeftText } from '../../../base/dom/text-direction';
import { formatSecondsAsClock } from '../core/clock-text';
import { adsSdkSettings, getAdsSdkFlags } from '../core/settings';
import { renderTemplateToElement, sanitizeTemplateMediaUrl } from '../core/templates';
import { CompanionCreative, type Size } from '../model/resource-creatives';
import { upgradeToHttpsIfAllowed } from '../tracking/tracking-urls';
import { makeLink } from './creative-templates';

/**
 * In pixels. Used for both the reported height and the element's style, which have to agree.
 */
const HEIGHT = 63;

/** A text ad of a few lines, maybe with a picture. The content comes from the ad's extensions. */
export class TextCompanionCreative extends CompanionCreative {
  /**
   * Set by `buildElement`; until then the width is 0.
   */
  private element: HTMLElement | undefined;

  constructor(id: string, size: Size) {
    super(id, size, 'Static', 'text', '');
  }

  /** The width depends on the text. It is 0 until the element is in the page. */
  override get width(): number {
    return this.element?.offsetWidth ?? 0;
  }

  override get height(): number {
    return HEIGHT;
  }

  protected override hasContent(): boolean {
    return this.ad?.extensions.TextAd !== undefined;
  }

  /**
   * Tells the links of the ad apart by the classes that `buildElement` gives them. The title's
   * link matches neither class and gives 0.
   */
  protected override getClickKind(link: Element): number {
    const isCleanedUp = getAdsSdkFlags().isEnabled('cleanup_text_overlay_spam_signals');
    if (link.classList.contains(isCleanedUp ? 'text-image-link' : 'text-image')) return 9;
    return link.classList.contains('text-ad-channel') ? 1 : 0;
  }

  protected override buildElement(): HTMLElement {
    const { TextAd: textAd, Adlume: contextualAd } = this.ad?.extensions ?? {};
    // The defaults keep the word "undefined" out of the text if a line is missing.
    const { line1 = '', line2 = '', line3 = '', imageUrl, imageWidth, imageHeight } = textAd ?? {};
    const { clickThroughUrl } = this;
    const dir = !line1 || isRightToLeftText(line1) ? 'rtl' : 'ltr';
    // Only a picture with both dimensions in service player mode goes without the extra class: 0 x
    // 9 still gets it.
    const isVideoImage = !adsSdkSettings.servicePlayerMode || !imageWidth || !imageHeight;
    const video = this.ad?.getLinearCreative();
    // A null leaves out that part. Without a click-through URL, the title and the channel
    // disappear, but the picture and the description stay.
    const children = [
      imageUrl
        ? makeLink(clickThroughUrl, {
            class: 'text-image-link',
            children: [
              {
                tag: 'img',
                classes: ['text-image', ...(isVideoImage ? ['zv-video-image'] : [])],
                attributes: { src: sanitizeTemplateMediaUrl(upgradeToHttpsIfAllowed(imageUrl)), alt: '' },
              },
              video ? { tag: 'div', class: 'text-image-duration', text: formatSecondsAsClock(video.duration) } : null,
            ],
          })
        : null,
      clickThroughUrl
        ? makeLink(clickThroughUrl, { class: 'text-title', attributes: { dir }, text: '{{title}}' })
        : null,
      { tag: 'div', class: 'text-description', attributes: { dir }, text: '{{text}}' },
      contextualAd?.visibleUrl && clickThroughUrl
        ? makeLink(clickThroughUrl, { class: 'text-ad-channel', text: '{{channel}}' })
        : null,
    ];
    // The advertiser's texts are passed as values, apart from the template, so braces or tags in
    // them are shown as they are.
    const element = renderTemplateToElement(
      {
        tag: 'div',
        classes: ['text-container', ...(imageUrl ? ['pzv'] : [])],
        attributes: { id: this.elementId, style: `height:${HEIGHT}px` },
        children: [{ tag: 'div', class: 'text-inner-container', children }],
      },
      { title: line1, text: `${line2} ${line3}`, channel: contextualAd?.visibleUrl },
    );
    // Covers the picture, the title and the channel, as far as they exist.
    for (const link of Array.from(element.querySelectorAll('a'))) this.attachClickHandler(link);
    this.element = element;
    return element;
  }
}
