import type { MeasuredAd } from '../measured-ad';
import { getMeasurementTime } from '../page-measures';
import type { Rect, Size } from '../rectangles';
import type { ReportRecord } from '../report-encoding';
import { ThresholdTimerSet } from '../threshold-timers';
import type { ElementSource } from '../tracked-element';
import type { ViewabilityState } from '../viewability-state';
import { PageActivityMonitor, PresenceCounters } from './page-activity';

/** Data on an ad from another measurement program. */
export interface ExternalViewabilityData {
  readonly nativeVolume?: number;
  readonly exposure?: number;
  readonly unmeasurable?: boolean;
  readonly presenceData?: Partial<PresenceCounters>;
  /** 1 if a window around the ad belongs to another site, 0 if not. */
  readonly insideIframe?: number;
  readonly position?: Rect;
  readonly documentSize?: Size;
  readonly viewportSize?: Size;
  readonly screenShare?: number;
}

/** Collects the data that another measurement program sends on an ad, for the ad's reports. */
export class ExternalMeasurement implements ElementSource {
  private readonly firstTime = getMeasurementTime();
  private readonly firstPlayTime = this.ad.stats.measuredTimer.total;
  private count = 0;
  private unmeasurableCount = 0;
  /** How often each visible share was reported: numbers of updates instead of milliseconds. */
  private readonly exposures = new ThresholdTimerSet();
  presence: PresenceCounters | undefined;
  private activity: PageActivityMonitor | undefined;

  constructor(private readonly ad: MeasuredAd) {}

  add({ exposure = 0, presenceData, unmeasurable }: ExternalViewabilityData): void {
    this.count++;
    if (unmeasurable) this.unmeasurableCount++;
    this.exposures.update(exposure, exposure, false, 1, false);
    if (!presenceData) return;
    this.presence ??= new PresenceCounters();
    this.activity ??= new PageActivityMonitor(this.presence);
    Object.assign(this.presence, presenceData);
  }

  getReportFields(): ReportRecord {
    return {
      avms: 'exc',
      femt: this.firstTime,
      femvt: this.firstPlayTime,
      emc: this.count,
      emb: this.exposures.bandTimes(),
      emuc: this.unmeasurableCount,
      ...this.presence?.getPresenceFields(),
    };
  }

  dispose(): void {
    this.activity?.dispose();
  }
}

/** Returns the ad's external measurement. The first call creates it. */
export function getExternalMeasurement(ad: MeasuredAd): ExternalMeasurement {
  if (ad.source instanceof ExternalMeasurement) return ad.source;
  const external = new ExternalMeasurement(ad);
  ad.source = external;
  return external;
}

/** Returns what this code has measured of an ad, in the form in which other measurement programs send their data. */
export function getMeasurementSnapshot(ad: MeasuredAd, state: ViewabilityState): ExternalViewabilityData {
  const { currentState, isUnmeasurable, position, source } = ad;
  return {
    insideIframe: Number(state.isInIframe),
    unmeasurable: isUnmeasurable,
    position,
    exposure: currentState.exposure,
    documentSize: state.documentSize,
    viewportSize: state.viewportSize,
    presenceData: source instanceof ExternalMeasurement ? source.presence : undefined,
    screenShare: currentState.screenShare,
  };
}
