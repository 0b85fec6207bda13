import { isTvOrConsoleDevice } from '../toolkit/core/devices';
import { adsSdkSettings } from '../toolkit/core/settings';
import { exportActivityBridge } from '../toolkit/tracking/activity-bridge';
import { getActivityMonitor } from '../toolkit/tracking/activity-monitor';
import {
  getDirectActivityMonitor,
  type VastEventOptions,
  type ViewabilityMeasurement,
} from '../toolkit/tracking/direct-monitor';
import type { AdEventName } from './ad-events';
import { getPageVisibilityCode } from './page-measures';
import type { ReportStrings } from './report-tables';
import { type AdsToolkit, ToolkitEventHandler } from './toolkit-event-handler';

/** Lets the ads toolkit measure how much of its ads is seen. The slow parts are created only at an ad's first event. */
export class ToolkitMeasurement implements ViewabilityMeasurement {
  private handler: ToolkitEventHandler | undefined;
  private experimentIds: readonly number[] = [];
  private mode: string | undefined;

  getHandler(): ToolkitEventHandler {
    if (this.handler) return this.handler;
    const monitor = getDirectActivityMonitor();
    this.handler = this.createHandler({
      isTvOrConsole: isTvOrConsoleDevice(),
      findVideoState: (queryId) => monitor.getVideoMetadataProvider(queryId),
      onImpression: (name, queryId, report) => raiseImpression(name, queryId, report),
    });
    this.describeUser();
    return this.handler;
  }

  protected createHandler(toolkit: AdsToolkit): ToolkitEventHandler {
    return new ToolkitEventHandler(toolkit);
  }

  /** Sets a letter that reports contain: "b" for ads that the page shows by itself. */
  setMode(mode: string): void {
    this.mode = mode;
    this.describeUser();
  }

  setExperimentIds(ids: readonly number[]): void {
    this.experimentIds = ids;
    this.describeUser();
  }

  private describeUser(): void {
    if (!this.handler) return;
    const { state } = this.handler.measurement;
    state.mode = this.mode ?? state.mode;
    state.setViewabilityExperimentIds(this.experimentIds);
  }

  handleVastEvent(eventName: string, queryId: string, options: VastEventOptions): ReportStrings {
    return this.getHandler().handleAdViewabilityEvent(queryId, options, eventName);
  }

  /** Stops measuring this ad. Needed for ads that end without an event. */
  releaseAd(queryId: string): void {
    this.handler?.releaseAd(queryId);
  }

  /**
   * Returns a code for the page's visibility. It is 0 if the browser doesn't report that: nothing can be measured then.
   */
  getMeasurementState = getPageVisibilityCode;
}

function raiseImpression(name: AdEventName, queryId: string, report: string): void {
  const monitor = adsSdkSettings.embeddedInPlayer ? getDirectActivityMonitor() : getActivityMonitor();
  if (name === 'measurable_impression') monitor.raiseMeasurableImpression(queryId, report);
  else if (name === 'viewable_impression') monitor.raiseViewableImpression(queryId, report);
  else monitor.raiseExternalActivityEvent(queryId, report, name);
}

let measurement: ToolkitMeasurement | undefined;

/**
 * Starts to measure the toolkit's ads. `mode` is a letter for the reports: "b" if the ads bridge starts this, for ads
 * that the page shows by itself.
 */
export function startViewability(mode?: string, Measurement = ToolkitMeasurement): ToolkitMeasurement {
  if (!measurement) {
    measurement = new Measurement();
    exportActivityBridge();
    getDirectActivityMonitor().setMeasurement(measurement);
  }
  if (mode) measurement.setMode(mode);
  return measurement;
}
