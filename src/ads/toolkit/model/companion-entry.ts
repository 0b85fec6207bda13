import type { CompanionCreative } from './resource-creatives';

/** One companion of an ad. */
export interface CompanionEntry {
  readonly creative: CompanionCreative;
  /** The same companion in other forms, for the same slot. */
  readonly alternatives: readonly CompanionEntry[];
  readonly adSlotId?: string;
  /** True if the toolkit has made the companion, false if the ad server has sent it. */
  readonly builtByToolkit: boolean;
}

/** Companions of one list in an ad's document. */
export interface CompanionGroup {
  readonly entries: readonly CompanionEntry[];
  /** How many of these companions must be shown, so that the ad may play. */
  readonly required: 'all' | 'any' | 'none';
}
