/** One video format of a ladder, which offers the same video in rising qualities. */
export interface Rung {
  width: number;
  height: number;
  fps: number;
  /** Bits per second of its largest segments. */
  bitrate: number;
}

/** Bytes that can be read like those of a Buffer. */
export interface ReadableBytes {
  readonly length: number;
  subarray(start: number, end: number): Buffer;
}

/** A media file that makes its segments only when they are read. */
export class MadeFile implements ReadableBytes {
  readonly length: number;
  /** Cache of the segment that was read last. */
  private made?: { i: number; data: Buffer };

  /** `sizes`: bytes of each segment. */
  constructor(
    readonly init: Buffer,
    readonly index: Buffer,
    private readonly sizes: number[],
    private readonly makeSegment: (i: number) => Buffer,
  ) {
    this.length = init.length + index.length + sum(sizes);
  }

  subarray(start: number, end: number): Buffer {
    const headers = Buffer.concat([this.init, this.index]);
    const pieces: Buffer[] = [headers.subarray(start, end)];
    let segmentStart = headers.length;
    for (const [i, size] of this.sizes.entries()) {
      const first = Math.max(0, start - segmentStart);
      const last = Math.min(size, end - segmentStart);
      if (first < last) pieces.push(this.getSegment(i).subarray(first, last));
      segmentStart += size;
    }
    return Buffer.concat(pieces);
  }

  private getSegment(i: number): Buffer {
    if (this.made?.i !== i) this.made = { i, data: this.makeSegment(i) };
    return this.made.data;
  }
}

export interface Segment {
  /** Bytes of all frames in the segment. */
  bytes: number;
  keyFrameBytes: number;
  /** Bytes of each frame except the key frame. */
  frameBytes: number;
  frameCount: number;
}

export const SEGMENT_SECONDS = 5;
/** Size of each segment, relative to the largest. On average, a segment has 1 / 1.4 of that size. */
export const segmentSizes = [0.7, 0.8, 1, 0.6, 0.55, 0.75, 0.9, 0.65, 0.55, 0.7, 0.85, 0.5];
/** A key frame is as large as this many other frames. */
export const KEY_FRAME_WEIGHT = 8;

export function planSegments({ fps, bitrate }: Rung): Segment[] {
  const frameCount = SEGMENT_SECONDS * fps;
  return segmentSizes.map((size) => {
    const bytes = Math.round((size * SEGMENT_SECONDS * bitrate) / 8);
    const frameBytes = Math.floor(bytes / (frameCount - 1 + KEY_FRAME_WEIGHT));
    return { bytes, frameCount, frameBytes, keyFrameBytes: bytes - (frameCount - 1) * frameBytes };
  });
}

export const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0);
