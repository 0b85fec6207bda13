/*
 * Gathers what was measured about one ad into a flat record, from whose keys the tables in
 * `report-tables` pick. `buildEventReport` applies the rules of an event, and `buildReportRecord`
 * reads the ad and the page state as they are at that moment. Building can change the ad:
 * `takeDeltas` may reset the counts of changes, so two calls in a row can give different records.
 * Fields set to `undefined` stay in the record and are dropped only when it is encoded.
 */
import type { AdEventName } from './ad-events';
import { isAudibleVolume } from './exposure-states';
import type { ViewabilityStats } from './exposure-statistics';
import { formatVolume, type MeasuredAd } from './measured-ad';
import type { Measurement } from './measurement';
import { getMeasurementTime, listSize } from './page-measures';
import { truncateDecimals } from './rectangles';
import type { ReportRecord } from './report-encoding';
import type { ViewabilityState } from './viewability-state';

/** The events at the end of each quarter, with the index of the quarter on which they report. */
const quartileIndexes: Partial<Record<AdEventName, number>> = {
  firstquartile: 0,
  midpoint: 1,
  thirdquartile: 2,
  complete: 3,
};

/**
 * Hit tests, which check what the window shows at a point, stay this many pixels away from an ad's right and bottom
 * edges.
 */
export const HIT_TEST_INSET = 2;

const HALF_DURATION = 'fully_viewable_audible_half_duration_impression';

/**
 * `resetsDeltas` has an effect only together with `hasDeltas`, because `takeDeltas` isn't called
 * otherwise.
 */
interface ReportOptions {
  /** Whether the report contains the changes since the counts were last reset (`resetsDeltas`). */
  readonly hasDeltas?: boolean;
  /** Whether the counts of changes are reset after this report. */
  readonly resetsDeltas?: boolean;
  /**
   * Chooses between `c` with `ss` for a visible page and `tth` for a hidden one. A table relies on
   * this: it writes `ta=1` when `tth` is missing.
   */
  readonly isPageVisible: boolean;
  /**
   * Counts quarters from 0, unlike the snapshots, where 0 is the ad's start. Without it, the
   * statistics of the current quarter are reported.
   */
  readonly quartileIndex?: number;
}

/** Builds the report for one event of an ad. */
export function buildEventReport(ad: MeasuredAd, { state, tracker }: Measurement, event: AdEventName): ReportRecord {
  // A repeated event reports no changes and leaves their counts running, so they go into a later
  // report that takes them.
  const isFirst = ad.isFirstOccurrence(event);
  const record = buildReportRecord(ad, state, {
    hasDeltas: isFirst,
    resetsDeltas: isFirst,
    isPageVisible: tracker.isPageVisible(),
    quartileIndex: quartileIndexes[event],
  });
  if (event !== HALF_DURATION) return record;
  // Later keys win in the spread, so this `ic` replaces the one that `takeDeltas` may have put
  // into the record.
  return { ...record, std: 'csm', ic: ad.stateFlags.takeNewStickyBits(['gdr']) };
}

/** Returns all that is known of an ad, by the short keys that ad servers read. */
export function buildReportRecord(ad: MeasuredAd, state: ViewabilityState, options: ReportOptions): ReportRecord {
  // Leaves before `takeDeltas` can run, so no counts are reset. The 0 still reaches the text,
  // since only `undefined` and `false` are dropped.
  if (ad.isUnmeasurable) return { if: 0 };
  const { currentState, progress, stateFlags, stats } = ad;
  const { exposureTimers, audibleExposureTimers, visibleSeconds } = stats;
  const { top, left, bottom, right } = ad.position;
  // One reading serves both `vht` and `tth`, so the two refer to the same moment.
  const now = getMeasurementTime();
  // The fields are evaluated from top to bottom, and those below the `takeDeltas` call read the ad
  // after a possible reset.
  return {
    if: state.isInIframe ? 1 : undefined,
    sdk: ad.sdkName || undefined,
    t: ad.creationTime,
    p: [top, left, bottom, right].map(Math.round),
    tos: exposureTimers.bandTimes(),
    mtos: exposureTimers.longestRuns(),
    mcvt: stats.viewableTimer.longestRun,
    ps: listSize(state.documentSize),
    pt: ad.quartiles.snapshots.map(({ exposure }) => Math.round(100 * exposure)),
    vht: ad.getHiddenTime(now),
    mut: stats.audibleUnseenTimer.longestRun,
    a: formatVolume(currentState.volume),
    fs: Number(ad.isFullscreen),
    ft: stats.fullscreenTimer.total,
    at: stats.audibleTimer.total,
    as: isLoudThroughout(stats),
    atos: audibleExposureTimers.cumulativeTimes(),
    ssb: stats.screenShareTimers.bandTimes(),
    amtos: audibleExposureTimers.longestRuns(),
    uac: ad.missingVolumeCount,
    vpt: stats.measuredTimer.total,
    nio: state.method === 'nio' ? 1 : undefined,
    gmm: '4',
    gdr: Number(ad.durationRuleMet(stats.measuredTimer.total, true)),
    efpf: HIT_TEST_INSET,
    tcm: ad.getTimeMode(),
    nmt: progress.backwardTime,
    bt: progress.bufferingTime,
    pst: progress.startDelay,
    vpaid: ad.isVpaid,
    dur: ad.duration,
    vmtime: progress.lastMediaTime,
    is: stateFlags.instantaneousBits,
    ...listQuartileBits(ad),
    cs: stateFlags.cumulativeStickyBits(),
    ...(options.hasDeltas && takeDeltas(ad, Boolean(options.resetsDeltas))),
    bs: listSize(state.viewportSize),
    scs: listSize(state.screenSize),
    dom: state.domain,
    ...describeCriteria(ad),
    vds: ad.decisionBits || undefined,
    vmmk: ad.missingStateBits || undefined,
    avms: state.method,
    ...ad.source?.getReportFields(),
    ...(options.isPageVisible
      ? { c: truncateDecimals(currentState.exposure, 2), ss: truncateDecimals(currentState.screenShare, 2) }
      : { tth: now - state.hiddenSince }),
    mc: truncateDecimals(stats.exposure.maximum, 2),
    nc: truncateDecimals(stats.exposure.minimum, 2),
    mv: formatVolume(stats.volume.maximum),
    nv: formatVolume(stats.volume.minimum),
    lte: truncateDecimals(ad.initialExposure, 2),
    ...describeQuartile(ad.quartiles.getQuartileStats(options.quartileIndex)),
    qi: ad.queryId,
    psm: visibleSeconds.getSeen(),
    psv: visibleSeconds.getValue(),
    psfv: stats.fullyVisibleSeconds.getValue(),
    psa: stats.audibleSeconds.getValue(),
    veid: state.flags.experimentIds.length > 0 ? state.flags.experimentIds : undefined,
  };
}

