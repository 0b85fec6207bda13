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
import { readXml } from './text-element';
import { WebVttParser } from './webvtt';

/** Tags of languages, or of scripts, that run from right to left, unless they are written in another script. */
const RIGHT_TO_LEFT =
  /(?:^(?:ar|ckb|dv|he|iw|fa|nqo|ps|sd|ug|ur|yi)|[-_](?:arab|hebr|thaa|nkoo|tfng))(?![^-_])(?!.*[-_](?:latn|cyrl)(?![^-_]))/i;

/**
 * Reads a file, or a piece of a stream, with the track's parser, which the first content chooses. `startOffset` is where
 * the piece starts, `timeBase` what line-21 data counts from, both in milliseconds. What nobody can read gives no cues.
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
    // The next content chooses again. A decoder that lost its way would show old text at wrong times.
    if (!parser || parser instanceof RawCaptionParser) holder.parser = null;
    return [];
  }
}

function readText(text: string): CaptionContent | undefined {
  return text.startsWith('WEBVTT') ? text : readXml(text);
}

/** Segments wrap text or line-21 data in MP4; the latter comes by itself, too. */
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
  return { ...(lang && { lang }), ...(RIGHT_TO_LEFT.test(lang) && { printDirection: 1 }) };
}
