import { CueRange, type CueRangeOptions } from '../../../player/cues/cue-range';

/** The namespace of all cue ranges that belong to ads. */
export const AD_NAMESPACE = 'ad';
const PRIORITY = 2;

/** Creates a cue range that belongs to the ads. `start` and `end` are milliseconds of the video. */
export function createAdCueRange(
  id: string | number,
  start: number,
  end: number,
  look: Pick<CueRangeOptions, 'style' | 'visible'> = {},
): CueRange {
  return new CueRange(start, end, { namespace: AD_NAMESPACE, id: String(id), priority: PRIORITY, ...look });
}
