import type { CaptionTextCue } from './caption-cues';
import { CaptionWindow } from './caption-window';

/** Its words show one by one, each at the place that it has from the start. */
export class PaintOnCaptionWindow extends CaptionWindow {
  private removeHiddenText = () => {};

  protected override updateText(segments: readonly CaptionTextCue[]): void {
    this.removeHiddenText();
    super.updateText(segments);
    this.removeHiddenText = this.text.markEnd();
    const last = segments[segments.length - 1];
    for (const segment of this.cue.segments) {
      // Later lines of the same window need no place yet.
      const isSoon = segment.start >= last.start && segment.start < last.end;
      if (isSoon && !segments.includes(segment)) {
        this.text.appendSegment(segment, { ...segment.penStyle, invisible: true });
      }
    }
  }
}
