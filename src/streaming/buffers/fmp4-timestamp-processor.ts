import {
  getBaseMediaDecodeTime,
  getSidxTimescale,
  Mp4Box,
  parseSidx,
  setBaseMediaDecodeTime,
} from '../../media/mp4/box-reader';
import { Mp4BoxType } from '../../media/mp4/box-types';
import { getTrafDuration } from '../../media/mp4/track-fragment';
import { readUntrusted, toDataView } from '../../media/untrusted-data';
import type { LoaderPolicy } from '../loader-policy';

/**
 * Converts a timestamp of the media to the player's time line. `n`: number of the segment. `expected`: the second at
 * which the segment before it ended.
 */
export type TimestampMapper = (timestamp: number, timescale: number, n?: number, expected?: number) => number;

interface BoxStackEntry {
  /** The four letters of the box type, as a number. 0 stands for the whole stream. */
  readonly type: number;
  readonly size: number;
  readonly parent: BoxStackEntry | null;
  /** How many bytes of the box were processed, including its header. */
  consumed: number;
}

const HEADER_SIZE = 8;
const CONTAINERS: readonly number[] = [0, Mp4BoxType.moov, Mp4BoxType.mvex, Mp4BoxType.moof, Mp4BoxType.traf];
/** Boxes that are read once their whole payload has arrived. */
const READ_BOXES: readonly number[] = [Mp4BoxType.trex, Mp4BoxType.tfdt, Mp4BoxType.sidx];
const NO_BYTES = new Uint8Array(0);

const makeRoot = (): BoxStackEntry => ({ type: 0, size: Number.POSITIVE_INFINITY, parent: null, consumed: 0 });

export function joinBytes(...parts: readonly Uint8Array[]): Uint8Array {
  const joined = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0));
  let position = 0;
  for (const part of parts) {
    joined.set(part, position);
    position += part.length;
  }
  return joined;
}

/** The processed data: `length` bytes of `buffer`, from `start` on. */
export interface ProcessedBytes {
  buffer: Uint8Array;
  start: number;
  length: number;
}

/**
 * Rewrites the decode time of each fragment of an MP4 stream while the data arrives, so that fragments from separate
 * requests join without a gap. Each piece of data may end anywhere, even within a box.
 */
export class Fmp4TimestampProcessor {
  /** Decode time for the next fragment, in ticks (units of the stream's timescale); NaN until a start is known. */
  nextDecodeTime = Number.NaN;
  /** Where the next fragment must start, in seconds. Becomes `nextDecodeTime` once the length of a tick is known. */
  pendingStart = Number.NaN;
  /** The first decode time that was written since `resetFragmentTiming`, in ticks. */
  fragmentStart = Number.NaN;
  /**
   * Whether a whole `mdat` box, which holds the media of a fragment, was processed since the last call of `takeOutput`.
   */
  mdatSeen = false;
  /** The last bytes that have arrived, if they are only a part of a box header or of a box that is read as a whole. */
  carried = NO_BYTES;
  private openBox = makeRoot();
  private outputViews: Uint8Array[] = [];
  private timescale = 0;
  private fragmentDuration = 0;
  /** The box with the stream's default durations, for fragments that have none of their own. */
  private sampleDefaults: Mp4Box | null = null;
  private accumulatedDuration = 0;
  /** Where the next fragment would have started before the last `reset`, in seconds. */
  private carriedStart = Number.NaN;
  /** A large buffer into which several outputs are copied, one behind another. */
  private coalesceBuffer: Uint8Array | null = null;
  private coalesceFill = 0;

  constructor(
    private readonly policy: LoaderPolicy,
    private readonly mapTimestamp: TimestampMapper,
  ) {}

  /**
   * Rewrites the timestamps in the next piece of data. Returns the type of the first box if the piece begins with a
   * box, and 0 if not.
   */
  process(data: Uint8Array): number {
    const startsAtBox = !this.isInsideBox();
    const block = this.carried.length ? joinBytes(this.carried, data) : data;
    const view = toDataView(block);
    this.carried = NO_BYTES;
    let position = 0;
    while (position < block.length) {
      const remaining = block.length - position;
      if (remaining < this.getNeededBytes()) {
        this.carried = block.slice(position);
        this.passOn(block.subarray(0, position));
        return 0;
      }
      position += this.consume(view, position, remaining);
      this.closeFinishedBoxes();
    }
    this.passOn(block);
    return startsAtBox && block.length >= HEADER_SIZE ? view.getUint32(4) : 0;
  }

  /** Whether the data that has arrived so far ends in the middle of a box. */
  isInsideBox(): boolean {
    return !!this.openBox.parent || this.carried.length > 0;
  }

  private getNeededBytes(): number {
    const { type, size, consumed } = this.openBox;
    const isUnmeasuredRun = type === Mp4BoxType.traf && consumed === HEADER_SIZE && !this.fragmentDuration;
    if (READ_BOXES.includes(type) || isUnmeasuredRun) return size - consumed;
    return CONTAINERS.includes(type) ? HEADER_SIZE : 1;
  }

