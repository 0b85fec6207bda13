/*
 * Decides when a measured action is complete, turns its ticks and infos into one flat report and
 * sends that as the query of a ping. The readiness check passes control to the sender, which can
 * also be called directly to report an unfinished action. The sender changes the namespace's
 * shared record in place, so the order of its steps matters. Once the ping is out, the namespace
 * is marked as sent, which keeps later ticks from sending a second report.
 */
import { AFT_RECORDED, AftRecordedData, publishPubSub2, TIMING_SENT, TimingSentData } from '../events/typed-topics';
import { encodeReportValue } from '../net/encode-report-value';
import { sendBeaconPing, sendPing } from '../net/pings';
import { getConfigValue, getExperimentFlag, setConfigValues } from '../page/config-registry';
import { nowMs } from '../page/page-clock';
import { adoptPageGlobal, getPageGlobal } from '../page/page-globals';
import { cancelScheduledJob } from '../timing/job-scheduler';
import {
  type CsiInfoValue,
  getCsiAction,
  getCsiAftTime,
  getCsiTimingRecord,
  getTickTime,
  hasTimingTick,
  isCsiReady,
  isCsiReportSent,
  markCsiReportSent,
  resetCsiTiming,
  storeCsiInfo,
  usesEventLog,
} from './latency-records';

export type CsiReport = Record<string, CsiInfoValue>;
type TickTimes = Record<string, number>;
type ReportBuilder = (ticks: object, infos: object, namespace: string) => CsiReport | undefined;

const DEFAULT_SERVICE = 'zuvio';
/** Names of ticks. If one of these is repeated, the report contains all its times. */
const LISTED_TICKS: readonly string[] = ['vc'];

/**
 * Shared by all namespaces, so only the first action that gets this far publishes AFT_RECORDED.
 */
let aftPublished = false;

export function getCsiServiceName(): string {
  return getConfigValue('CSI_SERVICE_NAME', DEFAULT_SERVICE);
}

/** Sends the report if the measured action is complete. */
export function checkCsiReportReady(namespace = ''): void {
  if (isCsiReportSent(namespace) || !isCsiReady(namespace) || !getCsiAction(namespace)) return;
  const aftTime = getCsiAftTime(namespace);
  // The second test stops on NaN, which means that none of the awaited content is visible yet, and
  // also on 0.
  if (!hasTimingTick('_start', namespace) || !aftTime) return;
  if (!aftPublished) {
    aftPublished = true;
    const aft = Math.round(aftTime - getTickTime('_start', namespace));
    publishPubSub2(AFT_RECORDED, new AftRecordedData(aft, namespace));
  }
  // Only the page's own action, with the empty namespace, waits for further ticks. For an empty
  // list `every` is true, so a named action is sent as soon as its aft time is known.
  const awaited = namespace ? [] : getConfigValue<readonly string[]>('TIMING_WAIT', []);
  if (awaited.every((name) => hasTimingTick(name))) sendCsiReport(namespace);
}

/** Sends the report, unless the namespace uses the event log. */
export function sendCsiReport(namespace = ''): void {
  cancelTickExpirations();
  if (usesEventLog(namespace)) return;
  const { tick, info } = getCsiTimingRecord(namespace);
  listRepeatedTicks(namespace);
  const abandoned = Boolean(info.ap);

  // A builder set by the page can replace the standard report. Its report goes out without the
  // corrections below and without TIMING_SENT, and the record is then cleared at once. If it
  // returns nothing, the standard report follows.
  const buildReport = getPageGlobal<ReportBuilder>('zvglobal.timingReportbuilder_');
  const pageReport = buildReport?.(tick, info, namespace);
  if (pageReport) {
    sendCsiPing(pageReport, abandoned, namespace);
    resetCsiTiming(namespace);
    return;
  }

  correctInfos(namespace);
  // An abandoned action may have no aft time yet. The tick is then NaN, and the report contains
  // "aft.NaN".
  tick.aft = getCsiAftTime(namespace);
  // Has to follow the line that sets `tick.aft`, because it replaces that tick with an info. With
  // vc at 9000 and pbs at 9040.2, the info is 40.
  if (isHotBackgroundLoad(namespace)) {
    storeCsiInfo('zv_lt', 'hot_bg', namespace);
    info.aft = Math.round(getTickTime('pbs', namespace) - getTickTime('vc', namespace));
    delete tick.aft;
  }
  tick.ps = nowMs();
  const times = getRelativeTimes(namespace);
  const report: CsiReport = { v: 2, s: getCsiServiceName(), action: getCsiAction(namespace) };
  // Infos are copied after the fixed fields, so an info labelled v, s or action would replace the
  // fixed value.
  for (const label of Object.keys(info)) if (label[0] !== '_') report[label] = info[label];
  report.rt = Object.keys(times)
    .map((name) => `${name}.${times[name]}`)
    .join(',');

  getPageGlobal<(report: CsiReport, times: TickTimes) => void>('zvdebug.logTiming')?.(report, times);
  sendCsiPing(report, abandoned, namespace);
  publishPubSub2(TIMING_SENT, new TimingSentData(times.aft ?? Number.NaN, namespace));
}

