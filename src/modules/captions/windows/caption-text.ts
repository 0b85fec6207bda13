import { MAX_SHOWN_LENGTH } from '../../../base/dom/html-text';
import type { CaptionPenStyle, CaptionTextCue } from './caption-cues';
import { computeSpanStyle, type PenSizes } from './pen-style';

const NO_BREAK_SPACE = '\xa0';

/** Styles that a nested span can't change. If a text differs in one of them, it gets a new outer span. */
const spanFields = ['background', 'backgroundOpacity', 'charEdgeStyle', 'edgeColor', 'invisible', 'underline'] as const;

interface PenSpan {
  readonly element: HTMLElement;
  readonly pen: CaptionPenStyle;
}

/**
 * The text of a window. New text is added to the old, because replacing all of it would interrupt scrolling and
 * dragging.
 */
export class CaptionText {
  /** The pieces of text that the element contains. */
  readonly segments: CaptionTextCue[] = [];
  /** The space at the start of a line, for each segment that starts one. */
  private readonly lineStarts = new Map<CaptionTextCue, Text>();
  /** The spans around the last piece of text: an outer one, and perhaps one nested in it. */
  private spans: PenSpan[] = [];
  /** The space that ends the current line. New text is inserted before it. */
  private cursor: Text | null = null;
  /** How many characters the text may have. All windows together show at most `MAX_SHOWN_LENGTH`. */
  limit = MAX_SHOWN_LENGTH;
  /** How many more characters may be added. Zero or less if the text has been cut. */
  room = this.limit;

  constructor(
    private readonly element: HTMLElement,
    private readonly sizes: PenSizes,
    private readonly windowPen: CaptionPenStyle,
    /** The viewer's settings that override the file's. */
    private readonly overridePen: CaptionPenStyle = {},
  ) {}

  updateText(segments: readonly CaptionTextCue[]): void {
    this.dropEndedLines(segments[0]);
    this.room = this.segments.reduce((room, segment) => room - measure(segment), this.limit);
    // If the text is longer than the limit, all of it is drawn again, because the limit may have been higher before.
    if (this.room < 0 || !this.segments.every((segment, i) => segment === segments[i])) this.clear();
    for (const segment of segments.slice(this.segments.length)) this.appendSegment(segment);
  }

  /** Removes all lines above the one that starts with this segment. */
  private dropEndedLines(first: CaptionTextCue): void {
    const lineStart = this.lineStarts.get(first);
    const count = this.segments.indexOf(first);
    if (!lineStart || count < 1) return;
    const range = document.createRange();
    range.setStart(this.element, 0);
    range.setEndBefore(lineStart);
    range.deleteContents();
    for (const segment of this.segments.splice(0, count)) this.lineStarts.delete(segment);
  }

  private clear(): void {
    this.element.textContent = '';
    this.segments.length = 0;
    this.room = this.limit;
    this.lineStarts.clear();
    this.spans = [];
    this.cursor = null;
  }

  appendSegment(segment: CaptionTextCue, penStyle = segment.penStyle): void {
    this.segments.push(segment);
    const { room } = this;
    this.room -= measure(segment);
    if (room <= 0) return;
    const span = this.findSpan({ ...this.windowPen, ...penStyle, ...this.overridePen });
    if (this.cursor) span.appendChild(this.cursor);
    const { text } = segment;
    const lines = typeof text === 'string' ? text.slice(0, room).split('\n') : [text];
    lines.forEach((line, i) => {
      if (i > 0 || !this.cursor || !segment.append) {
        const lineStart = this.startLine(span);
        if (i === 0) this.lineStarts.set(segment, lineStart);
      }
      if (line) span.insertBefore(typeof line === 'string' ? document.createTextNode(line) : line, this.cursor);
    });
  }

  /** Starts a new line. The spaces at both its ends widen its background a little. */
  private startLine(span: HTMLElement): Text {
    if (this.cursor) span.appendChild(document.createElement('br'));
    const lineStart = span.appendChild(document.createTextNode(NO_BREAK_SPACE));
    this.cursor = span.appendChild(document.createTextNode(NO_BREAK_SPACE));
    return lineStart;
  }

  /** Returns the last line's height, including all rows into which the line wraps. */
  measureLastLine(): number {
    const lineStart = Array.from(this.lineStarts.values()).pop();
    if (!lineStart || !this.cursor) return 0;
    const range = document.createRange();
    range.setStartBefore(lineStart);
    range.setEndAfter(this.cursor);
    return range.getBoundingClientRect().height;
  }

  private findSpan(pen: CaptionPenStyle): HTMLElement {
    const [outer] = this.spans;
    const fitsOuter = outer && spanFields.every((field) => (outer.pen[field] || 0) === (pen[field] || 0));
    if (!fitsOuter) {
      this.spans = [this.openSpan(this.element, pen)];
    } else {
      const known = this.spans.find((span) => isSamePen(span.pen, pen)) ?? this.openSpan(outer.element, pen, outer.pen);
      this.spans = known === outer ? [outer] : [outer, known];
    }
    return this.spans[this.spans.length - 1].element;
  }

  private openSpan(parent: HTMLElement, pen: CaptionPenStyle, outerPen?: CaptionPenStyle): PenSpan {
    const element = parent.appendChild(document.createElement('span'));
    Object.assign(element.style, computeSpanStyle(pen, this.sizes, outerPen));
    return { element, pen };
  }

  /** Returns a function that removes all text appended after this call. */
  markEnd(): () => void {
    const { cursor, element, spans } = this;
    const childCount = element.childNodes.length;
    const segmentCount = this.segments.length;
    return () => {
      while (element.childNodes.length > childCount) element.lastChild!.remove();
      this.segments.length = segmentCount;
      this.spans = spans;
      this.cursor = cursor;
      if (cursor) spans[spans.length - 1].element.appendChild(cursor);
    };
  }
}

/** Returns how much of `room` a piece of text takes. Even an empty piece counts, because it takes time to draw. */
const measure = ({ text }: CaptionTextCue) => (typeof text === 'string' ? text.length : 0) + 1;

/** Whether two texts have the same style. A missing field equals one that is off. */
function isSamePen(a: CaptionPenStyle, b: CaptionPenStyle): boolean {
  const fields = Object.keys({ ...a, ...b }) as (keyof CaptionPenStyle)[];
  return fields.every((field) => (a[field] || 0) === (b[field] || 0));
}
