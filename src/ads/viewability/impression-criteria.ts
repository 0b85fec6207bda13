import { type AdEventName, getAdEventId } from './ad-events';
import type { MeasuredAd } from './measured-ad';

/** What an ad server asks of an impression beyond the criterion itself. */
export interface ImpressionThresholds {
  /** 0 if the ad meets it, else bits that say why not. */
  evaluate(name: AdEventName, ad: MeasuredAd): number;
}

/** Every ad that meets a criterion has its impression. */
export const noThresholds: ImpressionThresholds = { evaluate: () => 0 };

/** Decides once whether an ad had one of its impressions. */
export class ImpressionCriterion {
  isMet = false;
  /** Whoever listens has been told. */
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

/** Long enough at least half of the ad was in view, without a break. */
export class ViewableImpressionCriterion extends ImpressionCriterion {
  constructor(thresholds?: ImpressionThresholds) {
    super('viewable_impression', thresholds);
  }

  protected override appliesTo({ stats }: MeasuredAd): boolean {
    return stats.isViewable();
  }
}
