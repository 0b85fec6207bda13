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
