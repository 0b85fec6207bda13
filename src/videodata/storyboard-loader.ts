import { EventPublisher } from '../base/events/event-publisher';
import { PriorityQueue } from '../base/timing/priority-queue';
import type { StoryboardLevel } from './storyboard-level';

interface SheetRequest {
  level: StoryboardLevel;
  sheet: number;
}

/** Value of the images' `crossOrigin` attribute. If it is empty, the images don't get the attribute. */
export type CrossOriginMode = '' | 'anonymous' | 'use-credentials';

/**
 * Loads the large images ("sheets") that contain the preview images, one at a time. Begins with the sheets that have
 * the smallest preview images, so that a coarse preview shows quickly.
 */
export class StoryboardLoader extends EventPublisher<{ l: [firstFrame: number, lastFrame: number] }> {
  private readonly queue = new PriorityQueue<SheetRequest>();
  private readonly requested = new Set<string>();
  private currentImage: HTMLImageElement | null = null;

  constructor(private readonly crossOrigin: CrossOriginMode = '') {
    super();
  }

  /** Adds a sheet to the queue, but only once: it isn't requested again if it fails to load. */
  protected enqueueSheet(levelPosition: number, level: StoryboardLevel, sheet: number): void {
    const key = `${levelPosition}-${sheet}`;
    if (level.isSheetLoaded(sheet) || this.requested.has(key)) return;
    this.requested.add(key);
    this.queue.insert(levelPosition, { level, sheet });
  }

  protected loadNextSheet(): void {
    if (this.currentImage || this.queue.isEmpty()) return;
    const { level, sheet } = this.queue.remove()!;
    const image = new Image();
    if (this.crossOrigin) image.crossOrigin = this.crossOrigin;
    image.onload = () => this.onSheetLoaded(level, sheet);
    image.onerror = () => this.finishImage();
    this.currentImage = image;
    image.src = level.getSheetUrl(sheet);
  }

  private onSheetLoaded(level: StoryboardLevel, sheet: number): void {
    level.loadedSheets.add(sheet);
    this.finishImage();
    const firstFrame = sheet * level.getFramesPerSheet();
    const lastFrame = Math.min(firstFrame + level.getFramesPerSheet() - 1, level.getMaxFrameIndex());
    this.publish('l', firstFrame, lastFrame);
  }

  private finishImage(): void {
    this.forgetImage();
    this.loadNextSheet();
  }

  private forgetImage(): void {
    if (this.currentImage) this.currentImage.onload = this.currentImage.onerror = null;
    this.currentImage = null;
  }

  protected override releaseResources(): void {
    this.forgetImage();
    super.releaseResources();
  }
}
