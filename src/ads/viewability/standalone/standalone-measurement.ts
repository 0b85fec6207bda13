/*
 * Answers a toolkit's questions about its ads when they are measured outside the service's player.
 * Loading the module registers the update functions of the methods `aio`, `exc`, `iem`, `nis` and
 * `gsv`, so it must be imported before these are used. `StandaloneMeasurement.start` then listens
 * to up to two channels, one within the page and one to a frame, and passes requests to the direct
 * activity monitor. Reports and engagement strings go back through the channel that asked. Data
 * from outside measurers take another way, from `listenToMeasurers` straight to the handler.
 */
import type { Event } from '../../../base/events/event-dispatcher';
import { loadScriptOnce } from '../../../base/net/script-loader';
import { getPageGlobal, setPageGlobal } from '../../../base/page/page-globals';
import { adClientTagUrl } from '../../../base/page/service-settings';
import { getPageAdContext } from '../../library/page-windows';
import { adsSdkSettings } from '../../toolkit/core/settings';
import { getActivityMonitor } from '../../toolkit/tracking/activity-monitor';
import {
  type ActivityChannel,
  getDirectActivityMonitor,
  type VastEventOptions,
} from '../../toolkit/tracking/direct-monitor';
import { sendAdsSdkLogPing } from '../../toolkit/tracking/log-ping';
import { type IntersectionEntry, observingMethods } from '../element-observation';
import { updateObserved, updatesByMethod } from '../measurement-pass';
import { startViewability, ToolkitMeasurement } from '../toolkit-bridge';
import type { AdsToolkit } from '../toolkit-event-handler';
import { measurementPeriod } from '../viewability-tracker';
import { computeEngagementString } from './engagement-string';
import type { ExternalViewabilityData } from './external-measurement';
import { updateByHitTest } from './hit-testing';
import { getNativeViewability, hasNativeData } from './native-viewability';
import { PageChannel } from './page-channel';
import { StandaloneEventHandler } from './standalone-event-handler';

observingMethods.aio = {
  startErrorCode: 151,
  entriesErrorCode: 'osd_adblock::aioc',
  // Without an ad context or its `observeIntersection`, this gives undefined and no entries come.
  // Otherwise it passes on what the context returns, a function that stops the observation.
  start: (_, handleEntries) =>
    getPageAdContext(window)?.observeIntersection?.((entries) => handleEntries(entries as IntersectionEntry[])),
};

// For these two, data come in between events, by a callback or a message, so the pass needs no
// request of its own.
updatesByMethod.aio = updatesByMethod.exc = updateObserved;
updatesByMethod.iem = updateByHitTest;

// An event that carries bounds is used at once. Without them the app is asked, and its answer may
// come after this pass has ended.
updatesByMethod.nis = (ad, { now, options }) => {
  const native = getNativeViewability(ad);
  if (hasNativeData(options)) native.onNativeViewability(options);
  else native.requestNativeViewability(now);
};

// Here the app doesn't answer the request itself but sends a later event with bounds. It is asked
// only if its last data are older than the measurement period, or if none have come.
updatesByMethod.gsv = (ad, { measurement, now, options }) => {
  const native = getNativeViewability(ad);
  if (hasNativeData(options)) native.onPushedViewability(options);
  else native.requestPushedViewability(now, measurementPeriod(measurement.state, now));
};

const ACTIVITY = 'activityMonitor';
const LOG_ID = 43;

/** A message of the channel between the toolkit's frame and the page. */
interface ActivityMessage extends Event {
  readonly messageType: string;
  readonly data: Readonly<Record<string, unknown>>;
}

/** Measures ads for a toolkit outside the service's player: in this page, in a frame of its own, or in a native app. */
export class StandaloneMeasurement extends ToolkitMeasurement {
  computeEngagementString = computeEngagementString;

  protected override createHandler(toolkit: AdsToolkit): StandaloneEventHandler {
    const { embeddedInPlayer, servicePlayerMode } = adsSdkSettings;
    const handler = new StandaloneEventHandler(toolkit);
    // With neither setting on, the handler's `createCriteria` returns no conditions, so no
    // impressions are reported.
    handler.isImpressionsDisabled = !embeddedInPlayer && !servicePlayerMode;
    return handler;
  }

  override getHandler(): StandaloneEventHandler {
    return super.getHandler() as StandaloneEventHandler;
  }

  /**
   * Connects the measurement to the toolkit of this page, and to the one in the frame behind `frameChannel`. Must be
   * called before the first ad request.
   */
  start(frameChannel: ActivityChannel | undefined): void {
    const pageChannel = new PageChannel();
    // The new end links itself to `pageChannel`, so what the activity monitor sends arrives at the
    // listener below, and answers go back the same way.
    getActivityMonitor().connect(new PageChannel(pageChannel));
    for (const channel of [pageChannel, frameChannel]) {
      channel?.listen(ACTIVITY, (message: ActivityMessage) => this.handlePageActivityMessage(channel, message));
    }
    // The flag is set before the script is loaded, so the script can find it when it runs. A page
    // that is already tagged gets neither.
    if (!adsSdkSettings.activityMonitorEnabled || getPageGlobal('vak.video.client.tagged')) return;
    setPageGlobal('vak.video.client.sdkTag', true);
    loadScriptOnce(adClientTagUrl);
  }

  /** Answers a request of a toolkit. */
  private handlePageActivityMessage(channel: ActivityChannel, { data, messageType }: ActivityMessage): void {
    const monitor = getDirectActivityMonitor();
    const { eventId, isFullscreen, loggingId, osdId, queryId, vastEvent } = data;
    const element = osdId as string | undefined;
    if (messageType === 'getPageSignals') monitor.sendPageSignals();
    else if (messageType === 'reportVastEvent') {
      // The bounds are added only for an overlay. Otherwise the key is left out rather than set to
      // undefined.
      const options: VastEventOptions = {
        opt_fullscreen: isFullscreen as boolean | undefined,
        ...(data.isOverlay === true && { opt_bounds: data.overlayBounds as VastEventOptions['opt_bounds'] }),
      };
      const report = monitor.handleVastEventDirectly(String(vastEvent), String(queryId), element, options);
      // The unchanged `eventId` lets the toolkit match the answer to its request.
      channel.send(ACTIVITY, 'viewability', { eventId, viewabilityData: report });
    } else if (messageType === 'fetchAdTagUrl') {
      // An id of 0 or an empty text sends no ping but is still returned below, where just
      // undefined is left out.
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

  /** Receives the data that other measurement programs and native apps send to the toolkit's frame. */
  listenToMeasurers(channel: ActivityChannel): void {
    // Other message types are ignored here, so the same channel can be passed to `start` as well.
    channel.listen(ACTIVITY, ({ data, messageType }: ActivityMessage) => {
      if (messageType === 'appStateChanged') this.getHandler().onAppStateChanged(String(data.appState));
      if (messageType === 'viewabilityMeasurement') {
        this.getHandler().onExternalMeasurement(String(data.queryId), data.viewabilityData as ExternalViewabilityData);
      }
    });
  }
}

/** Starts to measure ads on a page without the service's player. */
export const startStandaloneViewability = () => startViewability(undefined, StandaloneMeasurement);
