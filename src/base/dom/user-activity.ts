import { Disposable } from '../events/disposable';
import { getConfigValueOrUndefined } from '../page/config-registry';
import { nowMs } from '../page/page-clock';
import { getPageGlobal, pageWindow } from '../page/page-globals';
import { scheduleJob } from '../timing/job-scheduler';
import { clearGuardedTimeout, setGuardedInterval, type TimerHandle } from '../timing/timers';
import { listenDomEvent, type PagePoint, unlistenDomEvent } from './dom-events';

const PASSIVE = { passive: true };

/** Kinds of activity that a scheduled job is going to record. */
const pendingSources = /* @__PURE__ */ new Set<string>();

/** Returns how many milliseconds before the page's start the viewer was last active. NaN if the page doesn't say. */
export function getEarlierActivityAge(): number {
  return Math.max(Number.parseInt(String(getConfigValueOrUndefined('LACT')), 10), 0);
}

/** Starts to record the viewer's activity. Does nothing if a script of the page has already started this. */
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

/**
 * Returns the milliseconds since the viewer was last active. Returns -1 if no script has started to record activity.
 */
export function getMsSinceLastActivity(): number {
  const last: number | undefined = pageWindow._lact;
  return typeof last === 'number' ? Math.max(Date.now() - last, 0) : -1;
}

/** Records activity after the delay. Until then, further activity of the same kind is ignored. */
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
 * Calls back while the mouse moves at changing speed, as by a hand. A mouse that rests or moves evenly is no activity.
 * The timer runs only while the mouse moves.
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
    // If the mouse stood still before, `lastSpeed` is 0, and any movement counts as a change. If the mouse still
    // doesn't move, 0 / 0 is NaN, which counts as no change.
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
