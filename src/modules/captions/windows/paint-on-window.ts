import type { CaptionTextCue } from './caption-cues';
import { CaptionWindow } from './caption-window';

/** A window whose words appear one by one. Later words already take up their space, so that nothing moves. */
export class PaintOnCaptionWindow extends CaptionWindow {
  private removeHiddenText = () => {};

  protected override updateText(segments: readonly CaptionTextCue[]): void {
    this.removeHiddenText();
    super.updateText(segments);
    this.removeHiddenText = this.text.markEnd();
    const last = segments[segments.length - 1];
    const shown = new Set(segments);
    for (const segment of this.cue.segments) {
      // Words that start after the last shown word has ended don't need their space yet.
      const isSoon = segment.start >= last.start && segment.start < last.end;
      if (isSoon && !shown.has(segment)) {
        this.text.appendSegment(segment, { ...segment.penStyle, invisible: true });
      }
    }
  }
}
