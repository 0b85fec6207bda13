/*
 * Turns `window` and `text` elements into cues in document order. The map of windows carries over
 * from one content to the next, so a text may name a window that an earlier content declared.
 * `readWindow` updates the map and `readTexts` checks it at that moment, so a text that comes
 * before its window is dropped. After `reset`, the next `parse` hands out the windows still in the
 * map before it reads on.
 */
import {
  type CaptionCue,
  type CaptionPenStyle,
  CaptionWindowCue,
  type CaptionWindowParams,
  createWindowCue,
  ENDLESS,
  makeWindowId,
} from '../windows/caption-cues';
import {
  convert,
  type FieldTable,
  readAnchorPoint,
  readColor,
  readCount,
  readFields,
  readInteger,
  readSeconds,
} from './attributes';
import { type CaptionContent, CaptionParser } from './caption-parser';
import { readTextElement } from './text-element';

const windowFields: FieldTable<CaptionWindowParams> = [
  ['rc', 'rowCount', readCount],
  ['cc', 'columnCount', readCount],
  ['ap', 'anchorPoint', readAnchorPoint],
  ['ah', 'anchorHorizontal', readInteger],
  ['av', 'anchorVertical', readInteger],
  ['vs', 'isVisible', (text) => text !== '' || undefined],
  ['ju', 'textAlign', readInteger],
  ['pd', 'printDirection', (text) => readInteger(text) && 1],
  ['sd', 'scrollDirection', readInteger],
];

const penFields: FieldTable<CaptionPenStyle> = [
  ['bc', 'background', readColor],
  ['bo', 'backgroundOpacity', convert(readInteger, (percent) => percent / 100)],
  ['fc', 'color', readColor],
];

/** Reads timed texts in named windows. A window replaces an earlier one of the same name. */
export class Format2Parser extends CaptionParser {
  private defaultWindow: CaptionWindowCue | null = null;
  /** The latest window of each name. */
  private readonly windows = new Map<string, CaptionWindowCue>();
  private hasHandedOutWindows = false;

  constructor(private readonly defaultParams: CaptionWindowParams) {
    super();
  }

  /**
   * Makes the next content add all windows again, because the player has dropped their cues after an interruption such
   * as a seek.
   */
  override reset(): void {
    this.hasHandedOutWindows = false;
  }

  override parse(root: CaptionContent): CaptionCue[] {
    if (!(root instanceof Element)) return [];
    const cues: CaptionCue[] = [];
    if (!this.defaultWindow) {
      // The copy gives the default window parameters of its own, so a change to them doesn't reach
      // `defaultParams`, which `readWindow` falls back on.
      this.defaultWindow = createWindowCue({ ...this.defaultParams });
      this.windows.set(this.defaultWindow.id, this.defaultWindow);
    }
    // This must come before the loop. `readWindow` returns its window itself, so a later hand-out
    // would add the new windows twice.
    if (!this.hasHandedOutWindows) cues.push(...Array.from(this.windows.values()));
    this.hasHandedOutWindows = true;
    for (const element of Array.from(root.children)) {
      if (element.tagName === 'window') cues.push(...this.readWindow(element));
      else if (element.tagName === 'text') cues.push(...this.readTexts(element, this.defaultWindow.id));
    }
    return cues;
  }

  private readTexts(element: Element, defaultWindowId: string): CaptionCue[] {
    return readTextElement(element, defaultWindowId).filter(({ windowId }) => this.windows.has(windowId));
  }

  private readWindow(element: Element): CaptionWindowCue[] {
    const id = element.getAttribute('id') || makeWindowId();
    const start = readSeconds(element.getAttribute('start')) ?? readInteger(element.getAttribute('t'));
    const operation = element.getAttribute('op');
    const earlier = this.windows.get(id);
    // The name is freed first. So after a kill or an element without a time, texts that name this
    // window are dropped.
    this.windows.delete(id);
    if (start === undefined) return [];
    // An earlier window from 0 to 1000 ends at 600 if the new one starts then. If the new one
    // starts at 2000, the earlier one keeps its end and passes on no parameters.
    const predecessor = earlier && earlier.end >= start ? earlier : undefined;
    if (predecessor) predecessor.end = start;
    if (operation === 'kill') return [];

    const inherited: CaptionWindowParams = (operation !== 'define' && predecessor?.params) || this.defaultParams;
    // A duration of 0 counts as none, so `dur` is tried next, and then the window has no end.
    const duration = readInteger(element.getAttribute('d')) || readSeconds(element.getAttribute('dur')) || ENDLESS;
    const window = new CaptionWindowCue(start, duration, 0, id, {
      ...readFields(element, windowFields, { ...inherited }),
      penStyle: readFields(element, penFields, { ...inherited.penStyle }),
    });
    this.windows.set(id, window);
    return [window];
  }
}
