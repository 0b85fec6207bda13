import { MediaFormat } from './media-format';
import { MediaUrl } from './media-url';
import { MediaUrlFallback } from './media-url-fallback';
import { ByteRange } from './segments/byte-range';
import { FragmentInfo, type FragmentStream, FragmentType } from './segments/fragment-info';
import { MediaChunk } from './segments/media-chunk';
import { SidxSegmentIndex } from './segments/sidx-index';

/** A part of a small media file for tests. A number is a single byte, and a text has one byte per character. */
export type BytePart = number | string | Uint8Array;

export function bytes(...parts: BytePart[]): Uint8Array {
  const all: number[] = [];
  for (const part of parts) {
    if (typeof part === 'number') all.push(part);
    else if (typeof part === 'string') all.push(...Array.from(part, (character) => character.charCodeAt(0)));
    else all.push(...part);
  }
  return new Uint8Array(all);
}

/** Returns the bytes of a number, the most significant one first. */
export function uint(value: number, length = 4): Uint8Array {
  const result = new Uint8Array(length);
  for (let i = length - 1, rest = value; i >= 0; i--, rest = Math.floor(rest / 256)) result[i] = rest % 256;
  return result;
}

export function uints(...values: number[]): Uint8Array {
  return bytes(...values.map((value) => uint(value >>> 0)));
}

/** Returns the bytes of an MP4 box. */
export function box(type: string, ...parts: BytePart[]): Uint8Array {
  const payload = bytes(...parts);
  return bytes(uint(payload.length + 8), type, payload);
}

/** Returns the bytes of a WebM element. Its size field has two bytes. */
export function element(id: number, ...parts: BytePart[]): Uint8Array {
  const payload = bytes(...parts);
  return bytes(uint(id, Math.ceil(id.toString(16).length / 2)), uint(0x4000 + payload.length, 2), payload);
}

export function viewOf(data: Uint8Array): DataView {
  return new DataView(data.buffer, data.byteOffset, data.length);
}

export const testUrl = () => new MediaUrl('https://r1.zuviovideo.com/videoplayback?id=1');

export function makeStream(mimeType = 'video/mp4', initData: Uint8Array | null = null): FragmentStream {
  return {
    info: new MediaFormat('137', mimeType, { byteRate: 1000 }),
    index: new SidxSegmentIndex(),
    urlFallback: new MediaUrlFallback(testUrl()),
    initData,
  };
}

/** Makes a chunk from the data, which is the first piece of a segment. */
export function makeChunk(
  stream: FragmentStream,
  data: Uint8Array,
  type = FragmentType.Media,
  mayCarryInit = false,
): MediaChunk {
  const range = new ByteRange(0, data.length - 1);
  return new MediaChunk(new FragmentInfo(type, stream, range, 0, 0, 0), data, range, null, mayCarryInit);
}
