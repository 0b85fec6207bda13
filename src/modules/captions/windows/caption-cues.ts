import { AFTER_MEDIA_END, CueRange } from '../../../player/cues/cue-range';

export const CAPTION_NAMESPACE = 'captions';

/** Duration of cues that have no end of their own. No playback lasts that long. */
export const ENDLESS = AFTER_MEDIA_END;

export enum TextAlign {
  Left,
  Right,
  Center,
}

export enum WindowType {
  Plain,
  /** All words have their places from the start, and appear one by one. */
  PaintOn,
  /** New lines push the old ones up. */
  RollUp,
}

/** How text looks. Colours are "#rgb" or "#rrggbb", opacities 0 to 1. */
export interface CaptionPenStyle {
  background?: string;
  backgroundOpacity?: number;
  color?: string;
  textOpacity?: number;
  /** The edge of the characters: 0 none, 1 raised, 2 depressed, 3 outline, 4 drop shadow. */
  charEdgeStyle?: number;
  edgeColor?: string;
  /** The number of a font family, from 0 to 7. */
  fontFamily?: number;
  /** How much larger the text is than normal. Each step is a quarter of the normal size. */
  fontSizeIncrement?: number;
  /** The height of the text in its line: 0 subscript, 1 normal, 2 superscript. */
  offset?: number;
  bold?: boolean;
  italic?: boolean;
  underline?: boolean;
  /** The text takes up its space, but isn't visible. */
  invisible?: boolean;
}

/** The place and the look of a window. If a field is missing, the viewer's settings or the defaults apply. */
export interface CaptionWindowParams {
  /** The point of the window that is put at the anchor position, from 0 (top left) to 8 (bottom right), row by row. */
  anchorPoint?: number;
  /** The anchor position in percent of the player's width and height, without the margins. */
  anchorHorizontal?: number;
  anchorVertical?: number;
  /**
   * Whether the window stays in its place even if others are there. By default it does if it has an `anchorVertical`.
   */
  hasOwnPlace?: boolean;
  rowCount?: number;
  columnCount?: number;
  windowType?: WindowType;
  /** If there is no `windowType`, any number but 0 makes the window roll up. */
  scrollDirection?: number;
  /** 1 for text from right to left. */
  printDirection?: number;
  textAlign?: TextAlign;
  windowColor?: string;
  windowOpacity?: number;
  isVisible?: boolean;
  lang?: string;
  penStyle?: CaptionPenStyle;
}

/** A piece of text, and the time for which it shows in its window. */
export class CaptionTextCue extends CueRange {
  constructor(
    start: number,
    duration: number,
    priority: number,
    /** Id of the window cue that the text belongs to. */
    readonly windowId: string,
    /** May have line breaks. An element is put into the line like a character. */
    public text: string | Element,
    /** Whether the text continues the current line, instead of starting a new one. */
    readonly append = false,
    readonly penStyle: CaptionPenStyle | null = null,
  ) {
    super(start, start + duration, { priority, namespace: CAPTION_NAMESPACE });
  }
}

/** A place for text. It shows only while there is text for it. */
export class CaptionWindowCue extends CueRange {
  /** The window's texts, if the file lists them in advance. */
  readonly segments: CaptionTextCue[] = [];

  constructor(
    start: number,
    duration: number,
    priority: number,
    id: string,
    readonly params: CaptionWindowParams,
  ) {
    super(start, start + duration, { priority, id, namespace: CAPTION_NAMESPACE });
  }
}

export type CaptionCue = CaptionTextCue | CaptionWindowCue;

let lastId = 0;

/** Returns an id for a window that has none in its file. */
export function makeWindowId(): string {
  return `_${++lastId}`;
}

/** Returns a window that is there for the whole video. */
export function createWindowCue(params: CaptionWindowParams = {}): CaptionWindowCue {
  return new CaptionWindowCue(0, ENDLESS, 0, makeWindowId(), params);
}

export function isColorText(text: unknown): text is string {
  return typeof text === 'string' && /^#([\da-f]{3}){1,2}$/i.test(text);
}
