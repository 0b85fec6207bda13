import type { AdaptiveFormat } from '../catalogue';
import { MadeFile, sum } from './made-file';
import { box } from './mp4-file';
import { element, ids, makeCues } from './webm-file';

/** Size of a minute of sound on real services. */
const SOUND_BYTES = 930_000;
/** Sizes in the index of an MP4 file. */
const INDEX_HEADER_BYTES = 40;
const INDEX_ENTRY_BYTES = 12;
/** Size of the id and length of a WebM file's outermost element. */
const SEGMENT_HEADER_BYTES = 12;

/** Makes the clip's sound as large as on real services. Adds bytes after each segment, which browsers skip. */
export function growSound(data: Buffer, { type, index, clen }: AdaptiveFormat): MadeFile {
  const [indexStart, indexEnd] = index.split('-').map(Number) as [number, number];
  const init = Buffer.from(data.subarray(0, indexStart));
  const oldIndex = Buffer.from(data.subarray(indexStart, indexEnd + 1));
  const media = data.subarray(indexEnd + 1);
  const pad = (segment: Buffer) => Buffer.alloc(Math.round(segment.length * (SOUND_BYTES / clen - 1)));
  return type.includes('/mp4') ? growMp4(init, oldIndex, media, pad) : growWebm(init, media, pad);
}

function growMp4(init: Buffer, index: Buffer, media: Buffer, pad: (segment: Buffer) => Buffer): MadeFile {
  const segments: Buffer[] = [];
  let start = 0;
  for (let entry = INDEX_HEADER_BYTES; entry < index.length; entry += INDEX_ENTRY_BYTES) {
    const end = start + index.readUInt32BE(entry);
    const segment = media.subarray(start, end);
    const grown = Buffer.concat([segment, box('free', pad(segment))]);
    index.writeUInt32BE(grown.length, entry);
    segments.push(grown);
    start = end;
  }
  return toFile(init, index, segments);
}

function growWebm(init: Buffer, media: Buffer, pad: (segment: Buffer) => Buffer): MadeFile {
  const id = Buffer.from(ids.cluster.toString(16), 'hex');
  const segments: Buffer[] = [];
  for (let start = 0; start < media.length; ) {
    const next = media.indexOf(id, start + 1);
    const segment = media.subarray(start, next < 0 ? undefined : next);
    segments.push(Buffer.concat([segment, element(ids.void, pad(segment))]));
    start += segment.length;
  }
  const header = init.indexOf(Buffer.from(ids.segment.toString(16), 'hex'));
  const contentStart = header + SEGMENT_HEADER_BYTES;
  const times = segments.map(readClusterTime);
  const sizes = segments.map(({ length }) => length);
  const cues = makeCues(times, sizes, init.length - contentStart);
  init.writeUIntBE(init.length - contentStart + cues.length + sum(sizes), contentStart - 6, 6);
  return toFile(init, cues, segments);
}

/** Reads the first element of a cluster, which is its time. */
function readClusterTime(cluster: Buffer): number {
  const sizeBytes = Math.clz32(cluster[4]!) - 23;
  const time = 4 + sizeBytes;
  return cluster.readUIntBE(time + 2, cluster[time + 1]! - 0x80);
}

function toFile(init: Buffer, index: Buffer, segments: Buffer[]): MadeFile {
  const sizes = segments.map(({ length }) => length);
  return new MadeFile(init, index, sizes, (i) => segments[i]!);
}
