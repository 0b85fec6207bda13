import { EventDispatcher } from '../base/events/event-dispatcher';

/** Base of element animations, which raise "begin", "end" and "finish". */
export class AnimationBase extends EventDispatcher {
  /** 1 while playing, else 0. */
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
