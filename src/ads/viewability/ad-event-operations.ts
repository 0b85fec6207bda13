/*
 * Defines what each event does to an ad and which record it yields. `applyAdEvent` picks a table
 * by the ad's kind and runs the operation found under the event's name. Operations are composed
 * from small steps, typically a measurement pass, then a change to the ad, then the record. That
 * order matters, because the pass accounts for the time up to the event and the record describes
 * the ad as it is when built. The operations keep no state of their own; it lives in the ad and
 * the shared `Measurement`.
 */
import type { AdEventName, AdEventOptions } from './ad-events';
import { ElementKind, type MeasuredAd, PlayState } from './measured-ad';
import type { Measurement } from './measurement';
import { getMeasurementTime } from './page-measures';
import type { ReportRecord } from './report-encoding';
import { buildEventReport } from './report-record';

interface AdEvent {
  readonly name: AdEventName;
  readonly options: AdEventOptions;
  readonly measurement: Measurement;
}

/** Applies an event to an ad, and returns the fields of the report on it. */
type EventOperation = (ad: MeasuredAd, event: AdEvent) => ReportRecord;
type EventTable = Partial<Record<AdEventName, EventOperation>>;

const measure = (ad: MeasuredAd, { measurement, options }: AdEvent) =>
  measurement.pass.runMeasurementPass([ad], options);

/**
 * Runs no pass, so the record rests on what earlier passes measured.
 */
const onImpressionEvent: EventOperation = (ad, { measurement, name }) => buildEventReport(ad, measurement, name);

const onMeasuredEvent: EventOperation = (ad, event) => {
  measure(ad, event);
  return onImpressionEvent(ad, event);
};

const onStart: EventOperation = (ad, event) => {
  ad.takeQuartileSnapshot(0);
  return onImpressionEvent(ad, event);
};

const reportQuartileEvent =
  (index: number): EventOperation =>
  (ad, event) => {
    measure(ad, event);
    ad.takeQuartileSnapshot(index);
    // Comes after the snapshot, which closes the previous quartile. Index 4 belongs to `complete`,
    // after which no quartile begins.
    if (index < 4) ad.quartiles.beginQuartile(index);
    return onImpressionEvent(ad, event);
  };

const onMidpoint: EventOperation = (ad, event) => {
  // Set first, so that both the pass and the record already see it.
  ad.isMidpointReached = true;
  return reportQuartileEvent(2)(ad, event);
};

/**
 * The pass runs before the ad becomes `Paused`, since `ViewabilityStats.update` drops updates
 * whose new state is paused, and the time up to the pause would be lost.
 */
const onPauseLike: EventOperation = (ad, event) => {
  ad.stats.hiddenTime = ad.getHiddenTime(getMeasurementTime());
  measure(ad, event);
  ad.changePlayState(PlayState.Paused);
  return onImpressionEvent(ad, event);
};

const onResumeLike: EventOperation = (ad, event) => {
  const isPageVisible = event.measurement.tracker.isPageVisible();
  // Restarts the hidden period, so that the pause itself doesn't count as hidden time. Page hidden
  // at 1000, pause at 4000: 3000 ms are stored. After a resume at 9000, the total at 10,000 is
  // 3000 + 1000, not 3000 + 9000.
  if (ad.playState === PlayState.Paused && !isPageVisible) ad.stats.hiddenSince = getMeasurementTime();
  measure(ad, event);
  ad.changePlayState(PlayState.Playing);
  return onImpressionEvent(ad, event);
};

const onFullscreenChange =
  (isFullscreen: boolean): EventOperation =>
  (ad, event) => {
    // Replaces a value that `handleEvent` may have taken from the options. The elapsed time isn't
    // credited to the new mode, as `fullscreenTimer` goes by the previous state.
    ad.isFullscreen = isFullscreen;
    return onMeasuredEvent(ad, event);
  };

/**
 * Returns an operation that marks the ad as completed, but only after the report, which still describes the ad as
 * playing.
 */
const endingWith =
  (operation: EventOperation): EventOperation =>
  (ad, event) => {
    const record = operation(ad, event);
    ad.changePlayState(PlayState.Completed);
    return record;
  };

const onSkip = endingWith(onMeasuredEvent);

const videoEvents: EventTable = {
  start: onStart,
  firstquartile: reportQuartileEvent(1),
  midpoint: onMidpoint,
  thirdquartile: reportQuartileEvent(3),
  complete: endingWith(reportQuartileEvent(4)),
  pause: onPauseLike,
  abandon: onPauseLike,
  bufferstart: onPauseLike,
  resume: onResumeLike,
  bufferfinish: onResumeLike,
  skip: onSkip,
  mute: onMeasuredEvent,
  unmute: onMeasuredEvent,
  progress: onMeasuredEvent,
  fullscreen: onFullscreenChange(true),
  exitfullscreen: onFullscreenChange(false),
  viewable_impression: onImpressionEvent,
  fully_viewable_audible_half_duration_impression: onImpressionEvent,
  measurable_impression: onImpressionEvent,
  engagedview: onImpressionEvent,
  impression: onImpressionEvent,
  creativeview: onImpressionEvent,
  custom_metric_viewable: onImpressionEvent,
};

/**
 * Unlike for videos, where `abandon` only pauses, it completes an overlay, which the handler then
 * stops tracking.
 */
const overlayEvents: EventTable = {
  overlay_resize: onMeasuredEvent,
  abandon: onSkip,
  close: onSkip,
  collapse: onSkip,
  overlay_unmeasurable_impression: onImpressionEvent,
  overlay_viewable_immediate_impression: onImpressionEvent,
  overlay_unviewable_impression: onImpressionEvent,
  overlay_viewable_end_of_session_impression: onImpressionEvent,
};

/** Updates the ad for this event, and returns the fields of the report. Undefined for events without a report. */
export function applyAdEvent(ad: MeasuredAd, event: AdEvent): ReportRecord | undefined {
  // Kinds other than overlays use the video table. A name absent from the chosen table, such as
  // `loaded`, yields undefined and changes nothing here.
  const table = ad.kind === ElementKind.Overlay ? overlayEvents : videoEvents;
  return table[event.name]?.(ad, event);
}
