import type { SegmentIndex } from '../media/segments/segment-index';
import { LiveStoryboardLevel, type StoryboardFrame, StoryboardLevel } from './storyboard-level';
import { type CrossOriginMode, StoryboardLoader } from './storyboard-loader';

/** In pixels. Preview images of this height or more aren't used. */
const MAX_FRAME_HEIGHT = 180;

/** The preview images of one video, in several frame sizes. */
export class Storyboard extends StoryboardLoader {
  /** One level for each frame size, the smallest first. Empty if the video has no frames of a usable size. */
  readonly levels: readonly StoryboardLevel[];
  private readonly levelForWidth = new Map<number, number>();

  /**
   * `layout` is the address template and the description of each level, joined with "|". `duration` is the video's
   * length in seconds.
   */
  constructor(
    layout: string,
    duration: number,
    crossOrigin: CrossOriginMode = '',
    readonly isLive = false,
  ) {
    super(crossOrigin);
    const [template, ...descriptions] = layout.split('|');
    const levels = descriptions
      .map((description, position) => this.createLevel(position, template, description, duration))
      .filter((level) => level.height < MAX_FRAME_HEIGHT);
    this.levels = levels.length > 1 && levels[0].isDefault() ? levels.slice(1) : levels;
  }

  protected createLevel(position: number, template: string, description: string, duration: number): StoryboardLevel {
    return new StoryboardLevel(position, template, description, duration);
  }

  /**
   * Returns the position of the first level whose frames are at least this wide. If there is none, returns the last
   * position.
   */
  getStoryboardLevelForWidth(width: number): number {
    let position = this.levelForWidth.get(width);
    if (position === undefined) {
      position = this.levels.findIndex((level) => level.width >= width);
      if (position < 0) position = this.levels.length - 1;
      this.levelForWidth.set(width, position);
    }
    return position;
  }

  /** Returns the frame in the best size that has loaded. If none has, returns it in the smallest size. */
  getLoadedStoryboardFrame(frame: number, width: number): StoryboardFrame | null {
    for (let position = this.getStoryboardLevelForWidth(width); position >= 0; position--) {
      const level = this.levels[position];
      if (level.isSheetLoaded(level.getSheetOfFrame(frame))) return level.locateStoryboardFrame(frame);
    }
    return this.levels.length ? this.levels[0].locateStoryboardFrame(frame) : null;
  }

  /** Loads the sheets that contain the frame, in every size up to the one for `width`. */
  prefetchStoryboardSheets(frame: number, width: number): void {
    for (let position = this.getStoryboardLevelForWidth(width); position >= 0; position--) {
      const level = this.levels[position];
      this.enqueueSheet(position, level, level.getSheetOfFrame(frame));
    }
    this.loadNextSheet();
  }
}

/** The preview images of a live stream, or of one that was live. Each segment has one. */
export class LiveStoryboard extends Storyboard {
  constructor(layout: string, isLive: boolean, segmentIndex: SegmentIndex) {
    // "$N" in the address template stands for the level's name. In live storyboards, this name is the whole address of
    // the level's sheets.
    super(`$N|${layout}`, 0, '', isLive);
    for (const level of this.levels) level.setSegmentIndex(segmentIndex);
  }

  protected override createLevel(position: number, template: string, description: string): StoryboardLevel {
    return new LiveStoryboardLevel(position, template, description, this.isLive);
  }
}
