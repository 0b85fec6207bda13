import { parseValidXml } from '../../../base/dom/xml-documents';
import { logError } from '../../../base/logging/error-log';
import type { CaptionTrack } from '../../../media/language-tracks';
import { findMp4Box } from '../../../media/mp4/box-reader';
import { Mp4BoxType } from '../../../media/mp4/box-types';
import { toDataView } from '../../../media/untrusted-data';
import type { CaptionCue, CaptionWindowParams } from '../windows/caption-cues';
import type { CaptionContent, CaptionParser } from './caption-parser';
import { Format1Parser } from './format-1';
import { Format2Parser } from './format-2';
import { Format3Parser } from './format-3';
import { isRawCaptionData, RawCaptionParser } from './raw-captions';
import { WebVttParser } from './webvtt';

/** Matches language tags whose language or script is written from right to left. */
const RIGHT_TO_LEFT = /(?:^(?:ar|ckb|dv|he|iw|fa|nqo|ps|sd|ug|ur|yi)|[-_](?:arab|hebr|thaa|nkoo|tfng))(?![^-_])/i;
/** Matches language tags that name a script from left to right, such as "ur-Latn". */
const OTHER_SCRIPT = /[-_](?:latn|cyrl)(?![^-_])/i;

/**
 * Reads a file, or a segment of a stream, with the track's parser. The track's first content chooses that parser.
 * `startOffset` is the start of the segment. `timeBase` is the time in line-21 data at which the video starts. Both are
 * in milliseconds. Unreadable content gives no cues.
 */
export function parseCaptionContent(
  holder: { parser: CaptionParser | null },
  data: string | Uint8Array,
  track: CaptionTrack,
  startOffset = 0,
  timeBase = 0,
): CaptionCue[] {
  const { parser } = holder;
  try {
    const content = typeof data === 'string' ? readText(data) : readBytes(data);
    if (!content) return [];
    holder.parser ??= createParser(content, track, timeBase);
    return holder.parser.parse(content, startOffset);
  } catch (error) {
    logError(error);
    // If the track's first content fails, the next content chooses a parser again. A line-21 parser is always replaced:
    // after an error, its decoder would show old text at wrong times.
    if (!parser || parser instanceof RawCaptionParser) holder.parser = null;
    return [];
  }
}

function readText(text: string): CaptionContent | undefined {
  return text.startsWith('WEBVTT') ? text : parseValidXml(text)?.documentElement;
}

/**
 * Returns the text or the line-21 data of a segment. Text is always in an MP4 box, but line-21 data may come without
 * one.
 */
function readBytes(bytes: Uint8Array): CaptionContent | undefined {
  const view = toDataView(bytes);
  const box = findMp4Box(view, Mp4BoxType.mdat);
  const payload = box ? toDataView(bytes.subarray(box.dataOffset, box.offset + box.size)) : view;
  if (isRawCaptionData(payload)) return payload;
  return box ? readText(new TextDecoder().decode(payload)) : undefined;
}

function createParser(content: CaptionContent, track: CaptionTrack, timeBase: number): CaptionParser {
  if (typeof content === 'string') return new WebVttParser(getWindowParams(track));
  if (content instanceof DataView) return new RawCaptionParser(timeBase, track);
  if (content.tagName !== 'timedtext') return new Format1Parser(getWindowParams(track));
  const format = Number.parseInt(content.getAttribute('format') ?? '', 10);
  return format === 3 ? new Format3Parser(getWindowParams(track)) : new Format2Parser(getWindowParams(track));
}

function getWindowParams({ effectiveLanguageCode: lang }: CaptionTrack): CaptionWindowParams {
  const isRightToLeft = RIGHT_TO_LEFT.test(lang) && !OTHER_SCRIPT.test(lang);
  return { ...(lang && { lang }), ...(isRightToLeft && { printDirection: 1 }) };
}
