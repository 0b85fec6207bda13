import {
  type CaptionCue,
  type CaptionPenStyle,
  CaptionTextCue,
  CaptionWindowCue,
  type CaptionWindowParams,
  ENDLESS,
  makeWindowId,
} from '../windows/caption-cues';
import { convert, type FieldTable, readAnchorPoint, readColor, readCount, readDecimal, readFields } from './attributes';
import { type CaptionContent, CaptionParser } from './caption-parser';

const readFlag = (text: string) => text === '1';
const readByte = convert(readDecimal, (byte) => byte / 255);

/** With this increment, a letter is about as high as the picture. Browsers take seconds to lay out much larger ones. */
const MAX_FONT_SIZE_INCREMENT = 80;

const penFields: FieldTable<CaptionPenStyle> = [
  ['b', 'bold', readFlag],
  ['i', 'italic', readFlag],
  ['u', 'underline', readFlag],
  ['et', 'charEdgeStyle', readDecimal],
  ['of', 'offset', readDecimal],
  ['bc', 'background', readColor],
  ['ec', 'edgeColor', readColor],
  ['fc', 'color', readColor],
  ['fs', 'fontFamily', (text) => readDecimal(text) || undefined],
  ['sz', 'fontSizeIncrement', convert(readDecimal, (percent) => Math.min(percent / 100 - 1, MAX_FONT_SIZE_INCREMENT))],
  ['bo', 'backgroundOpacity', readByte],
  ['fo', 'textOpacity', readByte],
];

const styleFields: FieldTable<CaptionWindowParams> = [
  ['mh', 'windowType', readDecimal],
  ['ju', 'textAlign', readDecimal],
  ['pd', 'printDirection', readDecimal],
  ['wfc', 'windowColor', readColor],
  ['wfo', 'windowOpacity', readByte],
];

const positionFields: FieldTable<CaptionWindowParams> = [
  ['ap', 'anchorPoint', readAnchorPoint],
  ['cc', 'columnCount', readCount],
  ['ah', 'anchorHorizontal', readDecimal],
  ['rc', 'rowCount', readCount],
  ['av', 'anchorVertical', readDecimal],
];

/** Milliseconds that a paragraph without a duration is shown. */
const DEFAULT_DURATION = 5000;
/**
 * Live segments are read at most this many milliseconds before they play. Texts that ended even earlier can be
 * forgotten.
 */
const MAX_READAHEAD = 60_000;

/**
 * Reads paragraphs of timed words. The head of a file declares their text styles ("pens"), window styles and positions.
 */
export class Format3Parser extends CaptionParser {
  private readonly pens = new Map<string, CaptionPenStyle>();
  private readonly styles = new Map<string, CaptionWindowParams>();
  private readonly positions = new Map<string, CaptionWindowParams>();
  private readonly defaultWindowId = makeWindowId();
  /** The latest window of each name. Windows that paragraphs open for themselves aren't included. */
  private readonly windows = new Map<string, CaptionWindowCue>();
  private currentWindow: CaptionWindowCue | null = null;
  private lastText: CaptionTextCue | null = null;
  private lastHasDuration = true;

  constructor(private readonly defaultParams: CaptionWindowParams) {
    super();
  }

  /** Forgets windows and texts, but keeps all styles and positions, because later segments may use them. */
  override reset(): void {
    this.windows.clear();
    this.currentWindow = null;
    this.lastText = null;
    this.lastHasDuration = true;
  }

  override parse(root: CaptionContent, startOffset = 0): CaptionCue[] {
    if (!(root instanceof Element)) return [];
    this.forgetBefore(startOffset - MAX_READAHEAD);
    for (const element of listChildren(root, 'head')) this.readDeclaration(element);
    const cues: CaptionCue[] = [];
    for (const element of listChildren(root, 'body')) {
      const start = startOffset + readTime(element);
      if (element.tagName === 'w') cues.push(this.readWindow(element, start));
      else if (element.tagName === 'p') cues.push(...this.readParagraph(element, start));
    }
    return cues;
  }

  /** Drops windows and texts that ended before `time`. In a live stream, they would pile up for hours. */
  private forgetBefore(time: number): void {
    this.windows.forEach((window, id) => {
      if (window.end < time) this.windows.delete(id);
      const first = window.segments.findIndex(({ end }) => end >= time);
      window.segments.splice(0, first < 0 ? window.segments.length : first);
    });
  }

  private readDeclaration(element: Element): void {
    const id = element.getAttribute('id') ?? '';
    if (element.tagName === 'pen') this.pens.set(id, this.readPen(element));
    else if (element.tagName === 'ws') this.styles.set(id, this.readStyle(element));
    else if (element.tagName === 'wp') this.positions.set(id, this.readPosition(element));
  }

