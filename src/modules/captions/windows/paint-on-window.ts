import type { CaptionTextCue } from './caption-cues';
import { CaptionWindow } from './caption-window';

/** Its words show one by one, each at the place that it has from the start. */
export class PaintOnCaptionWindow extends CaptionWindow {
  private removeHiddenText = () => {};

  protected override updateText(segments: readonly CaptionTextCue[]): void {
    this.removeHiddenText();
    super.updateText(segments);
    this.removeHiddenText = this.text.markEnd();
    for (const segment of this.cue.segments.slice(segments.length)) {
      this.text.appendSegment(segment, { ...segment.penStyle, invisible: true });
    }
  }
}
