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

/** Which companions may go into a place. Pages write them: whatever makes no sense counts as missing. */
export interface CompanionSelectionCriteria extends Partial<Choices> {
  readonly adSlotIds?: readonly string[];
  /** How much of the place's width and height a near match must fill. */
  readonly nearMatchPercent?: number;
}

const DEFAULT_NEAR_MATCH = 90;

/** Finds the companions that fit into a place of the page. */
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

  /** In the order in which they came. One that doesn't fit may do so in another form. */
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
    // What was made to fit does so, whatever rounding says.
    const isNear = (size: number, room: number) =>
      (scale < 1 || size <= room) && size * scale >= (room * nearMatchPercent) / 100;
    return isNear(width, slotSize.width) && isNear(height, slotSize.height);
  }
}

/** Makes it smaller only. */
export function getFittingScale({ width, height }: Size, room: Size): number {
  return Math.min(room.width / width, room.height / height, 1);
}

/** The first is the default. */
function pickKnown<Choice>(known: readonly Choice[], value: Choice | undefined): Choice {
  return known.find((choice) => choice === value) ?? known[0];
}

/** Companions with a number go with the video of the same number. */
function belongsToSelectedCreative({ creative }: CompanionEntry): boolean {
  const selected = creative.ad?.selectedCreative?.sequence;
  return !creative.sequence || !selected || creative.sequence === selected;
}
