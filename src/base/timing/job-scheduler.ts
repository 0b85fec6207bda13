import { getPageGlobal } from '../page/page-globals';
import { clearGuardedTimeout, setGuardedTimeout } from './timers';

/** A scheduler that the hosting page may provide under "zv.scheduler.instance". */
interface GlobalScheduler {
  addJob(job: () => void, priority: number, delay?: number): number;
  cancelJob(id: number): void;
  setPriorityThreshold?(priority: number): void;
  clearPriorityThreshold?(): void;
}

/** While a playback starts, the page's scheduler runs only jobs with this priority or a higher one. */
export const PLAYBACK_PRIORITY = 4;

function getGlobalScheduler(): GlobalScheduler | undefined {
  return getPageGlobal<GlobalScheduler>('zv.scheduler.instance');
}

export function hasGlobalScheduler(): boolean {
  return Boolean(getGlobalScheduler());
}

/**
 * Schedules a job, and returns its id. If the page has no scheduler, a job without `delay` runs at once, and its id is
 * NaN.
 */
export function addScheduledJob(job: () => void, priority: number, delay?: number): number {
  const wait = typeof delay === 'number' && !Number.isNaN(delay) ? delay : undefined;
  const scheduler = getGlobalScheduler();
  if (scheduler) return scheduler.addJob(job, priority, wait);
  if (wait !== undefined) return setGuardedTimeout(job, wait);
  job();
  return Number.NaN;
}

export function scheduleJob(job: () => void, delay?: number): number {
  return addScheduledJob(job, 1, delay);
}

export function cancelScheduledJob(id: number | undefined): void {
  if (typeof id !== 'number' || Number.isNaN(id)) return;
  const scheduler = getGlobalScheduler();
  if (scheduler) scheduler.cancelJob(id);
  else clearGuardedTimeout(id);
}

export function setSchedulerPriorityThreshold(priority: number): void {
  getGlobalScheduler()?.setPriorityThreshold?.(priority);
}

export function clearSchedulerPriorityThreshold(): void {
  const scheduler = getGlobalScheduler();
  if (scheduler?.clearPriorityThreshold) scheduler.clearPriorityThreshold();
  else scheduler?.setPriorityThreshold?.(0);
}
