import { getFlagIgnoreCase } from '../../boolean-flags';
import { hasFlashPlugin } from '../core/flash-plugin';
import { buildTrackingMacros } from '../model/ad-macros';
import type { AdsRequest } from '../model/ads-request';
import type { Creative } from '../model/creatives';
import { CompanionCreative } from '../model/resource-creatives';
import type { VastAd } from '../model/vast-ad';
import { sendTrackingPings } from '../tracking/tracking-urls';

/** Of the forms in which an ad can be shown, the one for this request. */
export function chooseCreative(ad: VastAd, request: AdsRequest): Creative | undefined {
  const linear = ad.getLinearCreative();
  const playable = linear?.mediaFiles.length ? linear : undefined;
  if (ad.isContextualNetworkAd() && !ad.isWrapper()) return chooseNonLinearCreative(ad, request) ?? playable;
  return playable ?? chooseNonLinearCreative(ad, request);
}

/** The largest that fits the slot. A slot without a size takes all. */
function chooseNonLinearCreative(ad: VastAd, request: AdsRequest): Creative | undefined {
  const { nonLinearSlotHeight: height, nonLinearSlotWidth: width, ormetRmFallback } = request;
  const hasSize = width > 0 || height > 0;
  let chosen: Creative | undefined;
  let smallestRest = width + height;
  for (const creative of ad.creatives) {
    if (getFlagIgnoreCase(creative.adParameters, 'rm')) {
      countOpportunity(ad);
      if (ormetRmFallback) chosen = creative;
      continue;
    }
    if (!(creative instanceof CompanionCreative)) continue;
    const { creativeKind } = creative;
    const fits = !hasSize || creativeKind === 'Text' || (creative.width <= width && creative.height <= height);
    if (!fits || (creativeKind === 'Flash' && !hasFlashPlugin())) continue;
    const rest = hasSize ? width - creative.width + height - creative.height : 0;
    if (chosen && (rest > smallestRest || (rest === smallestRest && !isPreferred(creative, chosen)))) continue;
    chosen = creative;
    smallestRest = rest;
  }
  return chosen;
}

/** Of two creatives of the same size. */
function isPreferred(creative: CompanionCreative, chosen: Creative): boolean {
  const isFlashChosen = chosen instanceof CompanionCreative && chosen.creativeKind === 'Flash';
  return (isFlashChosen && creative.creativeKind === 'Javascript') || creative.sequence < chosen.sequence;
}

/** The server decides by itself what it shows in such a place, but counts that it could have. */
function countOpportunity(ad: VastAd): void {
  const macros = buildTrackingMacros(ad);
  sendTrackingPings(ad.impressionUrls, ad.isRondelChain() ? { ...macros, FILLED_OPPORTUNITY: 0 } : macros);
}
