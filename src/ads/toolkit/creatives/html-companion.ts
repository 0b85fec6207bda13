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
    return this.buildCreativeWrapper(content);
  }
}
