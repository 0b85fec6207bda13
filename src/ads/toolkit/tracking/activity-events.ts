import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { AdEvent } from '../core/ad-event';

/** Data of the events below. */
export interface ActivityEventData {
  /** The instance id of the ad. */
  readonly queryId: string;
  readonly viewabilityString: string;
  /** Only of "externalActivityEvent". */
  readonly eventName?: string;
}

/** Where whoever measures the ads tells how they were seen. */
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
