/** A setting for how ads are measured. The first allowed value that is set stays. */
export class Flag {
  value: number | undefined;
  isReportable = false;
  /** Values by the number of the experiment that sets them. */
  private overrides: Readonly<Record<number, number>> | undefined;

  constructor(private readonly allowedValues: readonly number[]) {}

  markFlagReportable(): this {
    this.isReportable = true;
    return this;
  }

  setFlagOverrides(overrides?: Readonly<Record<number, number>>): this {
    this.overrides = overrides;
    return this;
  }

  setValue(value: number | undefined): void {
    if (this.value === undefined && value !== undefined && this.allowedValues.includes(value)) this.value = value;
  }

  /** The first experiment with a value for this flag decides. */
  applyFlagOverrides(experimentIds: readonly number[]): void {
    for (const id of experimentIds) this.setValue(this.overrides?.[id]);
  }
}

export class FlagRegistry<Name extends string = string> {
  private readonly flags = new Map<Name, Flag>();
  /** These values take precedence over those of the flags. */
  readonly forcedValues: Partial<Record<Name, number>> = {};
  /** Included in every report. */
  experimentIds: readonly number[] = [];

  /** Returns the existing flag if the name is already defined. */
  defineFlag(name: Name, allowedValues: readonly number[]): Flag {
    const flag = this.flags.get(name) ?? new Flag(allowedValues);
    this.flags.set(name, flag);
    return flag;
  }

  setFlagValue(name: Name, value: number): void {
    this.flags.get(name)?.setValue(value);
  }

  getFlagValue(name: Name): number | undefined {
    return name in this.forcedValues ? this.forcedValues[name] : this.flags.get(name)?.value;
  }

  applyFlagExperiments(experimentIds: readonly number[]): void {
    this.experimentIds = experimentIds;
    for (const flag of this.flags.values()) flag.applyFlagOverrides(experimentIds);
  }

  getReportableFlagValues(): Record<string, string> {
    const values: Record<string, string> = {};
    for (const [name, { isReportable }] of this.flags) {
      const value = this.getFlagValue(name);
      if (isReportable && value !== undefined) values[name] = String(value);
    }
    return values;
  }
}
