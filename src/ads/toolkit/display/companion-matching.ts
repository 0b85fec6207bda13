import { adsSdkSettings } from '../core/settings';
import type { CompanionEntry, CompanionGroup } from '../model/companion-entry';
import type { CompanionSlot } from '../model/companion-slot';
import { findCompanionsForSize } from '../model/companions';
import type { VastAd } from '../model/vast-ad';

/**
 * Fills each slot with a different companion that fits. If companions that the ad requires have found no slot, all
 * slots stay empty.
 */
export function matchCompanionSlots(
  ad: VastAd,
  slots: readonly CompanionSlot[],
): { readonly unfilledSlots: readonly CompanionSlot[]; readonly areRequiredShown: boolean } {
  const used = new Set<CompanionEntry>();
  const unfilledSlots = slots.filter((slot) => {
    slot.clearCompanionSlot();
    const entry = findEntryForSlot(ad, slot, used);
    if (entry) fillSlot(ad, slot, entry);
    return !entry;
  });
  const areRequiredShown = areRequiredCompanionsFilled(getRequiredCompanionGroup(ad), used);
  if (!areRequiredShown) for (const slot of slots) slot.clearCompanionSlot();
  return { unfilledSlots, areRequiredShown };
}

function findEntryForSlot(ad: VastAd, slot: CompanionSlot, used: Set<CompanionEntry>): CompanionEntry | undefined {
  for (const size of slot.acceptedSizes) {
    const entry = findCompanionsForSize(ad, size).find((candidate) => !used.has(candidate));
    if (!entry || (entry.adSlotId && !slot.id.startsWith(entry.adSlotId))) continue;
    used.add(entry);
    return entry;
  }
  return undefined;
}

function fillSlot(ad: VastAd, slot: CompanionSlot, { builtByToolkit, creative }: CompanionEntry): void {
  const impressionUrls = ad.getAllExtensionTrackingUrls('companionImpression');
  const { height, resourceType, width } = creative;
  if (adsSdkSettings.servicePlayerMode && builtByToolkit && resourceType === 'Html') {
    slot.fillCompanionSlot(creative.getElement(), { width, height }, impressionUrls);
    return;
  }
  slot.content = {
    contentHtml: creative.getHtml(),
    contentElement: undefined,
    width,
    height,
    friendlyIframeRendering: resourceType !== 'IFrame',
    impressionUrls,
    clickUrls: [...creative.clickTrackingUrls, ...ad.getAllExtensionTrackingUrls('companionClick')],
  };
}

/**
 * Returns the companions that belong to the creative that plays, and whether all, any or none of them must be shown.
 */
function getRequiredCompanionGroup(ad: VastAd): CompanionGroup | undefined {
  const sequence = ad.selectedCreative?.sequence;
  if (sequence === undefined) return undefined;
  return ad.getCompanionGroups(true).find(({ entries }) => entries[0]?.creative.sequence === sequence);
}

function areRequiredCompanionsFilled(group: CompanionGroup | undefined, used: ReadonlySet<CompanionEntry>): boolean {
  const isUsed = (entry: CompanionEntry) => [entry, ...entry.alternatives].some((form) => used.has(form));
  if (group?.required === 'all') return group.entries.every(isUsed);
  return group?.required === 'any' ? group.entries.some(isUsed) : true;
}

/** Whether the ad may play without any companion, for instance while the slots are unknown. */
export const canDoWithoutCompanions = (ad: VastAd) =>
  areRequiredCompanionsFilled(getRequiredCompanionGroup(ad), new Set());
