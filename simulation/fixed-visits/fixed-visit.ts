import type { Action, VisitPlan } from '../visit';

/**
 * `start`: seconds until the first picture, at most. `stopped`: seconds in which playback stands still, at most. `share`:
 * the picture's height, compared with the best possible one, at least. `changes`: of the quality, at most.
 */
type Limits = [start: number, stopped: number, share: number, changes: number];

export type FixedVisit = [what: string, limits: Limits, plan: VisitPlan];

/** The viewer pauses the video between these two seconds. */
export const pause = (from: number, to: number): Action[] => [
  { time: from, kind: 'pause' },
  { time: to, kind: 'play' },
];
