import type { SegmentIndex } from '../media/segments/segment-index';
import { LiveStoryboardLevel, type StoryboardFrame, StoryboardLevel } from './storyboard-level';
import { type CrossOriginMode, StoryboardLoader } from './storyboard-loader';

/** In pixels. Levels with frames of this height or more aren't used. */
const MAX_FRAME_HEIGHT = 180;

/** The preview images of one video, in several frame sizes. */
export class Storyboard extends StoryboardLoader {
  /** Smallest frames first. Empty when the video has none of a usable size. */
  readonly levels: readonly StoryboardLevel[];
  private readonly levelForWidth = new Map<number, number>();

  /** `layout`: address template and levels, joined with "|". `duration` is the video's length in seconds. */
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

  /** Position of the first level whose frames are wide enough, else of the last one. */
  getStoryboardLevelForWidth(width: number): number {
    let position = this.levelForWidth.get(width);
    if (position === undefined) {
      position = this.levels.findIndex((level) => level.width >= width);
      if (position < 0) position = this.levels.length - 1;
      this.levelForWidth.set(width, position);
    }
    return position;
  }

  /** The frame in the best size that has loaded; if none has, in the smallest size. */
  getLoadedStoryboardFrame(frame: number, width: number): StoryboardFrame | null {
    for (let position = this.getStoryboardLevelForWidth(width); position >= 0; position--) {
      const level = this.levels[position];
      if (level.isSheetLoaded(level.getSheetOfFrame(frame))) return level.locateStoryboardFrame(frame);
    }
    return this.levels.length ? this.levels[0].locateStoryboardFrame(frame) : null;
  }

  /** Fetches the sheets that hold the frame, in every size up to the one for `width`. */
  prefetchStoryboardSheets(frame: number, width: number): void {
    for (let position = this.getStoryboardLevelForWidth(width); position >= 0; position--) {
      const level = this.levels[position];
      this.enqueueSheet(position, level, level.getSheetOfFrame(frame));
    }
    this.loadNextSheet();
  }
}

/** The storyboard of a live stream, or of one that was live: a frame for each segment. */
export class LiveStoryboard extends Storyboard {
  constructor(layout: string, isLive: boolean, segmentIndex: SegmentIndex) {
    // In live storyboards, the name of a level is the whole address of its sheets.
    super(`$N|${layout}`, 0, '', isLive);
    for (const level of this.levels) level.setSegmentIndex(segmentIndex);
  }

  protected override createLevel(position: number, template: string, description: string): StoryboardLevel {
    return new LiveStoryboardLevel(position, template, description, this.isLive);
  }
}
