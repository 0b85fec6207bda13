import { hasOwn } from '../../../base/values/own-properties';
import { ImpressionCriterion, type ImpressionThresholds } from '../impression-criteria';
import type { MeasuredAd } from '../measured-ad';

/** Met if the ad was fully visible and audible for half of its length. */
export class AudibleHalfDurationCriterion extends ImpressionCriterion {
  constructor(thresholds: ImpressionThresholds) {
    super('fully_viewable_audible_half_duration_impression', thresholds);
  }

  protected override appliesTo(ad: MeasuredAd): boolean {
    return ad.durationRuleMet(ad.stats.audibleExposureTimers.totalAt(1), false);
  }
}

/** Describes a viewing time that an ad server wants to know. */
export interface CustomMetricSpec {
  /** The share of the ad that must be in view. */
  threshold?: number;
  audible: boolean;
  /** The range of viewing times that count, in milliseconds. A `maximum` of -1 means that there is none. */
  minimum: number;
  maximum: number;
  /** "tos" is the total time, "mtos" the longest one without a break. */
  metric: 'tos' | 'mtos';
}

const isWholeNumber = (value: string) => /^-?\d+$/.test(value);

const specValidators: Readonly<Record<keyof CustomMetricSpec, (value: string) => boolean>> = {
  threshold: (value) => value !== '' && Number(value) >= 0 && Number(value) <= 1,
  audible: (value) => /^(true|false|0|1)$/.test(value),
  minimum: isWholeNumber,
  maximum: isWholeNumber,
  metric: (value) => /^m?tos$/.test(value),
};

/** Parses a text such as "threshold=0.5,audible=1". Returns null if any entry is invalid. */
export function parseCustomMetricSpec(text: string): Record<string, string> | null {
  const entries = text.split(',');
  if (entries.length > Object.keys(specValidators).length) return null;
  const spec: Record<string, string> = {};
  for (const entry of entries) {
    const [key, value, ...rest] = entry.toLowerCase().split('=');
    const isKnown = hasOwn(specValidators, key);
    const isValid = value !== undefined && rest.length === 0 && isKnown;
    if (!isValid || !specValidators[key as keyof CustomMetricSpec](value)) {
      console.warn(`Entry (${key}, ${value}) is invalid.`);
      return null;
    }
    spec[key] = value;
  }
  return spec;
}

export function customMetricValue({ threshold, audible, metric }: CustomMetricSpec, { stats }: MeasuredAd): number {
  if (threshold === undefined) return 0;
  const timers = audible ? stats.audibleExposureTimers : stats.exposureTimers;
  return metric === 'tos' ? timers.totalAt(threshold) : timers.longestRunAt(threshold);
}

export class CustomMetricCriterion extends ImpressionCriterion {
  value = 0;

  constructor(
    thresholds: ImpressionThresholds,
    private readonly spec: CustomMetricSpec,
  ) {
    super('custom_metric_viewable', thresholds);
  }

  protected override appliesTo(ad: MeasuredAd): boolean {
    const { minimum, maximum } = this.spec;
    this.value = customMetricValue(this.spec, ad);
    return this.value >= minimum && (maximum === -1 || this.value <= maximum);
  }
}
