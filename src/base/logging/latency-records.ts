import { getFirstAvailableProperty } from '../dom/vendor-properties';
import { getConfigValue, getConfigValueOrUndefined, getExperimentFlag, setConfigValues } from '../page/config-registry';
import { getPageGlobal, setPageGlobal } from '../page/page-globals';
import { makeClientNonce } from '../values/nonces';

export type CsiInfoValue = string | number | boolean;

/**
 * The times ("ticks") and other values ("infos") of one namespace. Stored as a page global, so that all scripts of the
 * page add to the same report.
 */
export interface CsiTimingRecord {
  /**
   * For each tick's name, its latest time. If a tick is repeated, all its times are in a list, whose name begins with
   * "_".
   */
  tick: Record<string, number | number[]>;
  info: Record<string, CsiInfoValue>;
  /** The same ticks and infos for the event log. There, their names begin with "tick_" and "info_". */
  gel?: Record<string, unknown>;
  nonce?: string;
  /** Set by the page if this namespace uses the event log instead of reports. */
  useGel?: boolean;
}

export function getCsiTimingRecord(namespace = ''): CsiTimingRecord {
  const name = `zvcsi.${namespace}data_`;
  return getPageGlobal<CsiTimingRecord>(name) ?? createRecord(name);
}

function createRecord(name: string): CsiTimingRecord {
  const record = { tick: {}, info: {} };
  setPageGlobal(name, record);
  return record;
}

export function storeCsiInfo(label: string, value: CsiInfoValue, namespace = ''): void {
  const record = getCsiTimingRecord(namespace);
  record.info[label] = value;
  (record.gel ??= {})[`info_${label}`] = value;
}

/** Returns the id of the namespace's current action in the event log. */
export function getCsiNonce(namespace = ''): string {
  const record = getCsiTimingRecord(namespace);
  return (record.nonce ??= makeClientNonce());
}

/** Whether the namespace's ticks and infos are sent to the event log instead of in a report. */
export function usesEventLog(namespace = ''): boolean {
  return Boolean(getExperimentFlag('csi_on_gel') || getCsiTimingRecord(namespace).useGel);
}

export function getCsiAction(namespace = ''): string {
  return getConfigValueOrUndefined<string>(`${namespace}TIMING_ACTION`) || '';
}

export function setCsiAction(action: string, aftKeys: readonly string[], namespace = ''): void {
  setConfigValues(`${namespace}TIMING_AFT_KEYS`, aftKeys);
  setConfigValues(`${namespace}TIMING_ACTION`, action);
}

export function isCsiReady(namespace = ''): boolean {
  return Boolean(getPageGlobal(`zvglobal.timing${namespace}ready_`));
}

export function markCsiReady(namespace = ''): void {
  setPageGlobal(`zvglobal.timing${namespace}ready_`, true);
}

export function isCsiReportSent(namespace = ''): boolean {
  return Boolean(getPageGlobal(`zv.timing.${namespace}pingSent_`));
}

export function markCsiReportSent(sent: boolean, namespace = ''): void {
  setPageGlobal(`zv.timing.${namespace}pingSent_`, sent);
}

export function hasTimingTick(name: string, namespace = ''): boolean {
  return name in getCsiTimingRecord(namespace).tick;
}

/** Returns a tick's latest time, or NaN if there is no such tick. */
export function getTickTime(name: string, namespace = ''): number {
  const time = getCsiTimingRecord(namespace).tick[name];
  return typeof time === 'number' ? time : Number.NaN;
}

/** Returns the time when the content for which the viewer waited was visible, or NaN if it isn't visible yet. */
export function getCsiAftTime(namespace = ''): number {
  if (hasTimingTick('aft', namespace)) return getTickTime('aft', namespace);
  const keys = getConfigValue<readonly string[]>(`${namespace}TIMING_AFT_KEYS`, ['ol']);
  const reached = keys.find((key) => getTickTime(key, namespace));
  return reached === undefined ? Number.NaN : getTickTime(reached, namespace);
}

/** Removes all times of the namespace. */
export function resetCsiTiming(namespace = ''): void {
  createRecord(`zvcsi.${namespace}data_`);
  clearResourceTimings();
  markCsiReportSent(false, namespace);
  const action = getCsiAction();
  if (namespace || !action) return;
  setConfigValues({ PREVIOUS_ACTION: action, TIMING_ACTION: '' });
}

function clearResourceTimings(): void {
  const { performance } = window;
  const names = ['', 'webkit', 'moz', 'ms', 'o'].map((prefix) =>
    prefix ? `${prefix}ClearResourceTimings` : 'clearResourceTimings',
  );
  getFirstAvailableProperty<() => void>(names, performance)?.call(performance);
}