  private readPen(element: Element): CaptionPenStyle {
    return readFields(element, penFields, { ...lookUp(this.pens, element, 'p') });
  }

  private readStyle(element: Element): CaptionWindowParams {
    return readFields(element, styleFields, { ...(lookUp(this.styles, element, 'ws') ?? this.defaultParams) });
  }

  private readPosition(element: Element): CaptionWindowParams {
    return readFields(element, positionFields, { ...lookUp(this.positions, element, 'wp') });
  }

  private readWindow(element: Element, start: number): CaptionWindowCue {
    const id = element.getAttribute('id') ?? makeWindowId();
    const earlier = this.windows.get(id);
    if (earlier && earlier.end > start) earlier.end = start;
    const window = this.openWindow(element, start, id, { ...this.readPosition(element), ...this.readStyle(element) });
    this.windows.set(id, window);
    return window;
  }

  private openWindow(element: Element, start: number, id: string, params: CaptionWindowParams): CaptionWindowCue {
    const duration = readDecimal(element.getAttribute('d')) || ENDLESS;
    const last = this.currentWindow;
    // If a paragraph has opened this window for itself, no more text follows in it. So the window ends with its last
    // text.
    if (last && last.end >= ENDLESS && !this.windows.has(last.id)) {
      last.end = Math.max(...last.segments.map(({ end }) => end));
    }
    this.currentWindow = new CaptionWindowCue(start, duration, 0, id, params);
    return this.currentWindow;
  }

  private openParagraphWindow(element: Element, start: number): CaptionWindowCue {
    const params = { ...this.readPosition(element), ...this.readStyle(element) };
    // All windows in the default place share their parameters: if the viewer drags one, later ones open in its new
    // place.
    return haveSameFields(params, this.defaultParams)
      ? this.openWindow(element, start, this.defaultWindowId, this.defaultParams)
      : this.openWindow(element, start, makeWindowId(), params);
  }

  private readParagraph(element: Element, start: number): CaptionCue[] {
    const windowId = element.getAttribute('w') ?? this.defaultWindowId;
    const append = element.getAttribute('a') === '1';
    if (!append) this.endLastText(windowId, start);
    const nodes = Array.from(element.childNodes).filter((node) => node instanceof Element || node instanceof Text);
    if (!nodes.length) return [];
    this.lastHasDuration = element.hasAttribute('d');

    const duration = readDecimal(element.getAttribute('d')) || DEFAULT_DURATION;
    const pen = lookUp(this.pens, element, 'p');
    const namedWindow = windowId === this.defaultWindowId ? null : (this.windows.get(windowId) ?? this.currentWindow);
    const window = namedWindow ?? this.openParagraphWindow(element, start);
    const texts = nodes.map((node, i) => {
      const word = node instanceof Element && node.tagName === 's' ? node : null;
      const delay = word ? readTime(word) : 0;
      return new CaptionTextCue(
        start + delay,
        duration - delay,
        append ? 6 : 5,
        window.id,
        node.textContent ?? '',
        append || i > 0,
        word ? lookUp(this.pens, word, 'p') : pen,
      );
    });
    window.segments.push(...texts);
    this.lastText = texts[texts.length - 1];
    return namedWindow ? texts : [window, ...texts];
  }

  /** If the last text has no duration, the next one in its window ends it. */
  private endLastText(windowId: string, time: number): void {
    const { lastText } = this;
    if (!lastText) return;
    if (!this.lastHasDuration && lastText.windowId === windowId && lastText.end > time) lastText.end = time;
    if (lastText.text === '\n') lastText.text = '';
  }
}

/** Returns the children of the last child with this name. */
function listChildren(root: Element, name: string): Element[] {
  const parent = Array.from(root.children)
    .filter(({ tagName }) => tagName === name)
    .pop();
  return Array.from(parent?.children ?? []);
}

function readTime(element: Element): number {
  return readDecimal(element.getAttribute('t')) ?? 0;
}

/**
 * Returns what this attribute of the element refers to by an id, such as a pen. Returns null if nothing has this id.
 */
function lookUp<T>(declared: ReadonlyMap<string, T>, element: Element, attribute: string): T | null {
  const id = element.getAttribute(attribute);
  return (id !== null && declared.get(id)) || null;
}

function haveSameFields(a: CaptionWindowParams, b: CaptionWindowParams): boolean {
  const keys = Object.keys(a) as (keyof CaptionWindowParams)[];
  return keys.length === Object.keys(b).length && keys.every((key) => a[key] === b[key]);
}
