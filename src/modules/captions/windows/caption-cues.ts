import { AFTER_MEDIA_END, CueRange } from '../../../player/cues/cue-range';

export const CAPTION_NAMESPACE = 'captions';

/** Longer than any playback. */
export const ENDLESS = AFTER_MEDIA_END;

export enum TextAlign {
  Left,
  Right,
  Center,
}

export enum WindowType {
  Plain,
  /** All words have their places from the start and show one by one. */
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
  /** 0 none, 1 raised, 2 depressed, 3 outline, 4 drop shadow. */
  charEdgeStyle?: number;
  edgeColor?: string;
  /** 0 to 7. */
  fontFamily?: number;
  /** Each step is a quarter of the normal size. */
  fontSizeIncrement?: number;
  /** 0 subscript, 1 normal, 2 superscript. */
  offset?: number;
  bold?: boolean;
  italic?: boolean;
  underline?: boolean;
  /** Takes its place without being shown. */
  invisible?: boolean;
}

/** Where and how a window shows. A field that is absent is left to the layers below. */
export interface CaptionWindowParams {
  /** The window's point that stands at the anchor position: column + 3 * row, from the top left. */
  anchorPoint?: number;
  /** Percent of the player's width and height, less a margin. */
  anchorHorizontal?: number;
  anchorVertical?: number;
  /** The window stays where it is, whatever else stands there. Absent: if it has an `anchorVertical`. */
  hasOwnPlace?: boolean;
  rowCount?: number;
  columnCount?: number;
  windowType?: WindowType;
  /** Any but 0 makes a window that rolls up, unless a type is set. */
  scrollDirection?: number;
  /** 1 right to left. */
  printDirection?: number;
  textAlign?: TextAlign;
  windowColor?: string;
  windowOpacity?: number;
  isVisible?: boolean;
  lang?: string;
  penStyle?: CaptionPenStyle;
}

/** A piece of text, and how long it stands in its window. */
export class CaptionTextCue extends CueRange {
  constructor(
    start: number,
    duration: number,
    priority: number,
    /** Of the window cue that the text belongs to. */
    readonly windowId: string,
    /** May hold line breaks. An element stands in the line like a character. */
    public text: string | Element,
    /** Goes on in the current line instead of starting one. */
    readonly append = false,
    readonly penStyle: CaptionPenStyle | null = null,
  ) {
    super(start, start + duration, { priority, namespace: CAPTION_NAMESPACE });
  }
}

/** A place for text. It shows only while there is text for it. */
export class CaptionWindowCue extends CueRange {
  /** Texts that the window will hold, where the file tells beforehand. */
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

/** An id for a window that has none of its own. */
export function makeWindowId(): string {
  return `_${++lastId}`;
}

/** A window for all times. */
export function createWindowCue(params: CaptionWindowParams = {}): CaptionWindowCue {
  return new CaptionWindowCue(0, ENDLESS, 0, makeWindowId(), params);
}

export function isColorText(text: unknown): text is string {
  return typeof text === 'string' && /^#([\da-f]{3}){1,2}$/i.test(text);
}
