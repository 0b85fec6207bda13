import { translateMessage } from '../../../base/page/message-table';
import { renderTemplateToElement, sanitizeTemplateMediaUrl } from '../core/templates';
import { CompanionCreative, describeSize, type Size } from '../model/resource-creatives';
import { upgradeToHttpsIfAllowed } from '../tracking/tracking-urls';
import { makeImageContainer, makeLink } from './creative-templates';

export class ImageCompanionCreative extends CompanionCreative {
  constructor(id: string, size: Size, creativeType: string | undefined, url: string) {
    super(id, size, 'Static', creativeType, url);
  }

  override hasFittedHtml(): boolean {
    return true;
  }

  override getHtml(): string {
    const element = this.getElement();
    if (!this.isCompanion) return element.outerHTML;
    // Copies the element into a document without a window, where the picture doesn't load when it gets its address.
    const copy = document.implementation.createHTMLDocument('').importNode(element, true);
    copy.querySelector('img')?.setAttribute('src', this.getPictureUrl());
    return copy.outerHTML;
  }

  override getFittedElement(): HTMLElement {
    const element = super.getFittedElement();
    element.querySelector('img')?.setAttribute('src', this.getPictureUrl());
    return element;
  }

  /**
   * Builds the picture with its link. In a companion, the picture has no address yet, so that it loads only where the
   * companion is shown.
   */
  protected override buildElement(isFitted: boolean): HTMLElement {
    if (this.isHidden()) return renderTemplateToElement(makeImageContainer(this));
    const image = {
      tag: 'img',
      attributes: {
        alt: translateMessage('Ad'),
        border: 0,
        src: this.isCompanion ? null : this.getPictureUrl(),
        // The picture may be larger than the size from the ad server, for high-resolution screens. Scales it down to
        // this size.
        style: isFitted ? 'max-width:100%;max-height:100%' : describeSize(this, 'max-') || null,
      },
    };
    const link = makeLink(this.clickThroughUrl, { children: [image] });
    const element = renderTemplateToElement(makeImageContainer(this, { isFitted, children: [link] }));
    this.attachClickHandler(element.querySelector('a')!);
    return element;
  }

  private getPictureUrl(): string {
    return sanitizeTemplateMediaUrl(upgradeToHttpsIfAllowed(this.resource));
  }
}
