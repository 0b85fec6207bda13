import {
  type CaptionCue,
  CaptionTextCue,
  CaptionWindowCue,
  type CaptionWindowParams,
  makeWindowId,
  TextAlign,
  WindowType,
} from '../windows/caption-cues';
import { type CaptionContent, CaptionParser } from './caption-parser';
import { getTagStyle, splitMarkup } from './text-element';

const STAMP = '((?:\\d\\d:)?\\d\\d:\\d\\d\\.\\d{3})';
const TIMING_LINE = /* @__PURE__ */ new RegExp(`^${STAMP}[ \\t]+-->[ \\t]+${STAMP}[ \\t]*(.*)\\n`, 'm');
const INLINE_STAMP = /* @__PURE__ */ new RegExp(`<${STAMP}>`);
/** All but line feeds. */
const CONTROL_CHARACTERS = /[^\n -\uffff]/g;
/** "10%,end" */
const PLACE = /^(\d+)(?:\.\d*)?(%?)(?:,(.*))?$/;

/** Where the words of the settings stand in the grid of anchor points: rows and columns from 0 to 2. */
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

/** Gives each cue a window of its own. Its words may come one by one. */
export class WebVttParser extends CaptionParser {
  override parse(text: CaptionContent, startOffset = 0): CaptionCue[] {
    if (typeof text !== 'string') return [];
    const [, ...blocks] = text
      .replace(/\r\n?/g, '\n')
      .replace(/\n+$/, '')
      .split(/\n{2,}/);
    const cues: CaptionCue[] = [];
    for (const block of blocks) cues.push(...readBlock(block, startOffset));
    return cues;
  }
}

/** Blocks without a timing line are style sheets, regions and the like. */
function readBlock(block: string, startOffset: number): CaptionCue[] {
  const timing = block.startsWith('NOTE') ? null : TIMING_LINE.exec(block);
  if (!timing) return [];
  const [line, startStamp, endStamp, settings] = timing;
  const start = readStamp(startStamp) + startOffset;
  const end = readStamp(endStamp) + startOffset;
  // Texts, with a time stamp between each two.
  const pieces = block
    .slice(timing.index + line.length)
    .replace(CONTROL_CHARACTERS, '')
    .split(INLINE_STAMP);
  const hasStamps = pieces.length > 1;
  const priority = hasStamps ? 6 : 5;
  const window = new CaptionWindowCue(start, end - start, priority, makeWindowId(), {
    ...readSettings(settings),
    ...(hasStamps ? { columnCount: 32 } : { windowType: WindowType.Plain }),
  });
  for (let i = 0, time = start; i < pieces.length; i += 2) {
    if (i > 0) time = readStamp(pieces[i - 1]) + startOffset;
    for (const { text, penStyle } of splitMarkup(pieces[i], getTagStyle)) {
      const append = window.segments.length > 0;
      window.segments.push(new CaptionTextCue(time, end - time, priority, window.id, text, append, penStyle));
    }
  }
  return [window, ...window.segments];
}

/** Milliseconds. */
function readStamp(stamp: string): number {
  return Math.round(1000 * stamp.split(':').reduce((time, field) => 60 * time + Number(field), 0));
}

function readSettings(text: string): CaptionWindowParams {
  const settings = new Map(text.split(' ').map((setting) => setting.split(':', 2) as [string, string]));
  const get = (name: string) => settings.get(name) ?? '';
  const textColumn = TEXT_COLUMNS.get(get('align')) ?? 1;
  const [, vertical, unit, lineAlign] = PLACE.exec(get('line')) ?? [];
  const [, horizontal, , positionAlign] = PLACE.exec(get('position')) ?? [];
  // Lines that are counted instead of measured say nothing here.
  const row = unit ? (LINE_ROWS.get(lineAlign) ?? 0) : 2;
  const column = POSITION_COLUMNS.get(positionAlign) ?? textColumn;
  return {
    textAlign: ALIGNMENTS[textColumn],
    anchorVertical: unit ? Number(vertical) : 100,
    anchorHorizontal: horizontal ? Number(horizontal) : 50 * textColumn,
    anchorPoint: 3 * row + column,
  };
}
