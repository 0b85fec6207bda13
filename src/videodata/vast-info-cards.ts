import { EventPublisher } from '../base/events/event-publisher';

/** Info cards that came with an ad or through the player's API. They are sent unchanged to the annotation server. */
export interface VastInfoCard {
  collection?: string;
  xml?: string;
  tracking?: string;
}

/** Keeps the info cards of each video until its annotations are fetched. */
export class VastInfoCardRegistry extends EventPublisher<{ vast_info_card_add: [videoId: string] }> {
  private readonly cards = new Map<string, VastInfoCard>();

  /** Keeps the card if it is the first one for the video. Ignores empty cards, and all further ones. */
  add(videoId: string, card: VastInfoCard): void {
    if (this.cards.has(videoId) || !(card.collection || card.xml || card.tracking)) return;
    this.cards.set(videoId, { ...card });
    this.publish('vast_info_card_add', videoId);
  }

  get(videoId: string): VastInfoCard | null {
    return this.cards.get(videoId) ?? null;
  }

  remove(videoId: string): VastInfoCard | null {
    const card = this.get(videoId);
    this.cards.delete(videoId);
    return card;
  }

  isEmpty(): boolean {
    return this.cards.size === 0;
  }
}
