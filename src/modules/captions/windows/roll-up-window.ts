import { addElementClass, setElementClass } from '../../../base/dom/element-classes';
import { OneShotTimer } from '../../../base/timing/timers';
import type { CaptionTextCue } from './caption-cues';
import { CaptionWindow } from './caption-window';
import { computeSpanStyle } from './pen-style';

/** Duration of the transition in the style sheet. */
const SCROLL_MS = 433;

/** A window in which new lines push the old ones up and out. */
export class RollUpCaptionWindow extends CaptionWindow {
  private lineHeight = 0;
  /** Number of visible rows: as many as the file sets, or more if the last line wraps into several rows. */
  private rowCount = 0;
  /** The largest width so far. The window never gets narrower. */
  private widestWidth = 0;
  /** Pixels by which the text is moved down, so that its last line is in the last row. */
  private offset = Number.NaN;
  private readonly scrollTimer = this.registerDisposable(new OneShotTimer(() => this.onRollUpEnd(), SCROLL_MS));

  constructor(...args: ConstructorParameters<typeof CaptionWindow>) {
    super(...args);
    addElementClass(this.element, 'zvp-caption-window-rollup');
  }

  protected override getPreferredWidth(): number {
    return this.widestWidth;
  }

  protected override getPreferredHeight(): number {
    return this.rowCount * this.lineHeight;
  }

  override layout(segments: readonly CaptionTextCue[], isAnimated = true): void {
    this.activeSegments = segments;
    if (!this.lineHeight) this.measurePen();
    const shown = this.keepEndedLines(segments);
    const { widestWidth } = this;
    this.widestWidth = 0;
    this.arrange(shown);
    this.widestWidth = Math.max(widestWidth, this.textElement.offsetWidth + 1);
    const { rowCount } = this.params;
    if (rowCount) this.rowCount = Math.max(rowCount, Math.round(this.text.measureLastLine() / this.lineHeight) || 0);
    this.scroll(isAnimated);
    this.arrange(shown);
  }

  override refreshLayout(): void {
    this.scrollTimer.fireTimerNow();
  }

  /** Adds lines that have ended but are still shown. They leave when a new line scrolls them out. */
  private keepEndedLines(segments: readonly CaptionTextCue[]): readonly CaptionTextCue[] {
    const shown = new Set(this.text.segments);
    const added = segments.filter((segment) => !shown.has(segment));
    const isContinued = added.length < segments.length && (added.length > 0 || this.scrollTimer.isActive());
    return isContinued ? [...this.text.segments, ...added] : segments;
  }

  private scroll(isAnimated: boolean): void {
    const height = this.getPreferredHeight();
    const offset = height && height - this.textElement.offsetHeight;
    if (offset === this.offset) return;
    // Text scrolls only up. If ended lines were removed, the remaining ones jump down at once.
    if (isAnimated && offset < this.offset) {
      this.setScrolling(true);
      this.scrollTimer.startTimerIfIdle();
    }
    this.offset = offset;
    this.textElement.style.transform = offset ? `translateY(${offset}px)` : '';
  }

  private onRollUpEnd(): void {
    this.setScrolling(false);
    this.layout(this.activeSegments, false);
  }

  private setScrolling(isScrolling: boolean): void {
    setElementClass(this.element, 'zvp-rollup-mode', isScrolling);
  }

  private measurePen(): void {
    const { params, sizes, textElement } = this;
    const span = textElement.appendChild(document.createElement('span'));
    Object.assign(span.style, computeSpanStyle(params.penStyle ?? {}, sizes), { whiteSpace: 'pre' });
    span.textContent = 'M';
    const { offsetHeight } = textElement;
    span.textContent = 'M\nM';
    this.lineHeight = textElement.offsetHeight - offsetHeight;
    span.textContent = '\u2013'.repeat(params.columnCount ?? 0);
    this.widestWidth = span.offsetWidth;
    span.remove();
  }
}
