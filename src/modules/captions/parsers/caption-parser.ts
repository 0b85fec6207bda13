import type { CaptionCue } from '../windows/caption-cues';

/** The text of a WebVTT file, the root of an XML document, or a container of line-21 data. */
export type CaptionContent = string | Element | DataView;

/** Reads all contents of one caption track. What isn't in its own form gives no cues. */
export abstract class CaptionParser {
  /** `startOffset`: milliseconds to add to the times of formats that count them within a piece. */
  abstract parse(content: CaptionContent, startOffset?: number): CaptionCue[];

  /** The next content doesn't continue the last one. */
  reset(): void {}
}
