import { type AdEventName, getAdEventId } from './ad-events';
import type { MeasuredAd } from './measured-ad';

/** Further conditions that an ad server sets for an impression. */
export interface ImpressionThresholds {
  /** Returns 0 if the ad meets the conditions, else bits that say why not. */
  evaluate(name: AdEventName, ad: MeasuredAd): number;
}

/** No further conditions: only the criterion itself counts. */
export const noThresholds: ImpressionThresholds = { evaluate: () => 0 };

/** Checks whether an ad has reached one kind of impression. Once met, a criterion stays met. */
export class ImpressionCriterion {
  isMet = false;
  /** The impression has been reported. */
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

/** Met if at least half of the ad was visible for long enough without a break. */
export class ViewableImpressionCriterion extends ImpressionCriterion {
  constructor(thresholds?: ImpressionThresholds) {
    super('viewable_impression', thresholds);
  }

  protected override appliesTo({ stats }: MeasuredAd): boolean {
    return stats.isViewable();
  }
}
