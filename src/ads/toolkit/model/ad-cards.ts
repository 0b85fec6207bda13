import { hasOwn } from '../../../base/values/own-properties';

/** What a card's document says, by field. */
export type CardData = { [field: string]: unknown };

/** Reads the data of a card or of a part of it. What is missing reads as empty. */
export class CardRecord {
  constructor(readonly data: CardData = {}) {}

  protected getCardText(name: string): string {
    return hasOwn(this.data, name) ? String(this.data[name]) : '';
  }
}

/** A product, website or the like that an ad shows beside or after itself. */
export class AdCard extends CardRecord {}

/** All cards of an ad. */
export class AdCardSet extends CardRecord {}
