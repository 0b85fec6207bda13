import { getFlagIgnoreCase } from '../../boolean-flags';
import { hasFlashPlugin } from '../core/flash-plugin';
import type { AdsRequest } from '../model/ads-request';
import type { Creative, LinearCreative } from '../model/creatives';
import { CompanionCreative } from '../model/resource-creatives';
import type { VastAd } from '../model/vast-ad';

/** Returns the creative that fits the request best, or nothing if none fits. */
export function chooseCreative(ad: VastAd, request: AdsRequest): Creative | undefined {
  const video = getPlayableVideo(ad);
  if (prefersVideo(ad)) return video;
  const overlay = chooseNonLinearCreative(ad, request);
  const isEmpty = overlay instanceof CompanionCreative && !overlay.canBeSeen();
  return isEmpty ? (video ?? overlay) : (overlay ?? video);
}

function getPlayableVideo(ad: VastAd): LinearCreative | undefined {
  const linear = ad.getLinearCreative();
  return (ad.getRedirectedCreative() ?? linear)?.mediaFiles.length ? linear : undefined;
}

/**
 * Whether the ad's video is preferred to its overlays. For ads of the contextual network, the overlays are preferred.
 */
function prefersVideo(ad: VastAd): boolean {
  return getPlayableVideo(ad) !== undefined && (ad.isWrapper() || !ad.isContextualNetworkAd());
}

/** Whether the creative shows nothing itself: the ad server only reserves a place with it. */
const isReserved = ({ adParameters }: Creative) => getFlagIgnoreCase(adParameters, 'rm');

/**
 * Returns the creatives by which the ad server reserves places for overlays. The server counts them, though nothing is
 * shown.
 */
export const getReservedPlaces = (ad: VastAd) => (prefersVideo(ad) ? [] : ad.creatives.filter(isReserved));

/** Returns the overlay that leaves the smallest part of the slot empty. */
function chooseNonLinearCreative(ad: VastAd, request: AdsRequest): Creative | undefined {
  let chosen: Creative | undefined;
  let smallestRest = request.nonLinearSlotWidth + request.nonLinearSlotHeight;
  for (const creative of ad.creatives) {
    if (isReserved(creative)) {
      if (request.ormetRmFallback) chosen = creative;
    } else if (creative instanceof CompanionCreative) {
      const rest = measureRest(creative, request);
      if (rest === undefined) continue;
      if (chosen && (rest > smallestRest || (rest === smallestRest && !isPreferred(creative, chosen)))) continue;
      chosen = creative;
      smallestRest = rest;
    }
  }
  return chosen;
}

/**
 * Returns how many pixels of the slot's width and height the creative leaves empty, or undefined if it doesn't fit.
 * Infinite for an invisible creative, which is only chosen if there is no other.
 */
function measureRest(
  creative: CompanionCreative,
  { nonLinearSlotHeight: slotHeight, nonLinearSlotWidth: slotWidth }: AdsRequest,
): number | undefined {
  const { creativeKind, height, width } = creative;
  if (creativeKind === 'Flash' && !hasFlashPlugin()) return undefined;
  const isAnySize = slotWidth <= 0 && slotHeight <= 0;
  const fits = isAnySize || creativeKind === 'Text' || (width <= slotWidth && height <= slotHeight);
  if (!fits) return undefined;
  if (!creative.canBeSeen()) return Number.POSITIVE_INFINITY;
  return isAnySize ? 0 : slotWidth - width + slotHeight - height;
}

/** Whether `creative` is better than `chosen`, if both leave the same part of the slot empty. */
function isPreferred(creative: CompanionCreative, chosen: Creative): boolean {
  const isFlashChosen = chosen instanceof CompanionCreative && chosen.creativeKind === 'Flash';
  return (isFlashChosen && creative.creativeKind === 'Javascript') || creative.sequence < chosen.sequence;
}