export function sendCsiPing(report: CsiReport, abandoned: boolean, namespace = ''): void {
  if (getExperimentFlag('debug_csi_data')) {
    const sent = adoptPageGlobal<object[]>('zv.timing.csiData', () => []);
    sent.push({ page: window.location.href, time: new Date(), args: report });
  }
  const query = Object.keys(report).map((key) => `${key}=${encodeReportValue(report[key])}`);
  const url = `/csi_204?${query.join('&')}`;
  // If the viewer leaves the page, sends a beacon: an ordinary request could be lost with the page.
  if (abandoned && 'sendBeacon' in navigator) sendBeaconPing(url);
  else sendPing(url);
  // Resets nothing but the sent flag's state: the ticks stay readable until the namespace is reset
  // or started again.
  markCsiReportSent(true, namespace);
}

function cancelTickExpirations(): void {
  const jobs = getConfigValue<Record<string, number>>('TIMING_TICK_EXPIRATION', {});
  for (const name of Object.keys(jobs)) cancelScheduledJob(jobs[name]);
  setConfigValues('TIMING_TICK_EXPIRATION', {});
}

/**
 * Removes the lists with the times of repeated ticks. For ticks in `LISTED_TICKS`, all times are first stored as an
 * info, so that the report contains them.
 */
function listRepeatedTicks(namespace: string): void {
  // With _start at 1000, the list "_vc" of 1010, 1020 and 1030 becomes the info all_vc with
  // "10,20,30". The tick _start also begins with "_", but it is a number and is therefore kept.
  const { tick, info } = getCsiTimingRecord(namespace);
  const start = getTickTime('_start', namespace);
  for (const key of Object.keys(tick)) {
    const times = tick[key];
    if (!Array.isArray(times)) continue;
    const name = key.slice(1);
    if (LISTED_TICKS.includes(name)) info[`all_${name}`] = times.map((time) => Math.round(time - start)).join(',');
    delete tick[key];
  }
}

/**
 * Drops the info srt if a tick of that name exists, so that it is reported only once. Changes
 * h5jse from a point in time to the time since the player script's download ended, or drops it if
 * the browser has no timing entry for that script.
 */
function correctInfos(namespace: string): void {
  const { info } = getCsiTimingRecord(namespace);
  if (hasTimingTick('srt', namespace)) delete info.srt;
  if (!info.h5jse) return;
  const scriptUrl = window.location.protocol + getPageGlobal<string>('zvplayer.config.assets.js');
  const [entry] = (window.performance?.getEntriesByName?.(scriptUrl) ?? []) as PerformanceResourceTiming[];
  if (entry) info.h5jse = Math.round(Number(info.h5jse) - entry.responseEnd);
  else delete info.h5jse;
}

/**
 * Whether the video was ready before the viewer opened the page, which was hidden until then. If so, only the time
 * since the page was opened counts.
 */
function isHotBackgroundLoad(namespace: string): boolean {
  // A missing tick is NaN, which makes its comparison false, so all three ticks must exist.
  const [ready, visible, started] = ['pbr', 'vc', 'pbs'].map((name) => getTickTime(name, namespace));
  const { zv_pvis } = getCsiTimingRecord(namespace).info;
  return ready < visible && visible < started && Number(zv_pvis) === 1 && getCsiServiceName() === DEFAULT_SERVICE;
}

function getRelativeTimes(namespace: string): TickTimes {
  const { tick } = getCsiTimingRecord(namespace);
  const start = getTickTime('_start', namespace);
  const times: TickTimes = {};
  for (const name of Object.keys(tick)) {
    // Leaves out _start, the zero point of the other times. A repeated tick counts with its latest
    // time.
    if (name[0] !== '_') times[name] = Math.round(getTickTime(name, namespace) - start);
  }
  return times;
}
