import { deepCopyValue } from '../../../base/values/deep-copy';
import { hasOwn } from '../../../base/values/own-properties';
import type { CardEventTypeCode, CardTypeCode } from './card-schema';

/** The fields of a card, as read from the ad's document. */
export type CardData = { [field: string]: unknown };

/** Reads the fields of a card or of a part of it. Missing fields have default values, such as an empty text. */
export class CardRecord {
  constructor(readonly data: CardData = {}) {}

  getCardField<Value>(name: string, defaultValue: Value): Value {
    return hasOwn(this.data, name) ? ((this.data[name] as Value | undefined) ?? defaultValue) : defaultValue;
  }

  getCardFlag(name: string): boolean {
    return Boolean(this.getCardField<unknown>(name, false));
  }

  getCardText(name: string): string {
    return String(this.getCardField<unknown>(name, ''));
  }

  countCardEntries(name: string): number {
    return this.getCardEntries(name).length;
  }

  getCardEntry(name: string, index: number): CardData | undefined {
    return this.getCardEntries(name)[index];
  }

  getCardEvents(): AdCardEvent[] {
    return this.getCardEntries('event').map((data) => new AdCardEvent(data));
  }

  /** Returns a copy with its own data. */
  cloneCardRecord(): this {
    return new (this.constructor as new (data: CardData) => this)(deepCopyValue(this.data));
  }

  protected getCardEntries(name: string): readonly CardData[] {
    return this.getCardField<readonly CardData[]>(name, []);
  }

  protected getPart(name: string): CardData | undefined {
    return this.getCardField<CardData | undefined>(name, undefined);
  }
}

/** All cards of an ad: products, websites and the like that are shown beside or after the ad. */
export class AdCardSet extends CardRecord {
  getCards(): AdCard[] {
    return this.getCardEntries('card').map((data) => new AdCard(data));
  }
}

/** A product, website or the like that is shown beside or after an ad. */
export class AdCard extends CardRecord {
  getCardType(): CardTypeCode {
    return this.getCardField('type', 0);
  }

  getCardPlacement(): AdCardPlacement {
    return new AdCardPlacement(this.getPart('placement'));
  }

  getProductCard(): ProductCard {
    return new ProductCard(this.getPart('product_card'));
  }

  getWebsiteCard(): WebsiteCard {
    return new WebsiteCard(this.getPart('website_card'));
  }

  /** Returns the card's first action. */
  getCardAction(): AdCardAction {
    return new AdCardAction(this.getCardEntry('action', 0));
  }
}

/** The places where a card is shown. */
export class AdCardPlacement extends CardRecord {
  isShownInEndcap(): boolean {
    return this.getCardFlag('show_in_endcap');
  }

  isShownInCompanion(): boolean {
    return this.getCardFlag('show_in_companion');
  }
}

/** Where a click on a card leads. */
export class AdCardAction extends CardRecord {
  getCardType(): number {
    return this.getCardField('type', 0);
  }

  getActionId(): string {
    return this.getCardText('id');
  }

  getCardTitle(): string {
    return this.getCardText('title');
  }

  setTitle(title: string): void {
    this.data.title = title;
  }

  getCardTarget(): string {
    return this.getCardText('target');
  }
}

/** An address to call when something happens to a card. */
export class AdCardEvent extends CardRecord {
  getCardType(): CardEventTypeCode {
    return this.getCardField('type', 0);
  }
}

/** Base of products, offers and websites, which all have a description. */
class DescribedRecord extends CardRecord {
  getCardDescription(): string {
    return this.getCardText('description');
  }

  setDescription(description: string): void {
    this.data.description = description;
  }
}

export class ProductCard extends DescribedRecord {
  getCardHeadline(): string {
    return this.getCardText('headline');
  }

  getCardImage(): AdCardImage {
    return new AdCardImage(this.getPart('image'));
  }

  getFirstOffer(): ProductOffer {
    return new ProductOffer(this.getCardEntry('offer', 0));
  }
}

export class ProductOffer extends DescribedRecord {
  getOfferMerchant(): string {
    return this.getCardText('merchant');
  }

  getOfferPrice(): string {
    return this.getCardText('price');
  }

  /** Returns the offer's first action. */
  getOfferAction(): AdCardAction {
    return new AdCardAction(this.getCardEntry('action', 0));
  }
}

export class WebsiteCard extends DescribedRecord {
  getCardHeadline(): string {
    return this.getCardText('headline');
  }

  getCardIcon(): AdCardImage {
    return new AdCardImage(this.getPart('icon'));
  }

  getCardBanner(): AdCardImage {
    return new AdCardImage(this.getPart('banner_image'));
  }
}

export class AdCardImage extends CardRecord {
  getImageUrl(): string {
    return this.getCardText('image_url');
  }
}
