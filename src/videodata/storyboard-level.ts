import { addUrlParams } from '../base/net/query-strings';
import { applyPageProtocol } from '../base/net/trusted-urls';
import type { SegmentIndex } from '../media/segments/segment-index';

/**
 * Where to find one preview image in its sheet, a larger image with many of them. Host pages get these records through
 * the player's API.
 */
export interface StoryboardFrame {
  url: string;
  column: number;
  /** Number of columns in this sheet. The last sheet may have fewer columns and rows than the others. */
  columns: number;
  row: number;
  rows: number;
  /** Size of the whole sheet in pixels. */
  width: number;
  height: number;
}

/** All preview images ("frames") of one size. They are arranged row by row in larger images, the sheets. */
export class StoryboardLevel {
  readonly width: number;
  readonly height: number;
  readonly frameCount: number;
  readonly columns: number;
  readonly rows: number;
  /** Milliseconds between two frames. 0 means that they are spread evenly over the whole video. */
  readonly intervalMs: number;
  readonly name: string;
  readonly signature: string;
  readonly loadedSheets = new Set<number>();

  /**
   * `description` holds eight fields joined with "#": width, height, frame count, columns, rows, interval, name,
   * signature. `duration` is the video's length in seconds.
   */
  constructor(
    readonly level: number,
    readonly urlTemplate: string,
    description: string,
    readonly duration: number,
  ) {
    const fields = description.split('#');
    [this.width, this.height, this.frameCount, this.columns, this.rows, this.intervalMs] = fields
      .slice(0, 6)
      .map((field) => Number.parseInt(field, 10));
    [this.name = '', this.signature = ''] = fields.slice(6);
  }

  getFrameCount(): number {
    return this.frameCount;
  }

  getMinFrameIndex(): number {
    return this.frameCount ? 0 : -1;
  }

  getMaxFrameIndex(): number {
    return this.frameCount - 1;
  }

  getFramesPerSheet(): number {
    return this.columns * this.rows;
  }

  getSheetOfFrame(frame: number): number {
    return Math.floor(frame / this.getFramesPerSheet());
  }

  isDefault(): boolean {
    return this.name.includes('default');
  }

  isSheetLoaded(sheet: number): boolean {
    return this.loadedSheets.has(sheet);
  }

  getSheetUrl(sheet: number): string {
    // Passes functions to `replace`, because it would interpret a "$" in a text.
    const url = this.urlTemplate
      .replace('$N', () => this.name)
      .replace('$L', String(this.level))
      .replace('$M', String(sheet));
    return applyPageProtocol(this.signature ? addUrlParams(url, { sigh: this.signature }) : url);
  }

  getFrameIndexForTime(seconds: number): number {
    const frame = this.intervalMs ? (1000 * seconds) / this.intervalMs : (seconds * this.frameCount) / this.duration;
    return Math.max(0, Math.min(this.frameCount - 1, Math.round(frame)));
  }

  locateStoryboardFrame(frame: number): StoryboardFrame {
    const sheet = this.getSheetOfFrame(frame);
    const position = frame % this.getFramesPerSheet();
    const remaining = this.getMaxFrameIndex() + 1 - this.getFramesPerSheet() * sheet;
    const columns = Math.min(this.columns, remaining);
    const rows = Math.min(this.rows, Math.ceil(remaining / this.columns));
    return {
      url: this.getSheetUrl(sheet),
      column: position % this.columns,
      columns,
      row: Math.floor(position / this.columns),
      rows,
      width: this.width * columns,
      height: this.height * rows,
    };
  }

  /** Does nothing here: only live storyboards have one frame per segment. */
  setSegmentIndex(_index: SegmentIndex): void {}
}

/** This many of a live stream's newest sheets may be unfinished, and aren't shown. */
const UNFINISHED_LIVE_SHEETS = 3;

/** The preview images of a live stream: one per segment, numbered like the segments. */
export class LiveStoryboardLevel extends StoryboardLevel {
  private readonly headReserve: number;
  private segmentIndex: SegmentIndex | null = null;

  /** `description` holds five fields joined with "#": sheet address, width, height, columns, rows. */
  constructor(level: number, urlTemplate: string, description: string, isLive: boolean) {
    const [name, width, height, columns, rows] = description.split('#');
    super(level, urlTemplate, [width, height, 0, columns, rows, -1, name, ''].join('#'), 0);
    this.headReserve = isLive ? UNFINISHED_LIVE_SHEETS : 0;
  }

  override setSegmentIndex(index: SegmentIndex): void {
    this.segmentIndex = index;
  }

  override getFrameCount(): number {
    return this.segmentIndex?.getSegmentCount() ?? 0;
  }

  override getMinFrameIndex(): number {
    return this.segmentIndex?.getFirstSegmentNumber() ?? -1;
  }

  override getMaxFrameIndex(): number {
    return this.segmentIndex?.getLastSegmentNumber() ?? -1;
  }

  /**
   * Returns the number of the segment at this time. Returns -1 if there is none, or if the frame's sheet may be
   * unfinished.
   */
  override getFrameIndexForTime(seconds: number): number {
    const segment = this.segmentIndex?.getSegmentNumberAt(seconds) ?? -1;
    return segment > this.getMaxFrameIndex() - this.getFramesPerSheet() * this.headReserve ? -1 : segment;
  }
}
