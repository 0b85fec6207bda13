import { parseLooseQuery, type QueryParams } from '../base/net/query-strings';

export const VISITOR_HEADER_EXPERIMENT = '9414740';

/**
 * The player's experiments: ids from its argument `fexp`, flags from `fflags`. The page has other flags, in its own
 * registry (`../base/page/config-registry.ts`).
 */
export class ExperimentFlags {
  readonly experimentIds: readonly string[];
  readonly flags: Readonly<QueryParams>;
  readonly experiments: ReadonlySet<string>;
  readonly hasVisitorHeaderExperiment: boolean;

  constructor(fexp?: unknown, fflags?: unknown) {
    this.experimentIds = fexp ? String(fexp).split(',') : [];
    this.flags = parseLooseQuery(fflags ? String(fflags) : '');
    this.experiments = new Set(this.experimentIds);
    this.hasVisitorHeaderExperiment = this.experiments.has(VISITOR_HEADER_EXPERIMENT);
  }

  /** Whether the flag has the text "true". "1" doesn't turn a flag on. */
  isEnabled(name: string): boolean {
    return this.flags[name] === 'true';
  }

  getNumber(name: string): number {
    return Number.parseFloat(this.getString(name)) || 0;
  }

  getString(name: string): string {
    return String(this.flags[name] || '');
  }
}
