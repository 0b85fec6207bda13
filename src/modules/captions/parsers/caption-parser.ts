import type { CaptionCue } from '../windows/caption-cues';

/**
 * The text of a WebVTT file, the root of an XML document, or a container of line-21 data (the captions of TV
 * broadcasts).
 */
export type CaptionContent = string | Element | DataView;

/** Reads all content of one caption track. Content in another format gives no cues. */
export abstract class CaptionParser {
  /** `startOffset`: the start of the segment in milliseconds, for formats whose times count from there. */
  abstract parse(content: CaptionContent, startOffset?: number): CaptionCue[];

  /** Called if the next content doesn't continue the last one, as after a seek. */
  reset(): void {}
}
