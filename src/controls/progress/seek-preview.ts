import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import type { Storyboard } from '../../videodata/storyboard';
import { placeStoryboardFrame } from './storyboard-frame';

/** The pointer rests on a frame for this long before sharper pictures are fetched. */
const PREFETCH_DELAY_MS = 250;

/** The small picture above the progress bar, of the time under the pointer. */
export class SeekPreview extends Disposable {
  private storyboard: Storyboard | null = null;
  private subscription = 0;
  private shownFrame = -1;
  private side = 0;
  private readonly prefetchTimer = this.registerDisposable(new OneShotTimer(() => this.prefetch(), PREFETCH_DELAY_MS));

  constructor(private readonly box: HTMLElement) {
    super();
  }

  start(storyboard: Storyboard | null): void {
    this.stop();
    this.storyboard = storyboard;
    this.subscription = storyboard?.subscribe('l', this.onSheetLoaded, this) ?? 0;
  }

  stop(): void {
    this.storyboard?.unsubscribeByKey(this.subscription);
    this.storyboard = null;
    this.shownFrame = -1;
    this.prefetchTimer.stop();
  }

  /** Draws the picture of this time, fitted into a square with this side. Returns false if there is none. */
  showTime(seconds: number, side: number): boolean {
    const level = this.storyboard?.levels[this.storyboard.getStoryboardLevelForWidth(side)];
    const frame = level?.getFrameIndexForTime(seconds) ?? -1;
    if (frame >= 0 && (frame !== this.shownFrame || side !== this.side)) {
      this.shownFrame = frame;
      this.side = side;
      this.draw();
      this.prefetchTimer.start();
    }
    return frame >= 0;
  }

  private draw(): void {
    const frame = this.storyboard?.getLoadedStoryboardFrame(this.shownFrame, this.side);
    if (frame) placeStoryboardFrame(this.box, frame, this.side, this.side);
  }

  private prefetch(): void {
    this.storyboard?.prefetchStoryboardSheets(this.shownFrame, this.side);
  }

  /** Redraws the current picture, of which a sharper version may have been loaded. */
  private onSheetLoaded(firstFrame: number, lastFrame: number): void {
    if (this.shownFrame >= firstFrame && this.shownFrame <= lastFrame) this.draw();
  }

  protected override releaseResources(): void {
    this.stop();
    super.releaseResources();
  }
}
