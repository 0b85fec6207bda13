/*
 * Follows a stream of MP4 bytes and turns it into frame times, without keeping picture or sound
 * data. `parse` walks through each append and switches between two modes: bytes of an open "mdat"
 * box are only counted, all others are collected until a box is whole. Boxes ahead of the media
 * set the height, segment, decode time and sample list, which the counting then uses to tell when
 * frames are complete. Because this state outlives a call, appends must arrive in stream order.
 */
import { readBoxAt } from '../../src/media/mp4/box-reader';
import {
  readTrackFragmentHeader,
  readTrackRun,
  type TrackFragmentHeader,
  type TrackSample,
} from '../../src/media/mp4/track-fragment';
import { TIMESCALE } from '../media';
import type { BufferedFrames } from './buffered-frames';

const HEADER_BYTES = 8;
const CONTAINERS = ['moov', 'trak', 'mdia', 'moof', 'traf'];

/** Reads appended MP4 data, which may end anywhere, and adds its frames to the buffer. */
export class MediaParser {
  /** Bytes that have arrived of an incomplete box. */
  private pending: Uint8Array[] = [];
  /**
   * Sum of the lengths in `pending`; the two change together.
   */
  private pendingBytes = 0;
  /** Height of the picture as the headers say; 0 for sound. */
  height = 0;
  private segment = 0;
  /** Start of the next frame, in ticks. */
  private decodeTime = 0;
  /**
   * From the latest "tfhd". It must come before "trun", whose reading needs it.
   */
  private fragment: TrackFragmentHeader | undefined;
  private samples: readonly TrackSample[] = [];
  /** Bytes left in the open "mdat" box; 0 if none is open. */
  private mediaLeft = 0;
  /**
   * Bytes counted towards the sample at index `frame`, which is the first incomplete one.
   */
  private frameBytes = 0;
  private frame = 0;
  /** Whether the headers have been read. */
  hasInit = false;

  constructor(private readonly frames: BufferedFrames) {}

  /** `playedTime`: where the element plays now. */
  parse(data: Uint8Array, offset: number, playedTime: number): void {
    let position = 0;
    while (position < data.length) {
      if (this.mediaLeft) {
        const bytes = Math.min(this.mediaLeft, data.length - position);
        this.takeMedia(bytes, offset, playedTime);
        position += bytes;
      } else position += this.takeBox(data.subarray(position));
    }
  }

  /** Forgets an incomplete segment. */
  reset(): void {
    // Without this, the next append would be taken as the rest of the old box. Height and
    // `hasInit` stay, so the headers needn't be appended again.
    this.pending = [];
    this.pendingBytes = this.mediaLeft = 0;
    this.frames.endGroup();
  }

  /** Takes bytes of the next box. Returns how many. */
  private takeBox(data: Uint8Array): number {
    const header = this.join(data.subarray(0, Math.max(0, HEADER_BYTES - this.pendingBytes)));
    if (header.length < HEADER_BYTES) return this.keep(data);
    const view = toView(header);
    const type = readType(view, 4);
    if (type === 'mdat') {
      // With 3 header bytes pending, 5 of this data complete the header and the media begins after
      // them.
      const used = Math.max(0, HEADER_BYTES - this.pendingBytes);
      this.pending = [];
      this.pendingBytes = 0;
      this.mediaLeft = view.getUint32(0) - HEADER_BYTES;
      this.frame = this.frameBytes = 0;
      return used;
    }
    // A box of 100 bytes with 30 pending lacks 70: 50 new bytes are all kept, while of 90 only 70
    // are taken.
    const missing = view.getUint32(0) - this.pendingBytes;
    if (data.length < missing) return this.keep(data);
    const whole = this.join(data.subarray(0, missing));
    this.pending = [];
    this.pendingBytes = 0;
    this.readBoxes(toView(whole), 0, whole.length);
    return missing;
  }

  private keep(data: Uint8Array): number {
    // Copied, since the caller may reuse its memory before the rest arrives.
    this.pending.push(data.slice());
    this.pendingBytes += data.length;
    return data.length;
  }

  private join(data: Uint8Array): Uint8Array {
    return this.pending.length ? Buffer.concat([...this.pending, data]) : data;
  }

  private readBoxes(view: DataView, start: number, end: number): void {
    for (let at = start; at < end; at += view.getUint32(at)) {
      const type = readType(view, at + 4);
      const content = at + HEADER_BYTES;
      if (CONTAINERS.includes(type)) this.readBoxes(view, content, at + view.getUint32(at));
      else if (type === 'mfhd') this.segment = view.getUint32(content + 4);
      else if (type === 'tkhd') {
        this.height = view.getUint32(content + 4);
        this.hasInit = true;
      } else if (type === 'tfhd') this.fragment = readTrackFragmentHeader(readBoxAt(view, at));
      else if (type === 'tfdt') {
        // A 64-bit number in two halves, exact up to 2 ** 53.
        this.decodeTime = view.getUint32(content + 4) * 2 ** 32 + view.getUint32(content + 8);
      } else if (type === 'trun') this.samples = readTrackRun(readBoxAt(view, at), this.fragment!).samples;
    }
  }

  private takeMedia(bytes: number, offset: number, playedTime: number): void {
    this.mediaLeft -= bytes;
    this.frameBytes += bytes;
    const first = this.frame;
    const start = this.decodeTime / TIMESCALE + offset;
    // With samples of 1000 and 500 bytes, 1200 bytes complete the first and leave 200 for the
    // second.
    while (this.frame < this.samples.length && this.frameBytes >= this.samples[this.frame]!.size) {
      const { duration, size } = this.samples[this.frame++]!;
      this.frameBytes -= size;
      this.decodeTime += duration;
    }
    // No frame was completed, so there is no time span to add yet.
    if (this.frame === first) return;
    const { height, segment } = this;
    const end = this.decodeTime / TIMESCALE + offset;
    this.frames.add({ start, end, height, segment }, first === 0, playedTime);
  }
}

/**
 * The offset matters because the array may be a part of a larger buffer.
 */
const toView = (data: Uint8Array) => new DataView(data.buffer, data.byteOffset, data.length);
const readType = (view: DataView, at: number) =>
  String.fromCharCode(view.getUint8(at), view.getUint8(at + 1), view.getUint8(at + 2), view.getUint8(at + 3));
