import type { CompanionCreative } from './resource-creatives';

/** One companion of an ad. */
export interface CompanionEntry {
  readonly creative: CompanionCreative;
  /** The same companion in other forms, for the same slot. */
  readonly alternatives: readonly CompanionEntry[];
  readonly adSlotId?: string;
  /** Made of the ad's cards rather than sent by its server. */
  readonly builtByToolkit: boolean;
}

/** Companions that came together. */
export interface CompanionGroup {
  readonly entries: readonly CompanionEntry[];
  /** How many of them the ad server wants to see shown. */
  readonly required: 'all' | 'any' | 'none';
}
