import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { AdEvent } from '../core/ad-event';

/** Data of the events that report how much of an ad was seen. */
export interface ActivityEventData {
  /** The `instanceId` of the ad to which the event belongs. */
  readonly queryId: string;
  readonly viewabilityString: string;
  /** Only set for "externalActivityEvent". */
  readonly eventName?: string;
}

/** Raises the events that report how much of an ad was seen. */
export class ActivityEventSource extends EventDispatcher {
  raiseMeasurableImpression(queryId: string, viewabilityString: string): void {
    this.raise('measurable_impression', { queryId, viewabilityString });
  }

  raiseViewableImpression(queryId: string, viewabilityString: string): void {
    this.raise('viewable_impression', { queryId, viewabilityString });
  }

  raiseExternalActivityEvent(queryId: string, viewabilityString: string, eventName: string): void {
    this.raise('externalActivityEvent', { queryId, viewabilityString, eventName });
  }

  private raise(type: string, data: ActivityEventData): void {
    this.dispatchEvent(new AdEvent(type, undefined, data));
  }
}
