import { EventDispatcher } from '../base/events/event-dispatcher';

/** Base class of an element's animations, which fire the events "begin", "end" and "finish". */
export class AnimationBase extends EventDispatcher {
  /** 1 while the animation plays, 0 if not. */
  protected playState: 0 | 1 = 0;
  protected startTime: number | null = null;
  protected endTime: number | null = null;

  isPlaying(): boolean {
    return this.playState === 1;
  }

  protected onBegin(): void {
    this.dispatchEvent('begin');
  }

  protected onEnd(): void {
    this.dispatchEvent('end');
  }

  protected onFinish(): void {
    this.dispatchEvent('finish');
  }
}
