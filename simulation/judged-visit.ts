import type { SimulatedFormat } from './media';
import type { VisitPlan, VisitReport } from './visit';

/** A visit, as the rules look at it. */
export interface JudgedVisit extends VisitReport {
  plan: VisitPlan;
  /** The preset quality. */
  preset: SimulatedFormat;
  /** Bytes per second that the network carries at this second. */
  getByteRate(time: number): number;
}

export interface Rule {
  name: string;
  /** Returns what breaks the rule, each with its second. */
  find(visit: JudgedVisit): string[];
}

/** Says when a rule was broken, and how. */
export const at = (time: number, text: string) => `second ${time.toFixed(1)}: ${text}`;

/** Lists the seconds at which the network becomes slower by more than a quarter. */
export const listDrops = ({ network: { speeds } }: VisitPlan) =>
  speeds.filter(({ kbps }, i) => i > 0 && kbps < 0.75 * speeds[i - 1]!.kbps).map(({ from }) => from);
