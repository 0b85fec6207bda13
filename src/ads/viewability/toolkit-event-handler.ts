import { ViewabilityEventHandler } from './ad-event-handler';
import type { AdEventName, AdEventOptions } from './ad-events';
import { ImpressionCriterion, type ImpressionThresholds, ViewableImpressionCriterion } from './impression-criteria';
import { type AdCriteria, type AdPlace, MeasuredAd, type VideoState } from './measured-ad';
import { serializeFullReport } from './report-tables';
import { DENSE_TIMER } from './viewability-state';

/** What this folder needs from the ads toolkit. */
export interface AdsToolkit {
  readonly isTvOrConsole: boolean;
  /** Returns a function that reads the current state of the ad's video, with times in seconds. */
  findVideoState(queryId: string): (() => VideoState) | undefined;
  /** Called when an ad has met the criterion for an impression, such as "viewable_impression". */
  onImpression(name: AdEventName, queryId: string, report: string): void;
}

const stateBits: Readonly<Record<string, number>> = {
  currentTime: 1,
  duration: 2,
  isVpaid: 4,
  volume: 8,
  isZuvio: 16,
  isPlaying: 32,
};

/** Records which fields are missing, and converts the times from seconds to milliseconds. */
function checkVideoStateRecord(record: VideoState, ad: MeasuredAd): VideoState {
  const fields = record as Readonly<Record<string, unknown>>;
  ad.missingStateBits = 0;
  for (const key of Object.keys(stateBits)) if (fields[key] === undefined) ad.missingStateBits |= stateBits[key];
  return { ...record, currentTime: toMilliseconds(record.currentTime), duration: toMilliseconds(record.duration) };
}

const toMilliseconds = (seconds: number | undefined) =>
  seconds !== undefined && seconds > 0 ? Math.floor(1000 * seconds) : seconds;

/** Measures how much of the toolkit's ads is seen, and reports impressions to the toolkit. */
export class ToolkitEventHandler extends ViewabilityEventHandler {
  constructor(private readonly toolkit: AdsToolkit) {
    super(toolkit.isTvOrConsole);
  }

  protected override findOrCreateTrackedAd(queryId: string, options: AdEventOptions): MeasuredAd | undefined {
    const tracked = this.measurement.tracker.find((ad) => ad.queryId === queryId);
    if (tracked) return tracked;
    const ad = this.createTrackedAd(queryId, options);
    if (!ad) return undefined;
    const getState = this.findVideoState(queryId);
    ad.getVideoState = () => checkVideoStateRecord(getState?.() ?? {}, ad);
    return ad;
  }

  protected findVideoState(queryId: string): (() => VideoState) | undefined {
    return this.toolkit.findVideoState(queryId);
  }

  /**
   * Starts to track an ad. The previous ad of the same element is removed, because an element shows only one ad at a
   * time.
   */
  protected createTrackedAd(queryId: string, { opt_adElement: element }: AdEventOptions): MeasuredAd | undefined {
    if (!element) return undefined;
    const { state, tracker } = this.measurement;
    const previous = tracker.find((ad) => ad.element === element);
    if (previous) this.removeTrackedAd(previous);
    if (!tracker.hasOverlays()) state.timerMode = DENSE_TIMER;
    return this.trackNewAd(queryId, { element });
  }

  protected trackNewAd(queryId: string, place: AdPlace): MeasuredAd {
    const { methods, state, tracker } = this.measurement;
    const ad = new MeasuredAd(state, queryId, { ...place, ...this.createCriteria() });
    ad.sdkName = this.getSdkLetter();
    ad.onUpdate = () => this.afterUpdate(ad);
    tracker.add(ad);
    // At the page's first ad, no measuring method is chosen yet. The tracker then starts at the ad's first event.
    if (methods.isInitialized && !state.obstacle) tracker.startTracker();
    return ad;
  }

  protected createCriteria(thresholds?: ImpressionThresholds): AdCriteria {
    return {
      measurableCriterion: new ImpressionCriterion('measurable_impression', thresholds),
      viewableCriteria: [new ViewableImpressionCriterion(thresholds)],
    };
  }

  private afterUpdate(ad: MeasuredAd): void {
    const { measurableCriterion, queryId, viewableCriteria } = ad;
    for (const criterion of [measurableCriterion, ...viewableCriteria]) {
      if (!criterion?.isMet || criterion.isRaised) continue;
      criterion.isRaised = true;
      const report = this.describeNow(ad, this.measurement.tracker.isPageVisible());
      const record = { ...this.makeReportBase(criterion.name), ...report };
      this.toolkit.onImpression(criterion.name, queryId, serializeFullReport(record));
    }
  }

  /** Stops measuring this ad. Needed for ads that end without an event. */
  releaseAd(queryId: string): void {
    const ad = this.measurement.tracker.find((other) => other.queryId === queryId);
    if (ad) this.removeTrackedAd(ad);
  }
}
