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
    for (const segment of this.cue.segments.slice(this.cue.segments.indexOf(last) + 1)) {
      // Later lines of the same window need no place yet.
      if (segment.start < last.end) this.text.appendSegment(segment, { ...segment.penStyle, invisible: true });
    }
  }
}
