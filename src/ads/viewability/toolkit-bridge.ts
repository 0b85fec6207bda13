import type { Event } from '../../base/events/event-dispatcher';
import { loadScriptOnce } from '../../base/net/script-loader';
import { getPageGlobal, setPageGlobal } from '../../base/page/page-globals';
import { adClientTagUrl } from '../../base/page/service-settings';
import { isTvOrConsoleDevice } from '../toolkit/core/devices';
import { adsSdkSettings } from '../toolkit/core/settings';
import { exportActivityBridge } from '../toolkit/tracking/activity-bridge';
import { getActivityMonitor } from '../toolkit/tracking/activity-monitor';
import {
  type ActivityChannel,
  getDirectActivityMonitor,
  type VastEventOptions,
  type ViewabilityMeasurement,
} from '../toolkit/tracking/direct-monitor';
import { sendAdsSdkLogPing } from '../toolkit/tracking/log-ping';
import type { AdEventName } from './ad-events';
import { computeEngagementString } from './engagement-string';
import { getPageVisibilityCode } from './page-measures';
import type { ReportStrings } from './report-tables';
import { type ExternalViewabilityData, ToolkitEventHandler } from './toolkit-event-handler';

const ACTIVITY = 'activityMonitor';
const LOG_ID = 43;

/** A message of the channel between the toolkit's frame and the page. */
interface ActivityMessage extends Event {
  readonly messageType: string;
  readonly data: Readonly<Record<string, unknown>>;
}

/** Lets the toolkit ask how its ads are seen. Whatever costs time waits for an ad's first event. */
export class ToolkitMeasurement implements ViewabilityMeasurement {
  private handler: ToolkitEventHandler | undefined;
  private experimentIds: readonly number[] = [];
  private mode: string | undefined;

  getHandler(): ToolkitEventHandler {
    if (this.handler) return this.handler;
    const monitor = getDirectActivityMonitor();
    this.handler = new ToolkitEventHandler({
      isTvOrConsole: isTvOrConsoleDevice(),
      findVideoState: (queryId) => monitor.getVideoMetadataProvider(queryId),
      onImpression: (name, queryId, report) => raiseImpression(name, queryId, report),
    });
    const { embeddedInPlayer, servicePlayerMode } = adsSdkSettings;
    this.handler.isImpressionsDisabled = !embeddedInPlayer && !servicePlayerMode;
    this.describeUser();
    return this.handler;
  }

  /** The letter by which reports tell who uses the measurement. */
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

  start(channel: ActivityChannel | undefined): void {
    channel?.listen(ACTIVITY, (message: ActivityMessage) => this.handlePageActivityMessage(channel, message));
    if (!adsSdkSettings.activityMonitorEnabled || getPageGlobal('vak.video.client.tagged')) return;
    setPageGlobal('vak.video.client.sdkTag', true);
    loadScriptOnce(adClientTagUrl);
  }

  handleVastEvent(eventName: string, queryId: string, options: VastEventOptions): ReportStrings {
    return this.getHandler().handleAdViewabilityEvent(queryId, options, eventName);
  }

  /** The ad may have ended without an event. */
  releaseAd(queryId: string): void {
    this.handler?.releaseAd(queryId);
  }

  computeEngagementString = computeEngagementString;

  /** 0 if the browser doesn't tell whether the page is visible: then nothing can be measured. */
  getMeasurementState = getPageVisibilityCode;

  // For a toolkit in a frame of its own

  /** Questions of the toolkit, asked from its frame. */
  private handlePageActivityMessage(channel: ActivityChannel, { data, messageType }: ActivityMessage): void {
    const monitor = getDirectActivityMonitor();
    const { eventId, isFullscreen, loggingId, osdId, queryId, vastEvent } = data;
    const element = osdId as string | undefined;
    if (messageType === 'getPageSignals') monitor.sendPageSignals();
    else if (messageType === 'reportVastEvent') {
      const options: VastEventOptions = {
        opt_fullscreen: isFullscreen as boolean | undefined,
        ...(data.isOverlay === true && { opt_bounds: data.overlayBounds as VastEventOptions['opt_bounds'] }),
      };
      const report = monitor.handleVastEventDirectly(String(vastEvent), String(queryId), element, options);
      channel.send(ACTIVITY, 'viewability', { eventId, viewabilityData: report });
    } else if (messageType === 'fetchAdTagUrl') {
      if (loggingId) {
        sendAdsSdkLogPing(LOG_ID, { step: 'beforeLookup', logid: loggingId, time: Date.now() }, true);
      }
      const engagementString = monitor.getEngagementString(element, isFullscreen as boolean | undefined);
      channel.send(ACTIVITY, 'engagement', {
        eventId,
        ...(loggingId !== undefined && { loggingId }),
        engagementString,
      });
    }
  }

  /** Takes what outside measurers and native apps send to the toolkit's frame. */
  listenToMeasurers(channel: ActivityChannel): void {
    channel.listen(ACTIVITY, ({ data, messageType }: ActivityMessage) => {
      if (messageType === 'appStateChanged') this.getHandler().onAppStateChanged(String(data.appState));
      if (messageType === 'viewabilityMeasurement') {
        this.getHandler().onExternalMeasurement(String(data.queryId), data.viewabilityData as ExternalViewabilityData);
      }
    });
  }
}

function raiseImpression(name: AdEventName, queryId: string, report: string): void {
  const monitor = adsSdkSettings.embeddedInPlayer ? getDirectActivityMonitor() : getActivityMonitor();
  if (name === 'measurable_impression') monitor.raiseMeasurableImpression(queryId, report);
  else if (name === 'viewable_impression') monitor.raiseViewableImpression(queryId, report);
  else monitor.raiseExternalActivityEvent(queryId, report, name);
}

let measurement: ToolkitMeasurement | undefined;

/** Has the toolkit's ads measured. The ads bridge of the page has the mode "b". */
export function startViewability(mode?: string): ToolkitMeasurement {
  if (!measurement) {
    measurement = new ToolkitMeasurement();
    exportActivityBridge();
    getDirectActivityMonitor().setMeasurement(measurement);
  }
  if (mode) measurement.setMode(mode);
  return measurement;
}
