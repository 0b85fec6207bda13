import { initSharedErrorReporting } from '../library/shared-reporting';
import { type AdEventName, findAdEventName, getAdEventId } from './ad-events';
import type { AdStateFlag } from './ad-state-flags';
import { ImpressionCriterion, type ImpressionThresholds, ViewableImpressionCriterion } from './impression-criteria';
import { ElementKind, MeasuredAd, PlayState } from './measured-ad';
import { Measurement } from './measurement';
import { getMeasurementTime, getPageVisibilityCode } from './page-measures';
import type { Size } from './rectangles';
import type { ReportRecord } from './report-encoding';
import { buildEventReport, buildReportRecord } from './report-record';
import { emptyReport, type ReportStrings, serialize } from './report-tables';
import type { NativeViewabilityData } from './standalone/native-viewability';
import { sendUnmeasurablePing } from './unmeasurable-ping';
import { DENSE_TIMER } from './viewability-state';

/** What comes with an ad's event. */
export interface AdEventOptions extends NativeViewabilityData {
  opt_adElement?: Element;
  opt_fullscreen?: boolean;
  /** Of an overlay, which isn't measured. */
  opt_bounds?: Size;
}

type EventOperation = (ad: MeasuredAd, options: AdEventOptions, name: AdEventName) => ReportRecord;
type EventTable = Partial<Record<AdEventName, EventOperation>>;

const VERSION = '654';
const VIDEO_CLIENT = 3;

const startEvents: readonly AdEventName[] = ['start', 'firstquartile', 'midpoint', 'thirdquartile', 'resume', 'loaded'];
const measurableCheckEvents: readonly AdEventName[] = ['start', 'firstquartile', 'midpoint', 'thirdquartile'];

const stateLetters: Partial<Record<AdEventName, AdStateFlag>> = {
  pause: 'p',
  resume: 'r',
  skip: 's',
  mute: 'm',
  unmute: 'um',
  exitfullscreen: 'ef',
};

/** Takes one event of an ad at a time and answers what is known of it. */
export abstract class ViewabilityEventHandler {
  readonly measurement = new Measurement();
  /** Somebody else decides about impressions. */
  isImpressionsDisabled = false;
  private thresholds: ImpressionThresholds | undefined;
  private sdkLetter: string | undefined;

  private readonly videoEventTable: EventTable;
  private readonly overlayEventTable: EventTable;

