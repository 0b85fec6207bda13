import { parseLooseQuery, type QueryParams } from '../base/net/query-strings';

export const VISITOR_HEADER_EXPERIMENT = '9414740';

/**
 * The player's own experiments: ids in `fexp` and flags in `fflags` of its arguments.
 * The page's flags are others and stand in the page's registry.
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

  /** Only the text "true" turns a flag on: "1" doesn't. */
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
