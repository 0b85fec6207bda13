/*
 * Turns named ad events into serialized report strings. `handleAdViewabilityEvent` is the entry
 * point: it resolves the name, gets the ad from the subclass, lets `handleEvent` update the ad,
 * and merges the resulting record over the base fields. Ads of one handler share a single
 * `Measurement`, so an obstacle or a stopped timer set for one ad affects the others too.
 * Measuring of an ad begins at the first suitable event, before that event's own operation runs.
 */
import { initSharedErrorReporting } from '../library/shared-reporting';
import { applyAdEvent } from './ad-event-operations';
import { type AdEventName, type AdEventOptions, findAdEventName, getAdEventId } from './ad-events';
import type { AdStateFlag } from './ad-state-flags';
import { ElementKind, type MeasuredAd, PlayState } from './measured-ad';
import { Measurement } from './measurement';
import { getMeasurementTime, getPageVisibilityCode } from './page-measures';
import type { ReportRecord } from './report-encoding';
import { buildReportRecord } from './report-record';
import { emptyReport, type ReportStrings, serialize } from './report-tables';
import { sendUnmeasurablePing } from './unmeasurable-ping';

const VERSION = '654';
const VIDEO_CLIENT = 3;

/**
 * Events at which measuring may begin. Later ones are included for ads whose `start` never
 * arrived; `startMeasuringAd` ignores ads that have left `Created`. `loaded` begins the measuring
 * but has no operation in `applyAdEvent`, so its report is empty.
 */
const startEvents: readonly AdEventName[] = ['start', 'firstquartile', 'midpoint', 'thirdquartile', 'resume', 'loaded'];
const measurableCheckEvents: readonly AdEventName[] = ['start', 'firstquartile', 'midpoint', 'thirdquartile'];

/**
 * These flags have only a sticky bit, so once raised they stay in the ad's cumulative bits: after
 * `mute` and `unmute`, both `m` and `um` are set.
 */
const stateLetters: Partial<Record<AdEventName, AdStateFlag>> = {
  pause: 'p',
  resume: 'r',
  skip: 's',
  mute: 'm',
  unmute: 'um',
  exitfullscreen: 'ef',
};

/** Handles the events of ads. Returns a report on the ad for each of them. */
export abstract class ViewabilityEventHandler {
  readonly measurement = new Measurement();
  private sdkLetter: string | undefined;

  constructor(private readonly isTvOrConsole: boolean) {
    this.measurement.state.clientKind = VIDEO_CLIENT;
    // The callback reads the measurement when metadata is requested, not now, so it describes the
    // state at that moment.
    initSharedErrorReporting().reporter.setMetadataCallback((metadata) => this.describeForErrors(metadata));
  }

  private describeForErrors(metadata: Record<string, unknown>): void {
    const { state, tracker } = this.measurement;
    Object.assign(metadata, {
      sv: VERSION,
      if: state.isInIframe ? '1' : '0',
      nas: String(tracker.allTracked().length),
      ...(this.sdkLetter && { sdk: this.sdkLetter }),
      avms: state.method,
    });
  }

  /**
   * Returns a letter for reports, which tells how the page's first ad is measured. "n" and "m" stand for native apps.
   */
  protected getSdkLetter(): string {
    const { method } = this.measurement.state;
    // The first call fixes the letter; a later change of method doesn't alter it. With `nis` it is
    // "n", with `geo` it is "h". Error metadata contains `sdk` only after this call.
    this.sdkLetter ??= method === 'nis' ? 'n' : method === 'gsv' ? 'm' : 'h';
    return this.sdkLetter;
  }

  /**
   * Returns the ad with this id, which is created at its first event. Undefined if its place on the page is unknown.
   */
  protected abstract findOrCreateTrackedAd(queryId: string, options: AdEventOptions): MeasuredAd | undefined;

  removeTrackedAd(ad: MeasuredAd): void {
    ad.isFullscreen = false;
    this.measurement.tracker.removeTrackedElement(ad);
  }

  // An event

