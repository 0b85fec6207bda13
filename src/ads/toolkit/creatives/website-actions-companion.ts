/*
 * Renders an ad card as a companion: an optional banner above a row with icon, texts and button.
 * The data is read from the card when the element is built, not in the constructor. The template
 * holds only placeholders for the texts, and the last step fills them in.
 */
import { renderTemplateToElement, sanitizeTemplateMediaUrl } from '../core/templates';
import type { AdCard } from '../model/ad-cards';
import { CompanionCreative } from '../model/resource-creatives';
import { CARDS_SIZE, makeAdBadge, makeAdInfoCard } from './card-templates';
import { makeLink } from './creative-templates';

/** A companion that shows the advertiser's website, with a button to open it. */
export class WebsiteActionsCompanion extends CompanionCreative {
  constructor(private readonly card: AdCard) {
    // The id and the size are the same for each card. The last argument isn't markup to show:
    // `buildElement` ignores it and uses the card instead.
    super('1', CARDS_SIZE, 'Html', undefined, 'website_actions_companion');
  }

  protected override buildElement(): HTMLElement {
    const website = this.card.getWebsiteCard();
    const action = this.card.getCardAction();
    // Only the banner may be missing: an empty address leaves it out below, while the icon's
    // element is made in any case.
    const [banner, icon] = [website.getCardBanner(), website.getCardIcon()].map((image) => image.getImageUrl());
    // The class is optional because the icon is styled through the `div` around it.
    const makeImage = (url: string, className?: string) => ({
      tag: 'img',
      class: className,
      attributes: { src: sanitizeTemplateMediaUrl(url), alt: '' },
    });
    // A single link encloses banner, texts and button, so a click on any of them leads to the
    // target of the card's action. The button is therefore a plain `div`.
    const link = makeLink(action.getCardTarget(), {
      children: [
        banner ? makeImage(banner, 'iv-website-companion-banner') : null,
        {
          tag: 'div',
          class: 'iv-website-companion-block',
          children: [
            { tag: 'div', class: 'iv-website-companion-icon', children: [makeImage(icon)] },
            {
              tag: 'div',
              class: 'iv-website-companion-text',
              children: [
                { tag: 'div', class: 'iv-website-companion-header', text: '{{headline}}' },
                {
                  tag: 'div',
                  class: 'iv-website-companion-desc',
                  children: [
                    makeAdBadge(),
                    { tag: 'span', class: 'iv-website-companion-domain', text: '{{description}}' },
                  ],
                },
              ],
            },
            {
              tag: 'div',
              classes: ['iv-website-companion-action', 'zv-uix-button-size-default', 'zv-uix-button-primary'],
              text: '{{action}}',
            },
          ],
        },
      ],
    });
    // The info card stands next to the link, not in it, so that using it doesn't open the website.
    // If the action has no title, its placeholder is filled with an icon element instead of text,
    // so that the button isn't empty.
    return renderTemplateToElement(
      { tag: 'div', class: 'iv-website-companion', children: [makeAdInfoCard('iv-website-companion-ad-info'), link] },
      {
        headline: website.getCardHeadline(),
        description: website.getCardDescription(),
        action:
          action.getCardTitle() || renderTemplateToElement({ tag: 'span', class: 'iv-website-companion-action-icon' }),
      },
    );
  }
}