  /** Reads the next part of the open box, or the header of a box inside it. Returns how many bytes that were. */
  private consume(view: DataView, position: number, remaining: number): number {
    const box = this.openBox;
    if (CONTAINERS.includes(box.type)) {
      if (box.type === Mp4BoxType.traf && !this.fragmentDuration) this.measureRun(view, position);
      this.enterBox(view, position);
      return HEADER_SIZE;
    }
    const length = Math.min(box.size - box.consumed, remaining);
    if (READ_BOXES.includes(box.type)) {
      const payload = new Mp4Box(view, position, length, box.type, true);
      if (box.type === Mp4BoxType.trex) this.sampleDefaults = payload;
      else {
        readUntrusted(
          () => (box.type === Mp4BoxType.tfdt ? this.moveFragment(payload) : this.readIndex(payload)),
          undefined,
        );
      }
    }
    box.consumed += length;
    return length;
  }

  private enterBox(view: DataView, position: number): void {
    const size = view.getUint32(position);
    this.openBox = {
      type: view.getUint32(position + 4),
      // In MP4, a size of 0 means "up to the end", and 1 "larger than 32 bits". Both count as endless here.
      size: size < HEADER_SIZE ? Number.POSITIVE_INFINITY : size,
      parent: this.openBox,
      consumed: HEADER_SIZE,
    };
  }

  private closeFinishedBoxes(): void {
    for (let box = this.openBox; box.parent && box.consumed >= box.size; box = this.openBox) {
      if (box.type === Mp4BoxType.mdat) this.mdatSeen = true;
      box.parent.consumed += box.size;
      this.openBox = box.parent;
    }
  }

  /** Adds up the durations of the fragment's samples. Only needed if the segment's index has no duration. */
  private measureRun(view: DataView, position: number): void {
    const length = Math.min(this.openBox.size - this.openBox.consumed, view.byteLength - position);
    const traf = new Mp4Box(view, position, length, Mp4BoxType.traf, true);
    this.fragmentDuration = readUntrusted(() => getTrafDuration(traf, 1, this.sampleDefaults), 0) || 0;
  }

  private moveFragment(tfdt: Mp4Box): void {
    if (Number.isNaN(this.nextDecodeTime)) return;
    const time = this.policy.shrinkLiveTimestamps
      ? this.mapTimestamp(getBaseMediaDecodeTime(tfdt), this.timescale)
      : this.nextDecodeTime;
    setBaseMediaDecodeTime(tfdt, time);
    if (Number.isNaN(this.fragmentStart)) this.fragmentStart = time;
    this.nextDecodeTime += this.fragmentDuration;
    this.accumulatedDuration += this.fragmentDuration;
  }

  private readIndex(sidx: Mp4Box): void {
    this.timescale = getSidxTimescale(sidx);
    this.fragmentDuration = parseSidx(sidx).subsegmentDurations[0] ?? 0;
    this.applyPendingStartTime();
  }

  private passOn(bytes: Uint8Array): void {
    if (bytes.length) this.outputViews.push(bytes);
  }

  /** Returns all data that was processed since the last call, or null if there is none. */
  takeOutput(byteRate: number): ProcessedBytes | null {
    const views = this.outputViews;
    if (!views.length) return null;
    this.outputViews = [];
    this.mdatSeen = false;
    if (this.policy.coalesceSliceBuffers) return this.coalesce(joinBytes(...views), byteRate);
    const buffer = views.length > 1 ? joinBytes(...views) : views[0];
    return { buffer, start: 0, length: buffer.length };
  }

  private coalesce(bytes: Uint8Array, byteRate: number): ProcessedBytes {
    const { length } = bytes;
    if (!this.coalesceBuffer || this.coalesceFill + length > this.coalesceBuffer.length) {
      const { parserBufferExtraBytes, parserBufferSeconds } = this.policy;
      const roomy = parserBufferExtraBytes + Math.round(byteRate * parserBufferSeconds);
      this.coalesceBuffer = new Uint8Array(Math.max(length, roomy));
      this.coalesceFill = 0;
    }
    const start = this.coalesceFill;
    this.coalesceBuffer.set(bytes, start);
    this.coalesceFill += length;
    return { buffer: this.coalesceBuffer, start, length };
  }

  applyPendingStartTime(): void {
    if (!this.timescale || Number.isNaN(this.pendingStart)) return;
    this.nextDecodeTime = Math.floor(this.pendingStart * this.timescale);
    this.pendingStart = Number.NaN;
  }

  /**
   * Where the next fragment starts, in seconds. Just after a `reset`, returns the time that was known before; NaN if
   * there was none.
   */
  getNextDecodeTime(): number {
    const isKnown = this.timescale && !Number.isNaN(this.nextDecodeTime);
    return isKnown ? this.nextDecodeTime / this.timescale : this.carriedStart;
  }

  /** Start and duration, in seconds, of the media that was processed since the last call of `resetFragmentTiming`. */
  getFragmentTiming(): { startTime: number; duration: number } {
    return {
      startTime: this.fragmentStart / this.timescale,
      duration: this.accumulatedDuration / this.timescale,
    };
  }

  resetFragmentTiming(): void {
    this.fragmentStart = Number.NaN;
    this.accumulatedDuration = 0;
    this.coalesceBuffer = null;
    this.coalesceFill = 0;
  }

  /** Prepares for data of another stream, or of another place in the same stream. */
  reset(): void {
    this.carriedStart = this.getNextDecodeTime();
    this.resetFragmentTiming();
    this.openBox = makeRoot();
    this.carried = NO_BYTES;
    this.outputViews = [];
    this.nextDecodeTime = this.pendingStart = Number.NaN;
    this.timescale = this.fragmentDuration = 0;
    this.mdatSeen = false;
  }
}
