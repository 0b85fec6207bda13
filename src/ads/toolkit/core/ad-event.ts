import { Event } from '../../../base/events/event-dispatcher';
import type { VastAd } from '../model/vast-ad';

/** An event of an ad or of its ads manager. The content of `data` depends on the type. */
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
