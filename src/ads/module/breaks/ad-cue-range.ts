import { CueRange, type CueRangeOptions } from '../../../player/cues/cue-range';

/** Of all ranges by which the ads follow the video. */
export const AD_NAMESPACE = 'ad';
const PRIORITY = 2;

/** Times in milliseconds of the video. */
export function createAdCueRange(
  id: string | number,
  start: number,
  end: number,
  look: Pick<CueRangeOptions, 'style' | 'visible'> = {},
): CueRange {
  return new CueRange(start, end, { namespace: AD_NAMESPACE, id: String(id), priority: PRIORITY, ...look });
}