  handleAdViewabilityEvent(queryId: string, options: AdEventOptions, eventName?: string): ReportStrings {
    const name = eventName === undefined ? undefined : findAdEventName(eventName);
    // Comes before the name check and the lookup, so options with bounds get the `ol` answer even
    // for an unknown event, and no ad is created for them.
    if (options.opt_bounds) return serialize(this.makeReportBase(name, 'ol'));
    // An unknown name gives an empty report, while a missing name is valid and asks for the ad's
    // current description further down.
    if (eventName !== undefined && !name) return emptyReport;
    const { methods } = this.measurement;
    const ad = methods.isPageUnusable ? undefined : this.findOrCreateTrackedAd(queryId, options);
    if (ad && name) methods.initializeMeasurement();
    // Checked again because `initializeMeasurement` may have changed it. It must also precede the
    // test for a missing ad: on an unusable page the lookup is skipped, and the answer would
    // otherwise be `nf` instead of `ue`.
    if (methods.isPageUnusable) return serialize(this.makeReportBase(name, 'ue'));
    if (!ad) return serialize(this.makeReportBase(name, 'nf'));
    const record = name ? this.handleEvent(ad, options, name) : this.describeNow(ad);
    // Fields of the record win over base fields of the same name. Without a record, the base
    // fields aren't sent alone.
    const report = record ? serialize({ ...this.makeReportBase(name), ...record }) : emptyReport;
    // Completed ads leave the tracker only now, so `nas` in their last report still counts them.
    if (ad.playState === PlayState.Completed) this.removeTrackedAd(ad);
    return report;
  }

  protected makeReportBase(event?: AdEventName, msg?: string): ReportRecord {
    const { state, tracker } = this.measurement;
    const nas = tracker.allTracked().filter(({ kind }) => kind === ElementKind.Ad).length;
    // The test is on the name, not on its number, so `start` keeps its id 0. Events such as
    // `progress` have no id, and `e` is undefined.
    return { sv: VERSION, cb: state.mode, nas, msg, e: event && getAdEventId(event) };
  }

  /** Describes the ad between two events. All changes in this report are in the next event's report, too. */
  protected describeNow(ad: MeasuredAd, isPageVisible = false): ReportRecord {
    return buildReportRecord(ad, this.measurement.state, { hasDeltas: true, isPageVisible });
  }

  private handleEvent(ad: MeasuredAd, options: AdEventOptions, name: AdEventName): ReportRecord | undefined {
    const { measurement } = this;
    if (measurement.state.obstacle === 'i') ad.isUnmeasurable = true;
    // An explicit `false` ends fullscreen, while a missing option keeps the earlier value.
    ad.isFullscreen = options.opt_fullscreen ?? ad.isFullscreen;
    // Giving up doesn't end the event: its operation still runs and can return a record.
    if (!this.isPageMeasurable()) this.giveUp(ad);
    else if (startEvents.includes(name)) this.startMeasuringAd(ad, options);
    const hasStarted = ad.playState !== PlayState.Created;
    if (hasStarted && !ad.isUnmeasurable && measurableCheckEvents.includes(name)) ad.measurableCriterion?.check(ad);
    const letter = stateLetters[name];
    // Raised before the operation, so the record built for this very event can already contain the
    // flag.
    if (letter) ad.stateFlags.raise(letter);
    return applyAdEvent(ad, { name, options, measurement });
  }

  // The start of an ad

  /**
   * Returns false if the browser doesn't report whether the page is visible. On TVs and in native apps, that doesn't
   * matter.
   */
  private isPageMeasurable(): boolean {
    const { method } = this.measurement.state;
    return this.isTvOrConsole || method === 'nis' || method === 'gsv' || getPageVisibilityCode() !== 0;
  }

  /**
   * Stops the shared timer and marks the whole tracker as done, not just this ad. Overlays cause
   * no ping.
   */
  private giveUp(ad: MeasuredAd): void {
    const { state, tracker } = this.measurement;
    if (ad.kind === ElementKind.Ad) sendUnmeasurablePing(ad, this.measurement, 'pv');
    tracker.timer.stop();
    tracker.isDone = true;
    state.obstacle = 'pv';
  }

  private startMeasuringAd(ad: MeasuredAd, options: AdEventOptions): void {
    if (ad.playState !== PlayState.Created) return;
    const { methods, pass, state, tracker } = this.measurement;
    if (state.obstacle !== 'i') tracker.isDone = false;
    // Set before the observation starts, so that a failure in the following steps already finds
    // its handler.
    ad.onFailure = (reason) => this.onUnmeasurable(ad, reason);
    if (methods.environments?.update) methods.environments.attachElementObserver(ad);
    ad.observation.startElementObservation(state.method);
    const startTime = options.opt_nativeTime ?? getMeasurementTime();
    state.measurementStart = startTime;
    ad.isMeasuring = true;
    ad.resetForStart(startTime, tracker.isPageVisible());
    // `onStart` runs no pass of its own. For an ad that begins with `start`, its first snapshot
    // and report rely on this one, which must follow the reset.
    pass.runMeasurementPass([ad], options);
  }

  private onUnmeasurable(ad: MeasuredAd, reason: string): void {
    ad.isUnmeasurable = true;
    if (ad.kind === ElementKind.Ad) sendUnmeasurablePing(ad, this.measurement, reason);
  }
}
