import { CaptionTrack, type CaptionTrackArgs } from '../../../media/language-tracks';
import { type CaptionCue, CaptionTextCue, CaptionWindowCue } from '../windows/caption-cues';
import type { CaptionParser } from './caption-parser';
import { parseCaptionContent } from './choose-parser';

/** Reads the contents of one track, for tests. */
export class TestTrack {
  parser: CaptionParser | null = null;
  private readonly track: CaptionTrack;

  constructor(args: CaptionTrackArgs = {}) {
    this.track = new CaptionTrack(args);
  }

  parse(data: string | Uint8Array, startOffset?: number, timeBase?: number): CaptionCue[] {
    return parseCaptionContent(this, data, this.track, startOffset, timeBase);
  }

  /** Returns the texts in the form of `describeTexts`. */
  read(data: string | Uint8Array, startOffset?: number, timeBase?: number): string[] {
    return describeTexts(this.parse(data, startOffset, timeBase));
  }
}

/**
 * Returns texts such as "1000-4000 Hello" or "1000-4000 +world {"bold":true}". A plus marks text that continues a line.
 */
export function describeTexts(cues: readonly CaptionCue[]): string[] {
  const texts = cues.filter((cue) => cue instanceof CaptionTextCue);
  return texts.map(({ start, end, append, text, penStyle }) =>
    [`${start}-${end}`, `${append ? '+' : ''}${text}`, penStyle ? JSON.stringify(penStyle) : ''].join(' ').trimEnd(),
  );
}

export function listWindows(cues: readonly CaptionCue[]): CaptionWindowCue[] {
  return cues.filter((cue) => cue instanceof CaptionWindowCue);
}
