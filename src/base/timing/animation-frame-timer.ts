import { getFirstAvailableProperty } from '../dom/vendor-properties';
import { Disposable } from '../events/disposable';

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
