import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import type { Storyboard } from '../../videodata/storyboard';
import { placeStoryboardFrame } from './storyboard-frame';

/** When the pointer has rested on a picture for this long, a sharper version is loaded. */
const PREFETCH_DELAY_MS = 250;

/** The small picture above the progress bar. It shows the video at the time under the pointer. */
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

  /**
   * Draws the picture of this time, as large as fits into a square with this side. Returns false if the video has no
   * such picture.
   */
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

  /**
   * Called when new pictures are loaded. Redraws the current one if it is among them, because the new version may be
   * sharper.
   */
  private onSheetLoaded(firstFrame: number, lastFrame: number): void {
    if (this.shownFrame >= firstFrame && this.shownFrame <= lastFrame) this.draw();
  }

  protected override releaseResources(): void {
    this.stop();
    super.releaseResources();
  }
}
