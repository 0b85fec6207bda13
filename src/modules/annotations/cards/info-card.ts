import { type AnnotationData, toList, toNumber, toRecord, toText } from '../annotation';
import { parseAnnotationLink } from '../annotation-parser';
import type { LinkAction } from '../custom-overlay';
import { toVisualElement } from '../element-reports';

/** Type of the "engage" ping for clicks on cards. */
const CARD_CLICK = 5;

export type CardTracking = 'impression' | 'click' | 'close' | 'teaser_impression' | 'teaser_click';

/** A card about something related to the video. `data` comes from the service. */
export class InfoCard {
  readonly type = toText(this.data.card_type);
  readonly title = toText(this.data.title);
  readonly imageUrl = toText(this.data.image_url);
  readonly customMessage = toText(this.data.custom_message);
  readonly metaInfo = toList(this.data.meta_info).map(toText);
  readonly sponsored = Boolean(this.data.sponsored);

  readonly startMs = toNumber(this.data.start_ms);
  /** Determines the order of cards with the same start. */
  readonly timestamp = toNumber(this.data.timestamp);
  readonly autoOpen = Boolean(this.data.auto_open);
  readonly teaserText = toText(this.data.teaser_text);
  /** 0 if the card has no teaser. */
  readonly teaserDurationMs = toNumber(this.data.teaser_duration_ms);

  readonly action = this.makeAction(this.data.url, this.data.target || 'new', this.data.pause_on_navigation);
  /** The link for signing in. Set only if the viewer must sign in before using the card. */
  readonly signInAction = this.makeAction(this.data.signin_url, 'current');

  private readonly trackingParams = toRecord(this.data.tracking_params);
  readonly visualElements = {
    card: toVisualElement(this.trackingParams.card),
    teaser: toVisualElement(this.trackingParams.teaser),
    icon: toVisualElement(this.trackingParams.icon),
  };

  constructor(
    readonly id: string,
    protected readonly data: AnnotationData,
    readonly logData: string,
  ) {}

  getTrackingUrls(event: CardTracking): string[] {
    return toList(toRecord(this.data.tracking)[event]).map(toText);
  }

  private makeAction(url: unknown, target: unknown, pause?: unknown): LinkAction {
    return {
      link: parseAnnotationLink(url, target, pause),
      logData: this.logData,
      sessionData: toRecord(this.data.session_data),
      trackingUrls: this.getTrackingUrls('click'),
      engageType: CARD_CLICK,
    };
  }
}

export class CollaboratorCard extends InfoCard {
  readonly channelId = toText(this.data.channel_id);
}

/** A card that links to any web page. */
export class SimpleCard extends InfoCard {
  readonly displayDomain = toText(this.data.display_domain);
  readonly showLinkIcon = Boolean(this.data.show_link_icon);
  readonly buttonIconUrl = toText(this.data.button_icon_url);
  readonly signInTitle = toText(this.data.signin_title);
  readonly signInMessage = toText(this.data.signin_message);
}

export class DonationCard extends SimpleCard {
  readonly purchaseArguments = [this.data.zpc_flow_type, this.data.corewire_request_params];
}

export class TipCard extends SimpleCard {
  readonly purchaseArguments = [this.data.zpc_item_type, this.data.zpc_item_id, this.data.zpc_flow_type];
}

export class ProductListingCard extends SimpleCard {
  readonly offers = toList(this.data.offers).map((offer) => {
    const { merchant, price } = toRecord(offer);
    return { merchant: toText(merchant), price: toText(price) };
  });
}

export class PlaylistCard extends InfoCard {
  readonly playlistVideoCount = toText(this.data.playlist_video_count);
}

export class VideoCard extends InfoCard {
  readonly videoDuration = toText(this.data.video_duration);
  readonly isLiveNow = Boolean(this.data.is_live_now);
}

/** A card for a film or an episode. */
export class MovieCard extends InfoCard {
  /** The symbol before the price. Empty if the film is free: the card then doesn't show `priceText` either. */
  readonly badge = this.data.is_paygated ? toText(this.data.badge_symbol) : '';
  readonly priceText = toText(this.data.price_text);
  readonly isOwned = Boolean(this.data.user_has_entitlement);
}

export interface PollChoice {
  readonly text: string;
  count: number;
}

export class PollCard extends InfoCard {
  readonly choices = toList(this.data.choices).map((choice): PollChoice => {
    const { desc, count } = toRecord(choice);
    return { text: toText(desc), count: toNumber(count) };
  });
  /** Index of the viewer's choice, or null. */
  vote = typeof this.data.old_vote === 'number' ? this.data.old_vote : null;
  readonly voteToken = toText(this.data.xsrf_token);

  /** Votes for a choice. If the viewer had chosen it already, the vote is taken back. */
  toggleVote(position: number): void {
    const { choices, vote } = this;
    const former = vote === null ? undefined : choices[vote];
    if (former) former.count = Math.max(0, former.count - 1);
    this.vote = position === vote ? null : position;
    if (this.vote !== null) choices[position].count++;
  }

  /** Returns the choice's share of the votes, from 0 to 1. Always 0 until the viewer has voted. */
  getShare({ count }: PollChoice): number {
    const total = this.choices.reduce((sum, choice) => sum + choice.count, 0);
    return this.vote === null ? 0 : count / (total || 1);
  }
}

const cardClassesByType = new Map<string, new (id: string, data: AnnotationData, logData: string) => InfoCard>([
  ['collaborator', CollaboratorCard],
  ['donation', DonationCard],
  ['episode', MovieCard],
  ['movie', MovieCard],
  ['playlist', PlaylistCard],
  ['poll', PollCard],
  ['productListing', ProductListingCard],
  ['simple', SimpleCard],
  ['tip', TipCard],
  ['video', VideoCard],
]);

/** Creates a card from the service's data. Returns null if the type of card is unknown. */
export function createCard(id: string, data: AnnotationData, logData: string): InfoCard | null {
  const CardClass = cardClassesByType.get(toText(data.card_type));
  return CardClass ? new CardClass(id, data, logData) : null;
}
