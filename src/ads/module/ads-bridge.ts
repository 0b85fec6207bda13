import { makeSingleton } from '../../base/events/disposable';
import { EventPublisher } from '../../base/events/event-publisher';
import { setPageGlobal } from '../../base/page/page-globals';
import { hasOwn } from '../../base/values/own-properties';
import { startViewability } from '../viewability/toolkit-bridge';

/** The event that the bridge fires for each impression, by the name that the page's ads library uses. */
const impressionCodes: Readonly<Record<string, string>> = {
  fully_viewable_audible_half_duration_impression: 'g',
  measurable_impression: 'b',
  overlay_unmeasurable_impression: 'h',
  overlay_unviewable_impression: 'i',
  overlay_viewable_end_of_session_impression: 'j',
  overlay_viewable_immediate_impression: 'k',
  viewable_impression: 'o',
};

type BridgeEvents = Record<string, [impression: { queryId: string; viewabilityString: string }]>;

/**
 * Lets an ads library of the page ask for an ad's video data and report impressions. Nothing in this repository
 * provides that data or listens to the impressions.
 */
export class AdsBridgeRegistry extends EventPublisher<BridgeEvents> {
  /** Functions that describe an ad's video, by the ad's query id. */
  readonly metadataGetters = new Map<string, () => object>();

  constructor() {
    super();
    startViewability('b');
  }
}

export const getAdsBridge = makeSingleton(AdsBridgeRegistry);

/** Offers the bridge as page globals to an ads library of the page. */
export function exportAdsBridge(): void {
  setPageGlobal('zvads.harnel.getVideoMetadata', (queryId: string) => {
    return getAdsBridge().metadataGetters.get(queryId)?.() ?? {};
  });
  setPageGlobal(
    'zvads.harnel.triggerExternalActivityEvent',
    (queryId: string, viewabilityString: string, eventName: string) => {
      const bridge = getAdsBridge();
      if (hasOwn(impressionCodes, eventName))
        bridge.publish(impressionCodes[eventName], { queryId, viewabilityString });
    },
  );
}
