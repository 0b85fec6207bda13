import { readUntrusted, toDataView } from '../untrusted-data';
import { Mp4BoxType } from './box-types';

const CONTAINERS: readonly number[] = [
  Mp4BoxType.moof,
  Mp4BoxType.moov,
  Mp4BoxType.mvex,
  Mp4BoxType.mdia,
  Mp4BoxType.minf,
  Mp4BoxType.stbl,
  Mp4BoxType.traf,
  Mp4BoxType.trak,
];

/** Valid box types that don't consist of four lower-case letters. */
const MIXED_TYPES: readonly number[] = [Mp4BoxType.avc1, Mp4BoxType.avcC, Mp4BoxType.sv3d, Mp4BoxType.st3d];

const HEADER_SIZE = 8;

/** One box of an MP4 file, inside a view, with a position for reading. Reading outside the view throws a RangeError. */
export class Mp4Box {
  /** Where the next value is read, in bytes from `offset` on. */
  cursor: number;
  /** Where the box's content starts in the view, after its header. */
  readonly dataOffset: number;

  /** `isHeaderless` means that the header has already been read, and `offset` is the start of the content. */
  constructor(
    readonly data: DataView,
    readonly offset: number,
    readonly size: number,
    readonly type: number,
    readonly isHeaderless = false,
  ) {
    this.cursor = isHeaderless ? 0 : HEADER_SIZE;
    this.dataOffset = offset + this.cursor;
  }

  readUint8(): number {
    return this.data.getUint8(this.advance(1));
  }

  readInt32(): number {
    return this.data.getInt32(this.advance(4));
  }

  readUint32(): number {
    return this.data.getUint32(this.advance(4));
  }

  readUint64(): number {
    return this.readUint32() * 2 ** 32 + this.readUint32();
  }

  readCString(): string {
    let text = '';
    for (let byte = this.readUint8(); byte; byte = this.readUint8()) text += String.fromCharCode(byte);
    return text;
  }

  skip(byteCount: number): void {
    this.cursor += byteCount;
  }

  private advance(byteCount: number): number {
    const position = this.offset + this.cursor;
    this.cursor += byteCount;
    return position;
  }
}

function isLowerCaseType(type: number): boolean {
  for (let shift = 0; shift < 32; shift += 8) {
    const character = (type >>> shift) & 0xff;
    if (character < 0x61 || character > 0x7a) return false;
  }
  return true;
}

/**
 * Whether a complete box with a valid type begins at `offset`. False for boxes with the special sizes 0 (to the end)
 * and 1 (64 bits).
 */
export function isValidBoxAt(view: DataView, offset: number): boolean {
  const available = view.byteLength - offset;
  if (available < HEADER_SIZE) return false;
  const size = view.getUint32(offset);
  if (size < HEADER_SIZE || size > available) return false;
  const type = view.getUint32(offset + 4);
  return isLowerCaseType(type) || MIXED_TYPES.includes(type);
}

export function readBoxAt(view: DataView, offset: number): Mp4Box {
  return new Mp4Box(view, offset, view.getUint32(offset), view.getUint32(offset + 4));
}

/** Returns the first box of this type in a row of boxes that begins at `start`. Null if there is none. */
export function findSiblingBox(view: DataView, start: number, type: number, end = view.byteLength): Mp4Box | null {
  let offset = start;
  while (offset < end && isValidBoxAt(view, offset)) {
    if (view.getUint32(offset + 4) === type) return readBoxAt(view, offset);
    offset += view.getUint32(offset);
  }
  return null;
}

export function findChildBox(parent: Mp4Box, type: number, payloadOffset = 0): Mp4Box | null {
  return findSiblingBox(parent.data, parent.dataOffset + payloadOffset, type, parent.offset + parent.size);
}

/**
 * Calls `visit` for each box, and then for the boxes inside it. Stops when `visit` returns true, or at an invalid box.
 */
function walkMp4Boxes(view: DataView, visit: (box: Mp4Box) => unknown): void {
  let offset = 0;
  while (isValidBoxAt(view, offset)) {
    const box = readBoxAt(view, offset);
    if (visit(box) === true) return;
    offset += CONTAINERS.includes(box.type) ? HEADER_SIZE : box.size;
  }
}

export function findMp4Box(view: DataView, type: number): Mp4Box | null {
  let found: Mp4Box | null = null;
  walkMp4Boxes(view, (box) => {
    if (box.type === type) found = box;
    return !!found;
  });
  return found;
}

