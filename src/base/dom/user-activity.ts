import { Disposable } from '../events/disposable';
import { getConfigValueOrUndefined } from '../page/config-registry';
import { nowMs } from '../page/page-clock';
import { getPageGlobal, pageWindow } from '../page/page-globals';
import { scheduleJob } from '../timing/job-scheduler';
import { clearGuardedTimeout, setGuardedInterval, type TimerHandle } from '../timing/timers';
import { listenDomEvent, type PagePoint, unlistenDomEvent } from './dom-events';

const PASSIVE = { passive: true };

/** Sources whose next activity is recorded by a job that waits already. */
const pendingSources = /* @__PURE__ */ new Set<string>();

/** Milliseconds before the page's start, as its settings tell; NaN without them. */
export function getEarlierActivityAge(): number {
  return Math.max(Number.parseInt(String(getConfigValueOrUndefined('LACT')), 10), 0);
}

/** Starts the page's activity clock, once per window, whichever script asks first. */
export function startActivityTracking(watchWindow = true, watchTouchMoves = false): void {
  if (pageWindow._lact !== undefined && pageWindow._lact !== null) return;
  const age = getEarlierActivityAge();
  const start = Number.isFinite(age) ? Date.now() - age : -1;
  pageWindow._lact = start;
  pageWindow._fact = start;
  if (start === -1) recordUserActivity();

  for (const type of ['keydown', 'keyup', 'mousedown', 'mouseup']) listenDomEvent(document, type, recordUserActivity);
  if (watchWindow) {
    if (watchTouchMoves) {
      listenDomEvent(window, 'touchmove', () => recordLater('touchmove', 200), PASSIVE);
    } else {
      listenDomEvent(window, 'resize', () => recordLater('resize', 200));
      listenDomEvent(window, 'scroll', () => recordLater('scroll', 200));
    }
  }
  new MouseMoveMonitor(() => recordLater('mouse', 100));
  for (const type of ['touchstart', 'touchend']) listenDomEvent(document, type, recordUserActivity, PASSIVE);
}

export function recordUserActivity(): void {
  if (pageWindow._lact === undefined || pageWindow._lact === null) startActivityTracking();
  const now = Date.now();
  pageWindow._lact = now;
  if (pageWindow._fact === -1) pageWindow._fact = now;
  getPageGlobal<() => void>('zvglobal.zvUtilActivityCallback_')?.();
}

/** -1 when activity tracking has not started. */
export function getMsSinceLastActivity(): number {
  const last: number | undefined = pageWindow._lact;
  return typeof last === 'number' ? Math.max(Date.now() - last, 0) : -1;
}

/** Bursts of one source cost one record, at the end of the delay. */
function recordLater(source: string, delay: number): void {
  if (pendingSources.has(source)) return;
  pendingSources.add(source);
  scheduleJob(() => {
    recordUserActivity();
    pendingSources.delete(source);
  }, delay);
}

const SAMPLE_INTERVAL = 25;

/**
 * Calls back while the mouse moves irregularly, as a hand does; a mouse at rest or drifting evenly is no activity. It looks
 * only at a mouse that moves.
 */
export class MouseMoveMonitor extends Disposable {
  private position: PagePoint | undefined;
  private lastPosition: PagePoint | undefined;
  private lastTime = 0;
  private lastSpeed = 0;
  private readonly speedChanges = [0, 0, 0, 0];
  private changeIndex = 0;
  private readonly listenerKey: string;
  private interval: TimerHandle | undefined;

  constructor(private readonly callback: () => void) {
    super();
    this.listenerKey = listenDomEvent(window, 'mousemove', ({ pageX = 0, pageY = 0 }) => {
      this.position = { x: pageX, y: pageY };
      if (this.interval === undefined) this.start();
    });
  }

  private start(): void {
    this.lastTime = nowMs();
    this.interval = setGuardedInterval(() => this.sample(), SAMPLE_INTERVAL);
  }

  private stop(): void {
    clearGuardedTimeout(this.interval);
    this.interval = undefined;
  }

  private sample(): void {
    const now = nowMs();
    if (this.lastPosition) this.compareSpeed(now);
    this.lastTime = now;
    this.lastPosition = this.position;
    this.changeIndex = (this.changeIndex + 1) % this.speedChanges.length;
    if (this.lastSpeed === 0 && !this.speedChanges.includes(1)) this.stop();
  }

  private compareSpeed(now: number): void {
    const { x, y } = this.position!;
    const distance = Math.hypot(x - this.lastPosition!.x, y - this.lastPosition!.y);
    const speed = distance / (now - this.lastTime);
    // From a standstill any movement is a change; 0 / 0 compares as none.
    const changed = Math.abs((speed - this.lastSpeed) / this.lastSpeed) > 0.5;
    this.speedChanges[this.changeIndex] = changed ? 1 : 0;
    if (this.speedChanges.reduce((sum, change) => sum + change, 0) >= 3) this.callback();
    this.lastSpeed = speed;
  }

  protected override releaseResources(): void {
    this.stop();
    unlistenDomEvent(this.listenerKey);
    super.releaseResources();
  }
}
