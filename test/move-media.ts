import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';

/**
 * Describes a fault in a media file: from this segment on, all media comes this many seconds later than the file's
 * index says.
 */
export interface Move {
  fromSegment: number;
  seconds: number;
}

/**
 * Copies the sample clip to `folder`. The files named in `moves` get wrong times and an open end. All others are links
 * to the sample.
 */
export function copyClip(mediaDir: string, folder: string, moves: Record<string, Move[]>): void {
  mkdirSync(folder, { recursive: true });
  for (const file of readdirSync(mediaDir)) {
    const source = path.join(mediaDir, file);
    if (!moves[file]) {
      symlinkSync(source, path.join(folder, file));
      continue;
    }
    const data = readFileSync(source);
    for (const move of moves[file]) (data.includes('ftyp') ? moveMp4 : moveWebm)(data, move);
    writeFileSync(path.join(folder, file), leaveEndOpen(data));
  }
}

/** Hides where the last segment ends, as many encoders do: adds another box (MP4), or makes the size unknown (WebM). */
function leaveEndOpen(data: Buffer): Buffer {
  if (data.includes('ftyp')) return Buffer.concat([data, Buffer.from('\0\0\0\x08mfra')]);
  const size = data.indexOf(Buffer.from('18538067', 'hex')) + 4;
  return data.fill(0xff, size + 1, size + 8);
}

/** Writes the changed file sizes into formats.json, where the service reads them. */
export function declareLengths(folder: string): void {
  const file = path.join(folder, 'formats.json');
  const clip = JSON.parse(readFileSync(file, 'utf8'));
  for (const format of clip.adaptive) format.clen = statSync(path.join(folder, format.file)).size;
  rmSync(file);
  writeFileSync(file, JSON.stringify(clip));
}

function moveMp4(data: Buffer, { fromSegment, seconds }: Move): void {
  const timescale = data.readUInt32BE(data.indexOf('sidx') + 12);
  const times = findAll(data, 'tfdt').slice(fromSegment);
  for (const at of times) data.writeBigUInt64BE(data.readBigUInt64BE(at + 8) + BigInt(seconds * timescale), at + 8);
}

/** Makes a file begin `seconds` late and end after `segments` segments. Changes the file's index accordingly. */
export function shortenMp4(file: string, seconds: number, segments: number): void {
  const data = readFileSync(file);
  moveMp4(data, { fromSegment: 0, seconds });
  const index = data.indexOf('sidx');
  data.writeBigUInt64BE(BigInt(seconds * data.readUInt32BE(index + 12)), index + 16);
  data.writeUInt16BE(segments, index + 34);
  // Replaces the file, because it is a link to the sample, which must not change.
  rmSync(file);
  writeFileSync(file, data.subarray(0, findAll(data, 'moof')[segments]! - 4));
}

/**
 * Changes the times in a WebM file. Each block has a time in milliseconds, which counts from the start of its cluster.
 */
function moveWebm(data: Buffer, { fromSegment, seconds }: Move): void {
  for (const cluster of findAll(data, Buffer.from('1f43b675', 'hex')).slice(fromSegment)) {
    const { start, end } = readElement(data, cluster + 3);
    for (let at = start; at < end; at = readElement(data, at).end) {
      // If the element is a group (0xa0), the block is the first element in it.
      const block = data[at] === 0xa0 ? readElement(data, at).start : at;
      const time = readElement(data, block).start + 1;
      if ([0xa1, 0xa3].includes(data[block]!)) data.writeInt16BE(data.readInt16BE(time) + 1000 * seconds, time);
    }
  }
}

/** Returns where an element's content starts and ends. `at` is the last byte of the element's id. */
function readElement(data: Buffer, at: number): { start: number; end: number } {
  const sizeBytes = Math.clz32(data[at + 1]!) - 23;
  const start = at + 1 + sizeBytes;
  return { start, end: start + data.readUIntBE(at + 1, sizeBytes) - 2 ** (7 * sizeBytes) };
}

function findAll(data: Buffer, mark: string | Buffer): number[] {
  const found: number[] = [];
  for (let at = data.indexOf(mark); at >= 0; at = data.indexOf(mark, at + 4)) found.push(at);
  return found;
}
