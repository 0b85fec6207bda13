import { OneShotTimer } from '../../../base/timing/timers';
import { AnimationBase } from '../../../ui/animation-base';

type Styles = Partial<Record<'opacity' | 'visibility', string>>;

interface CssTransition {
  readonly property: string;
  /** In seconds, like the delay. */
  readonly duration: number;
  readonly timing: string;
  readonly delay: number;
}

function setCssTransition({ style }: HTMLElement, transitions: readonly CssTransition[]): void {
  const items = transitions.map(({ property, duration, timing, delay }) =>
    [property, `${duration}s`, timing, `${delay}s`].join(' '),
  );
  style.transition = items.join();
}

/** Animates an element from some styles to others. At the end, the new styles stay. */
export class CssTransitionAnimation extends AnimationBase {
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.runStep()));
  private isTransitionSet = false;

  constructor(
    private readonly element: HTMLElement,
    private readonly duration: number,
    private readonly startStyles: Styles,
    private readonly endStyles: Styles,
    private readonly transitions: readonly CssTransition[],
  ) {
    super();
  }

  /** Starts the animation. Returns false if it is running already. */
  play(): boolean {
    if (this.isPlaying()) return false;
    this.onBegin();
    this.dispatchEvent('play');
    this.startTime = Date.now();
    this.playState = 1;
    this.isTransitionSet = false;
    Object.assign(this.element.style, this.startStyles);
    this.timer.start(0);
    return true;
  }

  stop(): void {
    if (this.isPlaying()) this.finish(true);
  }

  private runStep(): void {
    if (this.isTransitionSet) {
      this.finish(false);
      return;
    }
    this.isTransitionSet = true;
    // Reading this makes the browser apply the first styles now. Without them, the browser wouldn't animate the change.
    void this.element.offsetWidth;
    setCssTransition(this.element, this.transitions);
    Object.assign(this.element.style, this.endStyles);
    this.timer.start(1000 * this.duration);
  }

  private finish(isStopped: boolean): void {
    this.timer.stop();
    Object.assign(this.element.style, this.endStyles, { transition: '' });
    this.endTime = Date.now();
    this.playState = 0;
    if (isStopped) this.dispatchEvent('stop');
    else this.onFinish();
    this.onEnd();
  }

  protected override releaseResources(): void {
    this.stop();
    super.releaseResources();
  }
}

/** Creates an animation of the opacity. Call `play` to start it. */
export function opacityFade(
  element: HTMLElement,
  seconds: number,
  timing: string,
  from: number,
  to: number,
): CssTransitionAnimation {
  const transition = { property: 'opacity', duration: seconds, timing, delay: 0 };
  return new CssTransitionAnimation(element, seconds, { opacity: String(from) }, { opacity: String(to) }, [transition]);
}

export const fadeIn = (element: HTMLElement, seconds = 0.5) => opacityFade(element, seconds, 'ease-out', 0, 1);
export const fadeOut = (element: HTMLElement) => opacityFade(element, 0.5, 'ease-in', 1, 0);
