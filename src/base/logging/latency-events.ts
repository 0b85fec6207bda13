/*
 * Writes the ticks and infos of a latency action to the event log, tagged with the action's nonce,
 * unless their key was used too often. Both loggers build a key that ends in the nonce and ask the
 * limiter first, and asking already counts as a use. The counts are kept in a page global. A use
 * schedules a delayed sweep, which removes idle entries.
 */
import { nowMs } from '../page/page-clock';
import { adoptPageGlobal } from '../page/page-globals';
import { addScheduledJob } from '../timing/job-scheduler';
import { reportClientError } from './error-reports';
import { logGenericEvent } from './event-log';
import { getCsiNonce } from './latency-records';

const MAX_USES = 10;
const SWEEP_DELAY = 5000;
const MAX_IDLE_TIME = 60000;

interface Usage {
  count: number;
  time: number;
}

let sweepPending = false;

const getUsageStats = () => adoptPageGlobal<Record<string, Usage>>('zvLoggingLatencyUsageStats_', () => ({}));

/**
 * Whether the key was used too often to be logged now. After ten uses, it isn't logged until it has been unused for a
 * minute.
 */
export function exceedsCsiLoggingLimit(key: string): boolean {
  const usage = (getUsageStats()[key] ??= { count: 0, time: 0 });
  usage.count++;
  // Refused uses refresh the time too, so a key that keeps firing stays blocked.
  usage.time = nowMs();
  if (!sweepPending) {
    sweepPending = true;
    addScheduledJob(sweepUsageStats, 0, SWEEP_DELAY);
  }
  // The equality reports the error once, at use 11. Later uses are refused silently until a sweep
  // has removed the entry.
  if (usage.count === MAX_USES + 1) {
    const error = new Error(`CSI data exceeded logging limit with key: ${key}`);
    reportClientError(error, key.startsWith('info') ? 'WARNING' : 'ERROR');
  }
  return usage.count > MAX_USES;
}

function sweepUsageStats(): void {
  const stats = getUsageStats();
  const oldest = nowMs() - MAX_IDLE_TIME;
  for (const key of Object.keys(stats)) {
    if (stats[key].time < oldest) delete stats[key];
  }
  sweepPending = false;
}

export function logCsiTickEvent(name: string, time: number | undefined, namespace: string): void {
  const clientActionNonce = getCsiNonce(namespace);
  if (name === '_start') {
    if (exceedsCsiLoggingLimit(`baseline_${clientActionNonce}`)) return;
    logGenericEvent('latencyActionBaselined', { clientActionNonce }, time);
  } else {
    if (exceedsCsiLoggingLimit(`tick_${name}_${clientActionNonce}`)) return;
    logGenericEvent('latencyActionTicked', { tickName: name, clientActionNonce }, time);
  }
}

export function logCsiInfoEvent(fields: Record<string, unknown>, nonce: string): void {
  // Only the outer field names enter the key, so playerInfo.itag and playerInfo.isPausedOnLoad
  // share one count.
  if (exceedsCsiLoggingLimit(`info_${Object.keys(fields).join('')}_${nonce}`)) return;
  logGenericEvent('latencyActionInfo', { ...fields, clientActionNonce: nonce });
}