  constructor(private readonly isTvOrConsole: boolean) {
    const measure: EventOperation = (...args) => this.onMeasuredEvent(...args);
    const report: EventOperation = (...args) => this.onImpressionEvent(...args);
    const stop: EventOperation = (...args) => this.onPauseLike(...args);
    const goOn: EventOperation = (...args) => this.onResumeLike(...args);
    const leave: EventOperation = (...args) => this.onSkip(...args);
    this.videoEventTable = {
      start: (ad) => this.onStart(ad),
      firstquartile: (...args) => this.reportQuartileEvent(1, ...args),
      midpoint: (...args) => this.onMidpoint(...args),
      thirdquartile: (...args) => this.reportQuartileEvent(3, ...args),
      complete: (...args) => this.onComplete(...args),
      pause: stop,
      abandon: stop,
      bufferstart: stop,
      resume: goOn,
      bufferfinish: goOn,
      skip: leave,
      mute: measure,
      unmute: measure,
      progress: measure,
      fullscreen: (...args) => this.onFullscreenChange(true, ...args),
      exitfullscreen: (...args) => this.onFullscreenChange(false, ...args),
      viewable_impression: report,
      fully_viewable_audible_half_duration_impression: report,
      measurable_impression: report,
      engagedview: report,
      impression: report,
      creativeview: report,
      custom_metric_viewable: report,
    };
    this.overlayEventTable = {
      overlay_resize: measure,
      abandon: leave,
      close: leave,
      collapse: leave,
      overlay_unmeasurable_impression: report,
      overlay_viewable_immediate_impression: report,
      overlay_unviewable_impression: report,
      overlay_viewable_end_of_session_impression: report,
    };
    this.measurement.state.clientKind = VIDEO_CLIENT;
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

  // What a way to place ads adds

  protected abstract findOrCreateTrackedAd(queryId: string, options: AdEventOptions): MeasuredAd | undefined;
  /** Undefined as long as nobody knows them: then no impression counts. */
  protected abstract createThresholds(): ImpressionThresholds | undefined;
  protected afterUpdate(_ad: MeasuredAd): void {}

  // An event

  handleAdViewabilityEvent(queryId: string, options: AdEventOptions, eventName?: string): ReportStrings {
    const name = eventName === undefined ? undefined : findAdEventName(eventName);
    if (options.opt_bounds) return serialize(this.makeReportBase(name, 'ol'));
    if (eventName !== undefined && !name) return emptyReport;
    const { methods } = this.measurement;
    const ad = methods.isPageUnusable ? undefined : this.findOrCreateTrackedAd(queryId, options);
    if (ad && name) methods.initializeMeasurement();
    if (methods.isPageUnusable) return serialize(this.makeReportBase(name, 'ue'));
    if (!ad) return serialize(this.makeReportBase(name, 'nf'));
    const record = name ? this.handleEvent(ad, options, name) : this.describeNow(ad);
    const report = record ? serialize({ ...this.makeReportBase(name), ...record }) : emptyReport;
    if (ad.playState === PlayState.Completed) this.removeTrackedAd(ad);
    return report;
  }

  protected makeReportBase(event?: AdEventName, msg?: string): ReportRecord {
    const { state, tracker } = this.measurement;
    const nas = tracker.allTracked().filter(({ kind }) => kind === ElementKind.Ad).length;
    return { sv: VERSION, cb: state.mode, nas, msg, e: event && getAdEventId(event) };
  }

  /** Changes nothing of what the next event tells. */
  protected describeNow(ad: MeasuredAd, isPageVisible = false): ReportRecord {
    return buildReportRecord(ad, this.measurement.state, { hasDeltas: true, isPageVisible });
  }

  private handleEvent(ad: MeasuredAd, options: AdEventOptions, name: AdEventName): ReportRecord | undefined {
    const { state } = this.measurement;
    if (state.obstacle === 'i') ad.isUnmeasurable = true;
    ad.isFullscreen = options.opt_fullscreen ?? ad.isFullscreen;
    const isMeasurable = this.isPageMeasurable();
    if (!isMeasurable) this.giveUp(ad);
    else if (startEvents.includes(name)) this.startMeasuringAd(ad, options);
    if (ad.playState !== PlayState.Created && measurableCheckEvents.includes(name)) this.checkMeasurable(ad);
    const letter = stateLetters[name];
    if (letter) ad.stateFlags.raise(letter);
    const table = ad.kind === ElementKind.Overlay ? this.overlayEventTable : this.videoEventTable;
    return table[name]?.(ad, options, name);
  }

  private checkMeasurable(ad: MeasuredAd): void {
    if (!ad.isUnmeasurable && !this.isImpressionsDisabled) ad.measurableCriterion?.check(ad);
  }

  /** A browser that doesn't say whether the page is visible can tell nothing. On a TV it always is. */
  private isPageMeasurable(): boolean {
    const { method } = this.measurement.state;
    return this.isTvOrConsole || method === 'nis' || method === 'gsv' || getPageVisibilityCode() !== 0;
  }

  private giveUp(ad: MeasuredAd): void {
    const { state, tracker } = this.measurement;
    if (ad.kind === ElementKind.Ad) sendUnmeasurablePing(ad, this.measurement, 'pv');
    tracker.timer.stop();
    tracker.isDone = true;
    state.obstacle = 'pv';
  }

  private startMeasuringAd(ad: MeasuredAd, options: AdEventOptions): void {
    if (ad.playState !== PlayState.Created) return;
    const { methods, state, tracker } = this.measurement;
    if (state.obstacle !== 'i') tracker.isDone = false;
    ad.onFailure = (reason) => this.onUnmeasurable(ad, reason);
    if (methods.environments?.update) methods.environments.attachElementObserver(ad);
    ad.observation.startElementObservation(state.method);
    const startTime = options.opt_nativeTime ?? getMeasurementTime();
    state.measurementStart = startTime;
    ad.isMeasuring = true;
    ad.resetForStart(startTime, tracker.isPageVisible());
    this.measure(ad, options);
  }

  private onUnmeasurable(ad: MeasuredAd, reason: string): void {
    ad.isUnmeasurable = true;
    if (ad.kind === ElementKind.Ad) sendUnmeasurablePing(ad, this.measurement, reason);
  }

  private measure(ad: MeasuredAd, options: AdEventOptions): void {
    const { pass, tracker } = this.measurement;
    pass.runMeasurementPass([ad], !tracker.isPageVisible(), options);
  }

  // What each event does

  private readonly onImpressionEvent: EventOperation = (ad, _, name) => {
    const { state, tracker } = this.measurement;
    return buildEventReport(ad, state, name, tracker.isPageVisible());
  };

  private readonly onMeasuredEvent: EventOperation = (ad, options, name) => {
    this.measure(ad, options);
    return this.onImpressionEvent(ad, options, name);
  };

  private onStart(ad: MeasuredAd): ReportRecord {
    ad.takeQuartileSnapshot(0);
    return this.onImpressionEvent(ad, {}, 'start');
  }

  private reportQuartileEvent(index: number, ...[ad, options, name]: Parameters<EventOperation>): ReportRecord {
    this.measure(ad, options);
    ad.takeQuartileSnapshot(index);
    if (name !== 'complete') ad.quartiles.beginQuartile(index);
    return this.onImpressionEvent(ad, options, name);
  }

  private readonly onMidpoint: EventOperation = (ad, options, name) => {
    ad.isMidpointReached = true;
    return this.reportQuartileEvent(2, ad, options, name);
  };

  private readonly onComplete: EventOperation = (ad, options, name) => {
    const record = this.reportQuartileEvent(4, ad, options, name);
    if (ad.playState !== PlayState.Created) ad.playState = PlayState.Completed;
    return record;
  };

  private readonly onPauseLike: EventOperation = (ad, options, name) => {
    ad.stats.hiddenTime = ad.getHiddenTime(getMeasurementTime());
    this.measure(ad, options);
    if (ad.playState !== PlayState.Created) ad.playState = PlayState.Paused;
    return this.onImpressionEvent(ad, options, name);
  };

  private readonly onResumeLike: EventOperation = (ad, options, name) => {
    const isPageVisible = this.measurement.tracker.isPageVisible();
    if (ad.playState === PlayState.Paused && !isPageVisible) ad.stats.hiddenSince = getMeasurementTime();
    this.measure(ad, options);
    if (ad.playState !== PlayState.Created) ad.playState = PlayState.Playing;
    return this.onImpressionEvent(ad, options, name);
  };

  private readonly onSkip: EventOperation = (ad, options, name) => {
    const record = this.onMeasuredEvent(ad, options, name);
    if (ad.playState !== PlayState.Created) ad.playState = PlayState.Completed;
    return record;
  };

  private onFullscreenChange(isFullscreen: boolean, ...args: Parameters<EventOperation>): ReportRecord {
    args[0].isFullscreen = isFullscreen;
    return this.onMeasuredEvent(...args);
  }

  // The ads

  protected createMeasuredAd(queryId: string, element?: Element, startTime?: number): MeasuredAd {
    this.thresholds ??= this.createThresholds();
    const thresholds = this.isImpressionsDisabled ? undefined : this.thresholds;
    const ad = new MeasuredAd(this.measurement.state, queryId, {
      element,
      startTime,
      ...(thresholds && {
        measurableCriterion: new ImpressionCriterion('measurable_impression', thresholds),
        viewableCriteria: [new ViewableImpressionCriterion(thresholds)],
      }),
    });
    ad.onUpdate = () => this.afterUpdate(ad);
    return ad;
  }

  /** An element shows one ad at a time: the one before is over. */
  protected findOrCreateTrackedAdForElement(queryId: string, element: Element): MeasuredAd {
    const { state, tracker } = this.measurement;
    const tracked = tracker.find((ad) => ad.element === element);
    if (tracked?.queryId === queryId) return tracked;
    if (tracked) this.removeTrackedAd(tracked);
    const ad = this.createMeasuredAd(queryId, element);
    ad.sdkName = this.getSdkLetter();
    if (!tracker.hasOverlays()) state.timerMode = DENSE_TIMER;
    this.track(ad);
    return ad;
  }

  /** How the tracker measures is known only after the first event of the page's first ad. */
  protected track(ad: MeasuredAd): void {
    const { methods, state, tracker } = this.measurement;
    tracker.add(ad);
    if (methods.isInitialized && !state.obstacle) tracker.startTracker();
  }

  protected getSdkLetter(): string {
    const { method } = this.measurement.state;
    this.sdkLetter ??= method === 'nis' ? 'n' : method === 'gsv' ? 'm' : 'h';
    return this.sdkLetter;
  }

  removeTrackedAd(ad: MeasuredAd): void {
    ad.isFullscreen = false;
    this.measurement.tracker.removeTrackedElement(ad);
  }

  /** For impressions that are decided when they are asked for. */
  checkImpression(ad: MeasuredAd, name: AdEventName): boolean {
    const NO_THRESHOLDS = 4;
    const bits = this.thresholds ? this.thresholds.evaluate(name, ad) : NO_THRESHOLDS;
    ad.decisionBits |= bits;
    return bits === 0;
  }
}
