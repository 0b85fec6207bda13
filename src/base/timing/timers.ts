import { getFirstAvailableProperty } from '../dom/vendor-properties';
import { Disposable } from '../events/disposable';
import { wrapWithErrorLogging } from '../logging/error-log';

/** Handle of a platform timer. Timers run in the page, so this is a number. */
export type TimerHandle = number;

export function setGuardedTimeout(callback: () => void, delay?: number): TimerHandle {
  return window.setTimeout(wrapWithErrorLogging(callback), delay);
}

export function setGuardedInterval(callback: () => void, delay?: number): TimerHandle {
  return window.setInterval(wrapWithErrorLogging(callback), delay);
}

export function clearGuardedTimeout(handle: TimerHandle | undefined): void {
  window.clearTimeout(handle);
}

/** Runs a callback once after a delay; can be started again and again. */
export class OneShotTimer<Context = unknown> extends Disposable {
  private handle: TimerHandle = 0;
  private callback: ((this: Context) => void) | undefined;

  constructor(
    callback: (this: Context) => void,
    private readonly defaultDelay = 0,
    private context?: Context,
  ) {
    super();
    this.callback = callback;
  }

  /** Restarts a pending run. An explicit 0 counts as a delay. */
  start(delay: number = this.defaultDelay): void {
    this.stop();
    this.handle = setGuardedTimeout(() => this.run(), delay);
  }

  stop(): void {
    if (this.handle) clearGuardedTimeout(this.handle);
    this.handle = 0;
  }

  isActive(): boolean {
    return this.handle !== 0;
  }

  /** Starts only an idle timer: a pending run keeps its time. */
  startTimerIfIdle(delay?: number): void {
    if (!this.isActive()) this.start(delay);
  }

  /** Runs the callback at once, whether or not a run was pending. */
  fireTimerNow(): void {
    this.stop();
    this.run();
  }

  fireTimerIfPending(): void {
    if (this.isActive()) this.fireTimerNow();
  }

  private run(): void {
    this.handle = 0;
    this.callback?.call(this.context as Context);
  }

  protected override releaseResources(): void {
    super.releaseResources();
    this.stop();
    this.callback = undefined;
    this.context = undefined;
  }
}

/** Bounds an action to one call per interval: the first call runs at once, the latest of the others at its end. */
export class Throttle<Args extends unknown[] = []> extends Disposable {
  private handle: TimerHandle = 0;
  private pending = false;
  private pauseCount = 0;
  private latest: Args | undefined;

  constructor(
    private readonly action: (...args: Args) => void,
    private readonly interval: number,
    private readonly context?: unknown,
  ) {
    super();
  }

  fire(...args: Args): void {
    this.latest = args;
    if (this.handle || this.pauseCount) this.pending = true;
    else this.perform();
  }

  stop(): void {
    if (this.handle) clearGuardedTimeout(this.handle);
    this.handle = 0;
    this.pending = false;
    this.latest = undefined;
  }

  pause(): void {
    this.pauseCount++;
  }

  resume(): void {
    this.pauseCount--;
    if (!this.pauseCount && this.pending && !this.handle) this.performPending();
  }

  private performPending(): void {
    this.pending = false;
    this.perform();
  }

  private perform(): void {
    // The timer starts first, so that an action that fires again waits for the interval's end.
    this.handle = setGuardedTimeout(() => {
      this.handle = 0;
      if (this.pending && !this.pauseCount) this.performPending();
    }, this.interval);
    this.action.apply(this.context, this.latest as Args);
  }

  protected override releaseResources(): void {
    super.releaseResources();
    this.stop();
  }
}

/** Performs an action once the calls have paused for the delay, with the arguments of the latest. */
export class Debouncer<Args extends unknown[] = []> extends Disposable {
  private handle: TimerHandle = 0;
  private dueTime = 0;
  private pauseCount = 0;
  private isPending = false;
  private latest: Args | undefined;

