import { adoptPageGlobal } from '../../../base/page/page-globals';
import { getActivityMonitor } from './activity-monitor';

/**
 * Adds the global functions by which native apps and other scripts of the page exchange data on ads with the toolkit.
 * If an app has already defined such a function, the app's own function stays.
 */
export function exportActivityBridge(): void {
  const monitor = getActivityMonitor();
  const functions = {
    getNativeViewability: (_queryId: string, onAnswer: (data: object) => void) => onAnswer({}),
    getVideoMetadata: () => monitor.videoMetadataProvider?.() ?? {},
    triggerViewEvent: (queryId: string, report: string) => monitor.raiseViewableImpression(queryId, report),
    triggerMeasurableEvent: (queryId: string, report: string) => monitor.raiseMeasurableImpression(queryId, report),
    triggerExternalActivityEvent: (queryId: string, report: string, eventName: string) =>
      monitor.raiseExternalActivityEvent(queryId, report, eventName),
  };
  for (const [name, run] of Object.entries(functions)) adoptPageGlobal(`vak.bridge.${name}`, () => run);
}