/**
 * The lowest volume decides for the whole time span, so a single inaudible moment gives 0.
 */
const isLoudThroughout = ({ volume }: ViewabilityStats) => Number(isAudibleVolume(volume.minimum));

function listQuartileBits({ quartiles }: MeasuredAd): ReportRecord {
  const fields: ReportRecord = {};
  // Of the five possible snapshots, the one for the ad's end (index 4) is left out. With three
  // snapshots so far, only `i0`, `i1` and `i2` appear.
  quartiles.snapshots.slice(0, 4).forEach(({ stateBits }, index) => {
    fields[`i${index}`] = stateBits;
  });
  return fields;
}

/** Returns what has changed since the last call with `resets`. */
function takeDeltas(ad: MeasuredAd, resets: boolean): ReportRecord {
  const { stateFlags, stats } = ad;
  const { exposureTimers, audibleExposureTimers } = stats;
  // Read once before any reset, so the fields that are reported and the counts that are reset
  // below follow the same decision.
  const isViewable = stats.isViewable();
  // The values must be copied here before the resets below. `ic` is the exception: its bits are
  // already taken while this object is built.
  const fields = {
    ic: resets ? stateFlags.takeAllNewStickyBits() : stateFlags.getNewStickyBits(),
    dvpt: stats.measuredTimer.sinceReport,
    dvs: exposureTimers.sinceReportAt(0.5),
    dfvs: exposureTimers.sinceReportAt(1),
    davs: audibleExposureTimers.sinceReportAt(0.5),
    dafvs: audibleExposureTimers.sinceReportAt(1),
    dat: stats.audibleTimer.sinceReport,
    dft: stats.fullscreenTimer.sinceReport,
    ...(isViewable && {
      dtos: stats.visibleSinceReport,
      dav: stats.audibleVisibleSinceReport,
      dtoss: ad.deltaReportCount + 1,
    }),
  };
  if (!resets) return fields;
  stats.resetSinceReport();
  // While the ad isn't viewable, the visible counts are neither reported nor reset, so they carry
  // over to a later report.
  if (isViewable) {
    stats.resetVisibleSinceReport();
    // Catches up with the number just reported: a count of 2 gives `dtoss` 3 and then becomes 3.
    // Without `resets`, the next report would repeat the number.
    ad.deltaReportCount++;
  }
  return fields;
}

function describeCriteria({ measurableCriterion, viewableCriteria }: MeasuredAd): ReportRecord {
  // `pings` lists the criteria whether counted or not, but `ces` only the counted ones. If none is
  // counted, the empty list is encoded as the bare key `ces`.
  const counted = viewableCriteria.filter((criterion) => criterion.isCounted());
  return {
    pings: measurableCriterion && [...viewableCriteria, measurableCriterion].map(String),
    ces: counted.map((criterion) => criterion.getId()).sort(),
  };
}

/**
 * Filled in for reports of any event. The full table then prints `qmt`, `qnc`, `qmv` and `qnv`
 * only for the event numbers in its own list.
 */
function describeQuartile(stats: ViewabilityStats): ReportRecord {
  return {
    qmtos: stats.exposureTimers.longestRuns(),
    qnc: truncateDecimals(stats.exposure.minimum, 2),
    qmv: formatVolume(stats.volume.maximum),
    qnv: formatVolume(stats.volume.minimum),
    qas: isLoudThroughout(stats),
  };
}
