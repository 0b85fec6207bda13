import { getVendorPrefixedProperty } from '../dom/vendor-properties';
import { getConfigValue } from '../page/config-registry';
import { nowMs } from '../page/page-clock';
import { cancelScheduledJob } from '../timing/job-scheduler';
import { logError } from './error-log';
import { logCsiInfoEvent, logCsiTickEvent } from './latency-events';
import {
  type CsiInfoValue,
  getCsiAction,
  getCsiNonce,
  getCsiTimingRecord,
  hasTimingTick,
  isCsiReportSent,
  markCsiReady,
  resetCsiTiming,
  setCsiAction,
  storeCsiInfo,
  usesEventLog,
} from './latency-records';
import { checkCsiReportReady, getCsiServiceName, sendCsiReport } from './latency-report';
import { CSI_BOOLEAN_FIELDS, CSI_INFO_FIELD_MAP, CSI_KNOWN_LABELS, LATENCY_ACTION_TYPES } from './latency-tables';

export { getCsiAftTime, hasTimingTick, resetCsiTiming } from './latency-records';
export { checkCsiReportReady, sendCsiReport } from './latency-report';

const VISIBILITY_STATES: readonly string[] = ['hidden', 'visible', 'prerender', 'unloaded'];

/** Starts to measure an action. If the previous action of this namespace wasn't reported, reports it as abandoned. */
export function startCsiAction(
  action: string,
  aftKeys: readonly string[],
  startTime?: number,
  namespace = action,
): void {
  abandonCsiAction('c', namespace);
  resetCsiTiming(namespace);
  setCsiAction(action, aftKeys, namespace);
  setCsiInfo('zv_sts', 'c', namespace);
  recordCsiTick('_start', startTime, namespace);
  if (usesEventLog(namespace)) {
    logCsiInfoEvent({ actionType: LATENCY_ACTION_TYPES[action] ?? 'LATENCY_ACTION_UNKNOWN' }, getCsiNonce(namespace));
  }
  markCsiReady(namespace);
  checkCsiReportReady(namespace);
}

/** Records when something happened, by default now. Returns the stored time. */
export function recordCsiTick(name: string, time?: number, namespace = ''): number {
  if (time === undefined && name[0] !== '_') setPerformanceMark(name, namespace);
  const stored = time ?? nowMs();
  const record = getCsiTimingRecord(namespace);
  const earlier = record.tick[name];
  if (typeof earlier === 'number') {
    const times = (record.tick[`_${name}`] ??= [earlier]);
    if (Array.isArray(times)) times.push(stored);
  }
  record.tick[name] = stored;

  cancelTickExpiration(name);
  (record.gel ??= {})[`tick_${name}`] = time;
  if (usesEventLog(namespace)) logCsiTickEvent(name, time, namespace);
  else checkCsiReportReady(namespace);
  return stored;
}

/** Records a tick if a switch from a video to an ad is being measured. */
export function tickVideoToAd(name: string): void {
  if (hasTimingTick('_start', 'video_to_ad')) recordCsiTick(name, undefined, 'video_to_ad');
}

export function setCsiInfo(label: string, value: CsiInfoValue, namespace = ''): void {
  storeCsiInfo(label, value, namespace);
  if (!usesEventLog(namespace)) return;
  const field = CSI_INFO_FIELD_MAP[label];
  if (field) {
    const fieldValue = CSI_BOOLEAN_FIELDS.includes(field) ? Boolean(value) : value;
    logCsiInfoEvent(nestValue(field, fieldValue), getCsiNonce(namespace));
  } else if (!CSI_KNOWN_LABELS.includes(label)) {
    logError(new Error(`Unknown label ${label} logged with GEL CSI.`));
  }
}

/** Ends the namespace's running action, and reports it as abandoned. */
export function abandonCsiAction(reason: string, namespace = ''): void {
  if (isCsiReportSent(namespace) || !getCsiAction(namespace) || !getCsiServiceName()) return;
  recordCsiTick('aa', undefined, namespace);
  setCsiInfo('ap', 1, namespace);
  setCsiInfo('zv_fss', reason, namespace);
  sendCsiReport(namespace);
}

/** Shows in the browser's timeline how long the viewer has waited for the content. */
export function measureAboveTheFold(startMark?: string): void {
  setPerformanceMeasure('measure_above_the_fold', startMark);
}

/** Shows the time since `startMark` in the browser's timeline. Replaces the measure for the previous video. */
export function setPerformanceMeasure(name: string, startMark?: string): void {
  try {
    window.performance?.clearMeasures?.(name);
    window.performance?.measure?.(name, startMark);
  } catch {
    // Shows nothing if the start mark was never set.
  }
}

export function getVisibilityStateCode(): number {
  return VISIBILITY_STATES.indexOf(getVendorPrefixedProperty<string>('visibilityState', document) ?? '');
}

/** Sets a mark in the browser's timeline. Removes the previous video's mark, which would stay in memory. */
function setPerformanceMark(name: string, namespace: string): void {
  const { performance } = window;
  const prefixed = name.startsWith('mark_') ? name : `mark_${name}`;
  const mark = namespace ? `${prefixed} (${namespace})` : prefixed;
  performance?.clearMarks?.(mark);
  performance?.mark?.(mark);
}

function cancelTickExpiration(name: string): void {
  const jobs = getConfigValue<Record<string, number>>('TIMING_TICK_EXPIRATION', {});
  if (!jobs[name]) return;
  cancelScheduledJob(jobs[name]);
  jobs[name] = 0;
}

/** Returns nested objects for a path: "playerInfo.itag" and 18 give { playerInfo: { itag: 18 } }. */
function nestValue(path: string, value: unknown): Record<string, unknown> {
  return path.split('.').reduceRight<unknown>((inner, name) => ({ [name]: inner }), value) as Record<string, unknown>;
}
