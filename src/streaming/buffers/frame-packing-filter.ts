import { Mp4BoxType } from '../../media/mp4/box-types';
import type { FragmentInfo } from '../../media/segments/fragment-info';

const SSIX = 0x73736978;

/** Boxes that may surround the media data. Any other box stops the filter for the rest of the segment. */
const SKIPPED_BOXES: readonly number[] = [
  Mp4BoxType.moof,
  Mp4BoxType.moov,
  Mp4BoxType.ftyp,
  Mp4BoxType.sidx,
  Mp4BoxType.emsg,
  Mp4BoxType.styp,
  SSIX,
];
const BOX_HEADER_BYTES = 8;
/** An H.264 unit begins with its length, its header and the type of its message. Together these are this many bytes. */
const UNIT_START_BYTES = 6;
const SEI_HEADER = 6;
const PACKING_UNIT_BYTES = 12;
const FRAME_PACKING_MESSAGE = 45;
/** A message type that decoders ignore. */
const RESERVED_MESSAGE = 63;

/**
 * Hides the "frame packing" messages in H.264 video, in place, since some decoders rearrange the picture because of
 * them. Each block of data may end anywhere.
 */
export class FramePackingSeiFilter {
  /**
   * Position of the next top-level box, counted from the start of the next block of data; NaN if the segment can't be
   * parsed.
   */
  private boxCursor = 0;
  /**
   * Position of the next H.264 unit inside an `mdat` box, which holds the media. Outside of such a box, the same as
   * `boxCursor`.
   */
  private nalCursor = 0;
  /** The first bytes of a box or unit whose start didn't fit into the last block. */
  private carry: number[] = [];

  filterFramePackingSei(fragment: FragmentInfo, bytes: Uint8Array): void {
    if (fragment.offset === 0) {
      this.boxCursor = this.nalCursor = 0;
      this.carry = [];
    }
    if (Number.isNaN(this.boxCursor)) return;
    while (this.nalCursor < bytes.length) {
      const isDone = this.nalCursor === this.boxCursor ? this.passBox(bytes) : this.passUnits(bytes);
      if (isDone) break;
    }
    this.boxCursor -= bytes.length;
    this.nalCursor -= bytes.length;
  }

  /**
   * Moves the cursors behind the next box, or into it if it holds media. Returns true if this block needs no more
   * checks.
   */
  private passBox(bytes: Uint8Array): boolean {
    const header = this.takeStart(bytes, BOX_HEADER_BYTES);
    if (!header) return true;
    const size = readUint32BigEndian(header, 0);
    const type = readUint32BigEndian(header, 4);
    const isMediaData = type === Mp4BoxType.mdat;
    if (size < BOX_HEADER_BYTES || !(isMediaData || SKIPPED_BOXES.includes(type))) return this.giveUp();
    this.boxCursor += size;
    this.nalCursor = isMediaData ? this.nalCursor + BOX_HEADER_BYTES : this.boxCursor;
    return false;
  }

  private passUnits(bytes: Uint8Array): boolean {
    while (this.nalCursor < this.boxCursor) {
      const start = this.takeStart(bytes, UNIT_START_BYTES);
      if (!start) return true;
      const length = readUint32BigEndian(start, 0);
      if (!length) return this.giveUp();
      if (length === PACKING_UNIT_BYTES && start[4] === SEI_HEADER && start[5] === FRAME_PACKING_MESSAGE) {
        bytes[this.nalCursor + 5] = RESERVED_MESSAGE;
      }
      this.nalCursor += length + 4;
    }
    // A unit that ends after its box is invalid: the filter stops.
    return this.nalCursor > this.boxCursor && this.giveUp();
  }

  /**
   * Returns the next `byteCount` bytes from `nalCursor` on, including those from the last block; null if they aren't
   * all there yet.
   */
  private takeStart(bytes: Uint8Array, byteCount: number): ArrayLike<number> | null {
    const { carry, nalCursor } = this;
    const end = nalCursor + byteCount;
    const start = carry.concat(Array.from(bytes.subarray(Math.max(0, nalCursor), Math.max(0, end))));
    this.carry = end > bytes.length ? start : [];
    return end > bytes.length ? null : start;
  }

  private giveUp(): true {
    this.boxCursor = Number.NaN;
    return true;
  }
}

function readUint32BigEndian(bytes: ArrayLike<number>, offset: number): number {
  return ((bytes[offset] << 24) | (bytes[offset + 1] << 16) | (bytes[offset + 2] << 8) | bytes[offset + 3]) >>> 0;
}
