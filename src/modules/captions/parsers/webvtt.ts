import { toTrustedHtml } from '../../../base/dom/trusted-texts';
import {
  type CaptionCue,
  type CaptionPenStyle,
  CaptionTextCue,
  CaptionWindowCue,
  type CaptionWindowParams,
  makeWindowId,
  TextAlign,
  WindowType,
} from '../windows/caption-cues';
import { type CaptionContent, CaptionParser } from './caption-parser';
import { TAG_STYLES } from './text-element';

const STAMP = '(?:\\d+:)?[0-5]\\d:[0-5]\\d\\.\\d{3}';
const TIMING_LINE = /* @__PURE__ */ new RegExp(`^[ \\t]*(${STAMP})[ \\t]*-->[ \\t]*(${STAMP})(?!\\d)(.*)\\n`);
/**
 * A block ends at an empty line. It also ends at the next cue's timing line, as some tools leave out the empty line.
 */
const BLOCK_END = /\n{2,}|\n(?=[ \t]*\d+:.*-->)/;
/** "<00:02.000>", "<b>", "</c>" and "<v Roger>": a time, or a slash and a name. Any other "<" is text. */
const TAG = /* @__PURE__ */ new RegExp(`<(?:(${STAMP})|(/?)([a-zA-Z]+)(?![a-zA-Z])[^<>]*)>`);
const INLINE_STAMP = /* @__PURE__ */ new RegExp(`<${STAMP}>`);
/** Matches all control characters except line feeds. */
const CONTROL_CHARACTERS = /[^\n -\uffff]/g;
/** Matches positions such as "10%,end". */
const PLACE = /^(\d+)(?:\.\d*)?(%?)(?:,(.*))?$/;

/**
 * The words in a cue's settings, and the part of the text box that each stands for: from 0 (left or top) to 2 (right or
 * bottom).
 */
const TEXT_COLUMNS: ReadonlyMap<string, number> = /* @__PURE__ */ new Map([
  ['start', 0],
  ['middle', 1],
  ['end', 2],
]);
const POSITION_COLUMNS: ReadonlyMap<string, number> = /* @__PURE__ */ new Map([
  ['line-left', 0],
  ['center', 1],
  ['line-right', 2],
]);
const LINE_ROWS: ReadonlyMap<string, number> = /* @__PURE__ */ new Map([
  ['center', 1],
  ['end', 2],
]);
const ALIGNMENTS = [TextAlign.Left, TextAlign.Center, TextAlign.Right];

/** Reads WebVTT files. Each cue gets a window of its own, in which the words may appear one by one. */
export class WebVttParser extends CaptionParser {
  constructor(private readonly windowParams: CaptionWindowParams) {
    super();
  }

  override parse(text: CaptionContent, startOffset = 0): CaptionCue[] {
    if (typeof text !== 'string') return [];
    // Two line feeds are added, so that the last block ends like the others.
    const [, ...blocks] = `${text.replace(/\r\n?/g, '\n')}\n\n`.split(BLOCK_END);
    const cues: CaptionCue[] = [];
    for (const block of blocks) cues.push(...readBlock(block, startOffset, this.windowParams));
    decodeReferences(cues);
    return cues;
  }
}

/**
 * Reads the cue of one block. Returns no cues for a block without a timing line, such as a comment or a style sheet.
 */
function readBlock(block: string, startOffset: number, windowParams: CaptionWindowParams): CaptionCue[] {
  const [line, startStamp, endStamp, settings] = TIMING_LINE.exec(block) ?? [];
  if (line === undefined) return [];
  const start = readStamp(startStamp);
  const end = readStamp(endStamp);
  if (end <= start) return [];
  const text = block.slice(line.length).replace(/\t/g, ' ').replace(CONTROL_CHARACTERS, '');
  const hasStamps = INLINE_STAMP.test(text);
  const priority = hasStamps ? 6 : 5;
  const window = new CaptionWindowCue(start + startOffset, end - start, priority, makeWindowId(), {
    ...windowParams,
    ...readSettings(settings),
    ...(hasStamps ? { columnCount: 32 } : { windowType: WindowType.Plain }),
  });
  window.segments.push(
    ...splitWords(text, start, end).map(
      ({ words, time, penStyle }, i) =>
        new CaptionTextCue(time + startOffset, end - time, priority, window.id, words, i > 0, penStyle),
    ),
  );
  return [window, ...window.segments];
}

interface Words {
  words: string;
  time: number;
  penStyle: CaptionPenStyle | null;
}

/** Splits the text at its tags. Each piece has the time and the style that the tags before it set. */
function splitWords(text: string, start: number, end: number): Words[] {
  const result: Words[] = [];
  /** The number of open tags, by their names. */
  const openTags = new Map<string, number>();
  let time = start;
  const pieces = text.split(TAG);
  for (let i = 0; i < pieces.length; i += 4) {
    const [words, stamp, slash, name] = pieces.slice(i, i + 4);
    if (words) result.push({ words, time, penStyle: getPenStyle(openTags) });
    // A time after the cue's end is ignored, so that its words show with those before them.
    if (stamp) time = readStamp(stamp) < end ? readStamp(stamp) : time;
    else if (name) openTags.set(name, Math.max((openTags.get(name) ?? 0) + (slash ? -1 : 1), 0));
  }
  return result;
}

function getPenStyle(openTags: ReadonlyMap<string, number>): CaptionPenStyle | null {
  const style: CaptionPenStyle = {};
  for (const [name, look] of Array.from(TAG_STYLES)) if (openTags.get(name)) Object.assign(style, look);
  return Object.keys(style).length ? style : null;
}

/** Replaces references such as "&nbsp;" by their characters, as in a page. A bare "&" stays. */
function decodeReferences(cues: readonly CaptionCue[]): void {
  const found = cues.filter(
    (cue) => cue instanceof CaptionTextCue && String(cue.text).includes('&'),
  ) as CaptionTextCue[];
  if (!found.length) return;
  // Uses one document for the whole file, because creating one takes as long as parsing thousands of words.
  const markup = found.map(({ text }) => `<p>${String(text).replace(/</g, '&lt;')}`).join('');
  const paragraphs = new DOMParser().parseFromString(toTrustedHtml(markup), 'text/html').querySelectorAll('p');
  found.forEach((cue, i) => {
    cue.text = paragraphs[i]?.textContent ?? cue.text;
  });
}

/** Converts a time such as "00:02.000" to milliseconds. */
function readStamp(stamp: string): number {
  return Math.round(1000 * stamp.split(':').reduce((time, field) => 60 * time + Number(field), 0));
}

function readSettings(text: string): CaptionWindowParams {
  const settings = new Map(text.split(' ').map((setting) => setting.split(':', 2) as [string, string]));
  const get = (name: string) => settings.get(name) ?? '';
  const textColumn = TEXT_COLUMNS.get(get('align')) ?? 1;
  const [, vertical, unit, lineAlign] = PLACE.exec(get('line')) ?? [];
  const [, horizontal, , positionAlign] = PLACE.exec(get('position')) ?? [];
  // If "line" is a line number instead of a percentage, it is ignored: the text stands at the bottom.
  const row = unit ? (LINE_ROWS.get(lineAlign) ?? 0) : 2;
  const column = POSITION_COLUMNS.get(positionAlign) ?? textColumn;
  return {
    textAlign: ALIGNMENTS[textColumn],
    anchorVertical: unit ? Number(vertical) : 100,
    anchorHorizontal: horizontal ? Number(horizontal) : 50 * textColumn,
    anchorPoint: 3 * row + column,
    hasOwnPlace: Boolean(unit),
  };
}
