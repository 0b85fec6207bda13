import { Event } from '../../../base/events/event-dispatcher';
import type { VastAd } from '../model/vast-ad';

/** What happens to an ad, or around all of them. */
export class AdEvent extends Event {
  constructor(
    type: string,
    private readonly ad?: VastAd,
    readonly data?: unknown,
  ) {
    super(type);
  }

  getAd(): VastAd | undefined {
    return this.ad;
  }
}
