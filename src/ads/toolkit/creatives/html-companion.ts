import { cleanMarkup } from '../core/markup-cleaner';
import { CompanionCreative, type Size } from '../model/resource-creatives';

/** Markup that an ad server has written. */
export class HtmlCompanionCreative extends CompanionCreative {
  constructor(id: string, size: Size, creativeType: string | undefined, markup: string) {
    super(id, size, 'Html', creativeType, markup);
  }

  protected override buildElement(): HTMLElement {
    const content = document.createElement('div');
    content.append(cleanMarkup(this.resource));
    this.attachClickHandler(content);
    const wrapper = this.buildCreativeWrapper(content);
    // Else it could lie over the player and take its clicks.
    if (this.width > 0 && this.height > 0) wrapper.style.overflow = 'hidden';
    return wrapper;
  }
}
