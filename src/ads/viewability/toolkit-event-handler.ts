import { type AdEventOptions, ViewabilityEventHandler } from './ad-event-handler';
import type { AdEventName } from './ad-events';
import { ExternalMeasurement } from './external-measurement';
import type { ImpressionThresholds } from './impression-criteria';
import type { MeasuredAd, VideoState } from './measured-ad';
import { PresenceCounters } from './page-activity';
import type { Rect, Size } from './rectangles';
import { serializeFullReport } from './report-tables';

/** What the ads' toolkit lets the measurement know and do. */
export interface AdsToolkit {
  readonly isTvOrConsole: boolean;
  /** Its times are in seconds. */
  findVideoState(queryId: string): (() => VideoState) | undefined;
  /** The ad had one of its impressions. */
  onImpression(name: AdEventName, queryId: string, report: string): void;
}

/** What an outside measurer tells of an ad. */
export interface ExternalViewabilityData {
  readonly nativeVolume?: number;
  readonly exposure?: number;
  readonly unmeasurable?: boolean;
  readonly presenceData?: Partial<PresenceCounters>;
  readonly insideIframe?: number;
  readonly position?: Rect;
  readonly documentSize?: Size;
  readonly viewportSize?: Size;
  readonly screenShare?: number;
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
  private nativeVolume: number | undefined;

  constructor(private readonly toolkit: AdsToolkit) {
    super(toolkit.isTvOrConsole);
  }

  protected override createThresholds(): ImpressionThresholds {
    return noThresholds;
  }

  protected override findOrCreateTrackedAd(
    queryId: string,
    { opt_adElement, opt_nativeTime = -1 }: AdEventOptions,
  ): MeasuredAd | undefined {
    const { state, tracker } = this.measurement;
    const tracked = tracker.find((ad) => ad.queryId === queryId);
    if (tracked) return tracked;
    const isNative = state.method === 'nis' || state.method === 'gsv' || state.method === 'exc';
    if (!opt_adElement && !isNative) return undefined;
    const ad = opt_adElement
      ? this.findOrCreateTrackedAdForElement(queryId, opt_adElement)
      : this.createElementlessTrackedAd(queryId, this.getSdkLetter(), opt_nativeTime);
    const getState = this.toolkit.findVideoState(queryId);
    ad.getVideoState = () => checkVideoStateRecord({ volume: this.nativeVolume, ...getState?.() }, ad);
    return ad;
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
      const record = { ...this.makeReportBase(criterion.name), ...this.describeNow(ad) };
      this.toolkit.onImpression(criterion.name, queryId, serializeFullReport(record));
    }
  }

  /** The app around the ads goes to sleep or comes back. */
  onAppStateChanged(appState: string): void {
    for (const ad of this.measurement.tracker.allTracked()) ad.isSuspended = appState === 'background';
  }

  /** Takes over what an outside measurer has found out. */
  onExternalMeasurement(queryId: string, data: ExternalViewabilityData): void {
    const { state } = this.measurement;
    if (state.method !== 'exc') return;
    this.nativeVolume = data.nativeVolume;
    const ad = this.findOrCreateTrackedAd(queryId, {});
    if (!ad) return;
    const { exposure = 0, presenceData, screenShare = 0, unmeasurable = false } = data;
    if (presenceData) ad.presence = Object.assign(ad.presence ?? new PresenceCounters(), presenceData);
    ad.external ??= new ExternalMeasurement(ad.stats.measuredTimer.total);
    ad.external.add(exposure, unmeasurable);
    if (data.insideIframe === 0) state.isInIframe = false;
    ad.isUnmeasurable ||= unmeasurable;
    if (data.position) ad.setPosition(data.position);
    state.documentSize = data.documentSize ?? state.documentSize;
    state.viewportSize = data.viewportSize ?? state.viewportSize;
    ad.observation.setObservedExposure(exposure, screenShare);
  }
}
