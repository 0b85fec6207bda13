import { type AdEventName, getAdEventId } from './ad-events';
import type { MeasuredAd } from './measured-ad';

/** Further conditions that an ad server sets for an impression. */
export interface ImpressionThresholds {
  /** Returns 0 if the ad meets the conditions. If not, returns bits for the reasons. */
  evaluate(name: AdEventName, ad: MeasuredAd): number;
}

/** No further conditions: only the criterion itself counts. */
export const noThresholds: ImpressionThresholds = { evaluate: () => 0 };

/** Decides whether an ad counts as seen in a certain way (an "impression"). Once met, a criterion stays met. */
export class ImpressionCriterion {
  isMet = false;
  /** True once the impression has been reported. */
  isRaised = false;
  private reasonBits = 0;

  constructor(
    readonly name: AdEventName,
    private readonly thresholds = noThresholds,
  ) {}

  protected appliesTo(_ad: MeasuredAd): boolean {
    return true;
  }

  isCounted(): boolean {
    return false;
  }

  check(ad: MeasuredAd): void {
    if (!this.isMet) this.isMet = this.checkCriterion(ad);
  }

  private checkCriterion(ad: MeasuredAd): boolean {
    if (!this.appliesTo(ad)) return false;
    const bits = this.thresholds.evaluate(this.name, ad);
    this.reasonBits |= bits;
    return bits === 0;
  }

  getId(): string {
    return String(getAdEventId(this.name));
  }

  toString(): string {
    const marks = (this.isCounted() ? 'c' : '') + (this.isMet ? 's' : '');
    return this.getId() + marks + (this.reasonBits ? `:${this.reasonBits}` : '');
  }
}

/** Met if at least half of the ad was visible for 2 seconds without a break. */
export class ViewableImpressionCriterion extends ImpressionCriterion {
  constructor(thresholds?: ImpressionThresholds) {
    super('viewable_impression', thresholds);
  }

  protected override appliesTo({ stats }: MeasuredAd): boolean {
    return stats.isViewable();
  }
}
