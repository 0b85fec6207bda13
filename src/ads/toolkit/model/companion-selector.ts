import { flatMap } from '../../../base/values/flat-map';
import { adErrors, createAdPlayError } from '../core/ad-errors';
import { hasFlashPlugin } from '../core/flash-plugin';
import type { CompanionEntry } from './companion-entry';
import type { Size } from './resource-creatives';

const choices = {
  resourceType: ['All', 'Html', 'IFrame', 'Static'],
  creativeType: ['All', 'Image', 'Flash'],
  sizeCriteria: ['SelectExactMatch', 'SelectNearMatch', 'IgnoreSize'],
  resizeCriteria: ['DisallowResize', 'ResizeSmaller'],
} as const;

type Choices = { readonly [Name in keyof typeof choices]: (typeof choices)[Name][number] };

/** Decides which companions may fill a slot. Missing or invalid values are replaced by the defaults. */
export interface CompanionSelectionCriteria extends Partial<Choices> {
  readonly adSlotIds?: readonly string[];
  /** A companion of another size than the slot must fill at least this percentage of the slot's width and height. */
  readonly nearMatchPercent?: number;
}

const DEFAULT_NEAR_MATCH = 90;

/** Finds the companions that fit into a slot of the page. */
export class CompanionSelector {
  private readonly criteria: Choices;
  private readonly adSlotIds: readonly string[];
  private readonly nearMatchPercent: number;

  constructor(
    private readonly slotSize: Size,
    criteria: CompanionSelectionCriteria = {},
  ) {
    const { width, height } = slotSize;
    if (!(width > 0 && height > 0)) {
      throw createAdPlayError(adErrors.invalidValue, undefined, 'ad slot size', `(${width} x ${height})`);
    }
    this.criteria = {
      resourceType: pickKnown(choices.resourceType, criteria.resourceType),
      creativeType: pickKnown(choices.creativeType, criteria.creativeType),
      sizeCriteria: pickKnown(choices.sizeCriteria, criteria.sizeCriteria),
      resizeCriteria: pickKnown(choices.resizeCriteria, criteria.resizeCriteria),
    };
    const { adSlotIds = [], nearMatchPercent = 0 } = criteria;
    this.adSlotIds = adSlotIds;
    this.nearMatchPercent = nearMatchPercent > 0 && nearMatchPercent <= 100 ? nearMatchPercent : DEFAULT_NEAR_MATCH;
  }

  /**
   * Returns the companions that fit into the slot. If a companion doesn't fit, one of its alternatives may replace it.
   */
  selectCompanions(entries: readonly CompanionEntry[]): CompanionEntry[] {
    return flatMap(entries, (entry) => {
      if (!belongsToSelectedCreative(entry)) return [];
      const isUsable = (form: CompanionEntry) => form.creative.resource.trim() !== '' && this.fits(form);
      return [entry, ...entry.alternatives].find(isUsable) ?? [];
    });
  }

  private fits({ creative, adSlotId }: CompanionEntry): boolean {
    const { resourceType, creativeType } = this.criteria;
    const { creativeKind } = creative;
    if (creativeKind === 'Flash' && !hasFlashPlugin()) return false;
    if (resourceType !== 'All' && resourceType !== creative.resourceType) return false;
    if (creativeType !== 'All' && creativeKind && creativeType !== creativeKind) return false;
    if (this.adSlotIds.length > 0 && !this.adSlotIds.includes(adSlotId ?? '')) return false;
    return this.fitsInSize(creative);
  }

  private fitsInSize({ width, height }: Size): boolean {
    const { slotSize, nearMatchPercent } = this;
    const { sizeCriteria, resizeCriteria } = this.criteria;
    if (sizeCriteria === 'IgnoreSize' || (width === slotSize.width && height === slotSize.height)) return true;
    if (sizeCriteria === 'SelectExactMatch') return false;
    const scale = resizeCriteria === 'ResizeSmaller' ? getFittingScale({ width, height }, slotSize) : 1;
    // Whether the companion's width or height fits, and fills enough of the slot. A companion that was scaled down
    // always fits, even if rounding makes it seem too large.
    const isNear = (size: number, room: number) =>
      (scale < 1 || size <= room) && size * scale >= (room * nearMatchPercent) / 100;
    return isNear(width, slotSize.width) && isNear(height, slotSize.height);
  }
}

/** Returns the scale at which the size fits into the room, 1 at most. */
export function getFittingScale({ width, height }: Size, room: Size): number {
  return Math.min(room.width / width, room.height / height, 1);
}

/** Returns the value if it is a known one, otherwise the first known one. */
function pickKnown<Choice>(known: readonly Choice[], value: Choice | undefined): Choice {
  return known.find((choice) => choice === value) ?? known[0];
}

/** Whether the companion belongs to the creative that plays. Only a different sequence number excludes it. */
function belongsToSelectedCreative({ creative }: CompanionEntry): boolean {
  const selected = creative.ad?.selectedCreative?.sequence;
  return !creative.sequence || !selected || creative.sequence === selected;
}