export function findAllMp4Boxes(view: DataView, type: number): Mp4Box[] {
  const boxes: Mp4Box[] = [];
  walkMp4Boxes(view, (box) => {
    if (box.type === type) boxes.push(box);
  });
  return boxes;
}

function findAllSiblings(view: DataView, start: number, type: number, end?: number): Mp4Box[] {
  const boxes: Mp4Box[] = [];
  let box = findSiblingBox(view, start, type, end);
  while (box) {
    boxes.push(box);
    box = findSiblingBox(view, box.offset + box.size, type, end);
  }
  return boxes;
}

export function findAllChildBoxes(parent: Mp4Box, type: number): Mp4Box[] {
  return findAllSiblings(parent.data, parent.dataOffset, type, parent.offset + parent.size);
}

export function collectPsshBoxes(view: DataView, start: number, end?: number): Mp4Box[] {
  return findAllSiblings(view, start, Mp4BoxType.pssh, end);
}

/** Returns where the first "moof" box ends. Null if there is none, or if it hasn't arrived completely. */
export function getMoofEnd(view: DataView): number | null {
  const moof = findSiblingBox(view, 0, Mp4BoxType.moof);
  return moof && moof.offset + moof.size;
}

/** Renames all top-level boxes of a type to "skip", so that browsers ignore them. */
export function renameBoxesToSkip(view: DataView, type: number): void {
  for (const box of findAllSiblings(view, 0, type)) view.setUint32(box.offset + 4, Mp4BoxType.skip);
}

export function getMvhdTimescale(mvhd: Mp4Box): number {
  const isWide = mvhd.data.getUint8(mvhd.dataOffset) !== 0;
  return mvhd.data.getUint32(mvhd.dataOffset + (isWide ? 20 : 12));
}

export function getSidxTimescale(sidx: Mp4Box): number {
  return sidx.data.getUint32(sidx.dataOffset + 8);
}

/** An index of segments, as an MP4 file has it. Times are ticks, of which there are `timescale` in a second. */
export interface SidxInfo {
  timescale: number;
  earliestPresentationTime: number;
  /** Bytes between the end of the box and the first segment. */
  firstOffset: number;
  referencedSizes: number[];
  subsegmentDurations: number[];
}

export function parseSidx(sidx: Mp4Box): SidxInfo {
  const box = new Mp4Box(sidx.data, sidx.offset, sidx.size, sidx.type, sidx.isHeaderless);
  const isWide = box.readUint8() !== 0;
  box.skip(7);
  const info: SidxInfo = {
    timescale: box.readUint32(),
    earliestPresentationTime: isWide ? box.readUint64() : box.readUint32(),
    firstOffset: isWide ? box.readUint64() : box.readUint32(),
    referencedSizes: [],
    subsegmentDurations: [],
  };
  box.skip(2);
  const count = box.readUint8() * 256 + box.readUint8();
  for (let i = 0; i < count; i++) {
    info.referencedSizes.push(box.readUint32());
    info.subsegmentDurations.push(box.readUint32());
    box.skip(4);
  }
  return info;
}

export function getBaseMediaDecodeTime(tfdt: Mp4Box): number {
  const { data, dataOffset } = tfdt;
  const high = data.getUint32(dataOffset + 4);
  return data.getUint8(dataOffset) ? high * 2 ** 32 + data.getUint32(dataOffset + 8) : high;
}

export function setBaseMediaDecodeTime(tfdt: Mp4Box, value: number): void {
  const { data, dataOffset } = tfdt;
  const isWide = data.getUint8(dataOffset) !== 0;
  // Writes the low 32 bits: `setUint32` ignores all others.
  data.setUint32(dataOffset + (isWide ? 8 : 4), value);
  if (isWide) data.setUint32(dataOffset + 4, Math.floor(value / 2 ** 32));
}

/**
 * Returns how many ticks a second has in the media that belongs to an init segment. NaN if the init segment doesn't
 * tell. Reads the track's timescale, because that of the whole movie may differ.
 */
export function getInitTimescale(initData: Uint8Array): number {
  return readUntrusted(() => {
    const view = toDataView(initData);
    // The timescale is at the same place in both kinds of box.
    const header = findMp4Box(view, Mp4BoxType.mdhd) ?? findMp4Box(view, Mp4BoxType.mvhd);
    return header ? getMvhdTimescale(header) : Number.NaN;
  }, Number.NaN);
}
