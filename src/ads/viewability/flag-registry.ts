/** A setting for how ads are measured. Once it has an allowed value, this value stays. */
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

  /** Sets the value of the first experiment that has one for this flag. */
  applyFlagOverrides(experimentIds: readonly number[]): void {
    for (const id of experimentIds) this.setValue(this.overrides?.[id]);
  }
}

export class FlagRegistry<Name extends string = string> {
  private readonly flags = new Map<Name, Flag>();
  /** These values take precedence over those of the flags. */
  readonly forcedValues: Partial<Record<Name, number>> = {};
  /** Ids of the viewer's experiments. Every report contains them. */
  experimentIds: readonly number[] = [];

  /** Creates a flag, or returns the existing one with this name. */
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
