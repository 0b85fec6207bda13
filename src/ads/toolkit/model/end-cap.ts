import { getAdsSdkFlags } from '../core/settings';
import type { AdCard } from './ad-cards';
import { normalizeAdSystem } from './ad-systems';
import { CardTypeCode } from './card-schema';
import type { ChannelInfo } from './channel-info';
import type { CompanionEntry } from './companion-entry';
import { CompanionSelector, getFittingScale } from './companion-selector';
import type { Size } from './resource-creatives';
import type { VastAd } from './vast-ad';
import { fillWebsiteCard, isWebsiteCard } from './website-cards';

/** How long a companion or a card is shown after an ad's video. */

const COMPANION_SECONDS = 10;
const CARDS_SECONDS = 7;
/** In seconds. After shorter ads, no card is shown. */
const MIN_DURATION = 15;
/** A companion must fill this percentage of the player's width and height: smaller ones would look lost. */
const NEAR_MATCH_PERCENT = 40;

export function getEndcapCountdownSeconds(ad: VastAd): number {
  if (ad.endcapCompanion) return COMPANION_SECONDS;
  return qualifiesForVideoCardEndcap(ad) ? CARDS_SECONDS : 0;
}

export function qualifiesForVideoCardEndcap(ad: VastAd): boolean {
  const card = ad.endcapCards[0];
  if (!card || ad.getDuration() < MIN_DURATION) return false;
  const flags = getAdsSdkFlags();
  if (isWebsiteCard(card)) {
    const website = card.getWebsiteCard();
    const isComplete = Boolean(website.getCardIcon().getImageUrl() && website.getCardHeadline());
    return isComplete && !flags.isEnabled('website_actions_holdback');
  }
  return card.getCardType() === CardTypeCode.TYPE_PRODUCT && flags.isEnabled('enable_ad_video_end_renderers');
}

const isInEndcap = (card: AdCard) => card.getCardPlacement().isShownInEndcap();

export function getEndcapCards(cards: readonly AdCard[]): readonly AdCard[] {
  const placed = cards.filter(isInEndcap);
  if (placed.length > 0) return placed;
  return getAdsSdkFlags().isEnabled('enable_ad_video_end_renderers') ? cards.slice(1, 2) : [];
}

/** Adds texts and pictures of the ad's channel to its website card. */
export function fillEndcapWebsiteCard({ endcapCards }: VastAd, channel: ChannelInfo): void {
  const card = endcapCards.find((other) => isWebsiteCard(other) && isInEndcap(other));
  if (card) fillWebsiteCard(card, channel);
}

/** Returns the companion that fills most of the player, or undefined if none fits. */
export function selectEndcapCompanion(ad: VastAd): CompanionEntry | undefined {
  const slotSize = getCompanionSlotSize(ad);
  let best: CompanionEntry | undefined;
  let bestArea = 0;
  for (const entry of getEndcapCompanionCandidates(ad, slotSize)) {
    const { creative } = entry;
    const scale = creative.hasFittedHtml() ? getFittingScale(creative, slotSize) : 1;
    const area = creative.width * creative.height * scale ** 2;
    if (area <= bestArea) continue;
    best = entry;
    bestArea = area;
  }
  return best;
}

function getEndcapCompanionCandidates(ad: VastAd, slotSize: Size): CompanionEntry[] {
  const isFromOtherNetwork = ad.isContextualNetworkAd() && normalizeAdSystem(ad.adSystem) !== 'ADLUME/ADQUIX';
  if (!ad.adsRequest || isFromOtherNetwork || !(slotSize.width > 0 && slotSize.height > 0)) return [];
  const criteria = { sizeCriteria: 'SelectNearMatch', nearMatchPercent: NEAR_MATCH_PERCENT } as const;
  const entries = ad.getCompanionEntries();
  const fitting = new CompanionSelector(slotSize, criteria).selectCompanions(entries);
  if (fitting.length > 0) return fitting;
  const resizable = entries.filter(({ creative }) => creative.hasFittedHtml());
  return new CompanionSelector(slotSize, { ...criteria, resizeCriteria: 'ResizeSmaller' }).selectCompanions(resizable);
}

/** Returns the size of the video, from the request or, if the request doesn't contain it, from the ad tag. */
function getCompanionSlotSize({ adsRequest }: VastAd): Size {
  const { linearSlotWidth: width = 0, linearSlotHeight: height = 0, adTagUrl = '' } = adsRequest ?? {};
  if (width && height) return { width, height };
  const [, ...sides] = /[?&]sz=([^?&#x]*)x([^&#x]*)(?:[&#]|$)/.exec(adTagUrl) ?? [];
  if (sides.length === 0) return { width, height };
  const [tagWidth, tagHeight] = sides.map((side) => Number.parseInt(side, 10) || 0);
  return { width: tagWidth, height: tagHeight };
}
