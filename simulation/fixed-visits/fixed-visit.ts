import type { PlanChanges } from '../make-plan';
import type { Action } from '../visit';

/**
 * `start`: seconds until the first picture, at most. `stopped`: seconds in which playback stands still, at most. `share`:
 * the picture's height, compared with the best possible one, at least. `changes`: of the quality, at most.
 */
type Limits = [start: number, stopped: number, share: number, changes: number];

export type FixedVisit = [what: string, limits: Limits, plan: PlanChanges];

/** The viewer pauses the video between these two seconds. */
export const pause = (from: number, to: number): Action[] => [
  { time: from, kind: 'pause' },
  { time: to, kind: 'play' },
];

/** The viewer moves playback by this many seconds; back if they are negative. */
export const seek = (time: number, seconds: number): Action[] => [{ time, kind: 'seek', value: seconds }];
