import { createXmlDocument, serializeXml } from '../../../../base/dom/xml-documents';
import type { AdCard } from '../../model/ad-cards';
import type { ChannelInfo } from '../../model/channel-info';
import type { VastAd } from '../../model/vast-ad';
import { isWebsiteCard } from '../../model/website-cards';

const hasPlacement = (card: AdCard, name: string) => card.getCardPlacement().getCardFlag(name);

/** Returns the card that links to the advertiser's site while the ad plays. */
export const findCallToActionCard = ({ adCards }: VastAd) =>
  adCards.find((card) => isWebsiteCard(card) && hasPlacement(card, 'show_in_cta'));

/** Whether any card is shown outside the player's card drawer, the panel that viewers can open. */
export const hasCardsBesideDrawer = ({ adCards }: VastAd) =>
  adCards.some((card) => hasPlacement(card, 'hide_in_drawer'));

/**
 * Returns the card with the link to the advertiser as XML for the player. Data that the card lacks come from the
 * channel.
 */
export function buildWebsiteCardInfoCardsXml(ad: VastAd, channel: ChannelInfo): string {
  const card = findCallToActionCard(ad);
  if (!card) return '';
  const website = card.getWebsiteCard();
  const action = card.getCardAction();
  const xml = createXmlDocument('Extension');
  const add = (parent: Element, name: string, attributes: Readonly<Record<string, string>>) => {
    const element = parent.appendChild(xml.createElement(name));
    for (const attribute of Object.keys(attributes)) element.setAttribute(attribute, attributes[attribute]);
    return element;
  };
  xml.documentElement.setAttribute('type', 'InfoCards');
  const root = add(xml.documentElement, 'card', { type: 'TYPE_WEBSITE' });
  add(root, 'action', {
    target: action.getCardTarget(),
    title: action.getCardTitle() || ' ',
    type: 'TYPE_EXTERNAL',
  });
  add(root, 'placement', { hide_in_drawer: 'true', show_in_cta: 'true' });
  const content = add(root, 'website_card', {
    headline: website.getCardHeadline() || (channel.authorName ?? ''),
    description: website.getCardDescription(),
  });
  add(content, 'icon', { image_url: website.getCardIcon().getImageUrl() || (channel.channelIconThumbnailUrl ?? '') });
  return serializeXml(xml.documentElement);
}