  constructor(
    private readonly action: (...args: Args) => void,
    private readonly delay: number,
    private readonly context?: unknown,
  ) {
    super();
  }

  fire(...args: Args): void {
    this.latest = args;
    this.dueTime = Date.now() + this.delay;
    // A running timer isn't replaced, because calls may come in great number: it waits for the rest when it ends.
    if (!this.handle) this.startTimer(this.delay);
  }

  stop(): void {
    if (this.handle) clearGuardedTimeout(this.handle);
    this.handle = 0;
    this.isPending = false;
    this.latest = undefined;
  }

  pause(): void {
    this.pauseCount++;
  }

  resume(): void {
    this.pauseCount--;
    if (!this.pauseCount && this.isPending) this.perform();
  }

  private startTimer(delay: number): void {
    this.handle = setGuardedTimeout(() => {
      this.handle = 0;
      const rest = this.dueTime - Date.now();
      if (rest > 0) this.startTimer(rest);
      else if (this.pauseCount) this.isPending = true;
      else this.perform();
    }, delay);
  }

  private perform(): void {
    const args = this.latest as Args;
    this.isPending = false;
    this.latest = undefined;
    this.action.apply(this.context, args);
  }

  protected override releaseResources(): void {
    super.releaseResources();
    this.stop();
  }
}

/** Calls back with the current time at the next animation frame. */
export class AnimationFrameTimer<Context = unknown> extends Disposable {
  private cancelRequest: (() => void) | undefined;

  constructor(
    private readonly callback: (this: Context, now: number) => void,
    private readonly frameWindow: Window = window,
    private readonly context?: Context,
  ) {
    super();
  }

  start(): void {
    this.stop();
    this.cancelRequest = requestFrame(this.frameWindow, () => {
      this.cancelRequest = undefined;
      this.callback.call(this.context as Context, Date.now());
    });
  }

  startIfIdle(): void {
    if (!this.isActive()) this.start();
  }

  stop(): void {
    this.cancelRequest?.();
    this.cancelRequest = undefined;
  }

  isActive(): boolean {
    return this.cancelRequest !== undefined;
  }

  protected override releaseResources(): void {
    this.stop();
    super.releaseResources();
  }
}

const FRAME_REQUESTS = [
  'requestAnimationFrame',
  'webkitRequestAnimationFrame',
  'mozRequestAnimationFrame',
  'oRequestAnimationFrame',
  'msRequestAnimationFrame',
];
const FRAME_CANCELS = [
  'cancelAnimationFrame',
  'cancelRequestAnimationFrame',
  'webkitCancelRequestAnimationFrame',
  'mozCancelRequestAnimationFrame',
  'oCancelRequestAnimationFrame',
  'msCancelRequestAnimationFrame',
];
const TIME_WITHOUT_FRAMES = 20;

/** Asks for one frame in whichever form the window knows. Answers how to cancel the request. */
function requestFrame(frameWindow: Window, onFrame: () => void): () => void {
  const request = getFirstAvailableProperty<(callback?: () => void) => number>(FRAME_REQUESTS, frameWindow);
  const cancel = getFirstAvailableProperty<(handle: number) => void>(FRAME_CANCELS, frameWindow);
  if (request && cancel) {
    const handle = request.call(frameWindow, onFrame);
    return () => cancel.call(frameWindow, handle);
  }
  const requestPaint = getFirstAvailableProperty<() => void>(['mozRequestAnimationFrame'], frameWindow);
  if (requestPaint) {
    // An early form raises an event before the next paint.
    const onPaint = () => {
      frameWindow.removeEventListener('MozBeforePaint', onPaint);
      onFrame();
    };
    frameWindow.addEventListener('MozBeforePaint', onPaint);
    requestPaint.call(frameWindow);
    return () => frameWindow.removeEventListener('MozBeforePaint', onPaint);
  }
  const handle = frameWindow.setTimeout(onFrame, TIME_WITHOUT_FRAMES);
  return () => frameWindow.clearTimeout(handle);
}
