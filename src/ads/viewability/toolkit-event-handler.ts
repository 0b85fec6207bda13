import { type AdEventOptions, ViewabilityEventHandler } from './ad-event-handler';
import type { AdEventName } from './ad-events';
import type { ImpressionThresholds } from './impression-criteria';
import type { MeasuredAd, VideoState } from './measured-ad';
import { serializeFullReport } from './report-tables';

/** What the ads' toolkit lets the measurement know and do. */
export interface AdsToolkit {
  readonly isTvOrConsole: boolean;
  /** Its times are in seconds. */
  findVideoState(queryId: string): (() => VideoState) | undefined;
  /** The ad had one of its impressions. */
  onImpression(name: AdEventName, queryId: string, report: string): void;
}

/** Every ad that meets a criterion has its impression. */
const noThresholds: ImpressionThresholds = { evaluate: () => 0 };

const stateBits: Readonly<Record<string, number>> = {
  currentTime: 1,
  duration: 2,
  isVpaid: 4,
  volume: 8,
  isZuvio: 16,
  isPlaying: 32,
};

/** Notes which fields the ad's video doesn't tell, and brings its times into milliseconds. */
export function checkVideoStateRecord(record: VideoState, ad: MeasuredAd): VideoState {
  const fields = record as Readonly<Record<string, unknown>>;
  ad.missingStateBits = 0;
  for (const key of Object.keys(stateBits)) if (fields[key] === undefined) ad.missingStateBits |= stateBits[key];
  return { ...record, currentTime: toMilliseconds(record.currentTime), duration: toMilliseconds(record.duration) };
}

const toMilliseconds = (seconds: number | undefined) =>
  seconds !== undefined && seconds > 0 ? Math.floor(1000 * seconds) : seconds;

/** Measures the ads of the toolkit. */
export class ToolkitEventHandler extends ViewabilityEventHandler {
  constructor(private readonly toolkit: AdsToolkit) {
    super(toolkit.isTvOrConsole);
  }

  protected override createThresholds(): ImpressionThresholds {
    return noThresholds;
  }

  protected override findOrCreateTrackedAd(queryId: string, options: AdEventOptions): MeasuredAd | undefined {
    const tracked = this.measurement.tracker.find((ad) => ad.queryId === queryId);
    if (tracked) return tracked;
    const { opt_adElement } = options;
    const ad = opt_adElement
      ? this.findOrCreateTrackedAdForElement(queryId, opt_adElement)
      : this.createElementlessTrackedAd(queryId, options);
    if (!ad) return undefined;
    const getState = this.findVideoState(queryId);
    ad.getVideoState = () => checkVideoStateRecord(getState?.() ?? {}, ad);
    return ad;
  }

  /** Such an ad can't be found in the page. */
  protected createElementlessTrackedAd(_queryId: string, _options: AdEventOptions): MeasuredAd | undefined {
    return undefined;
  }

  protected findVideoState(queryId: string): (() => VideoState) | undefined {
    return this.toolkit.findVideoState(queryId);
  }

  /** The ad may have ended without an event. */
  releaseAd(queryId: string): void {
    const ad = this.measurement.tracker.find((other) => other.queryId === queryId);
    if (ad) this.removeTrackedAd(ad);
  }

  protected override afterUpdate(ad: MeasuredAd): void {
    const { measurableCriterion, queryId, viewableCriteria } = ad;
    for (const criterion of [measurableCriterion, ...viewableCriteria]) {
      if (!criterion?.isMet || criterion.isRaised) continue;
      criterion.isRaised = true;
      const report = this.describeNow(ad, this.measurement.tracker.isPageVisible());
      const record = { ...this.makeReportBase(criterion.name), ...report };
      this.toolkit.onImpression(criterion.name, queryId, serializeFullReport(record));
    }
  }
}
