import { h264 } from '../service/ladders/ladder-samples';
import { box } from '../service/ladders/mp4-file';
import { Dice } from './dice';

/** One quality of a video, or its sound, which has no height. */
export interface SimulatedFormat {
  itag: number;
  height: number;
  /** The declared bitrate. */
  kbps: number;
}

export const soundFormat: SimulatedFormat = { itag: 140, height: 0, kbps: 130 };
export const pictureFormats: readonly SimulatedFormat[] = h264.filter(({ height }) => height <= 1080);

export interface MediaSettings {
  segmentSeconds: number;
  /** How large the largest segments are, compared with the declared bitrate. */
  size: number;
  /** How large the smallest segments are, compared with the largest. */
  smallest: number;
  /** The size of each segment, compared with the largest, over and over. Without this list, the sizes are random. */
  sizes?: readonly number[];
  /** By how many seconds the segments are longer than announced. */
  surplus?: number;
  seed: number;
}

/** Ticks per second in all simulated media. */
export const TIMESCALE = 1000;
const FRAME_TICKS = 40;
const SOUND_TICKS = 20;
/** A key frame is as large as this many other frames. */
const KEY_FRAME_WEIGHT = 8;

/** Makes segments of any format. Their content is empty, but their sizes and times are those of real media. */
export class SimulatedMedia {
  constructor(readonly settings: MediaSettings) {}

  /** Bytes of a segment's media. The sound needs the same bytes at all times. */
  getBytes({ height, kbps }: SimulatedFormat, n: number): number {
    const { seed, segmentSeconds, size, sizes, smallest } = this.settings;
    const declared = (segmentSeconds * kbps * 1000) / 8;
    if (!height) return Math.round(declared);
    const share = sizes ? sizes[n % sizes.length]! : new Dice(seed + 7919 * (n + 1)).between(smallest, 1);
    return Math.round(declared * size * share);
  }

  makeInit({ height }: SimulatedFormat): Uint8Array {
    const width = Math.round((height * 16) / 9);
    return Buffer.concat([
      box('ftyp', Buffer.from('iso6'), u32(0)),
      box(
        'moov',
        box('mvhd', u32(0, 0, 0, TIMESCALE, 0)),
        box('trak', box('tkhd', u32(width, height)), box('mdia', box('mdhd', u32(0, 0, 0, TIMESCALE, 0)))),
      ),
    ]);
  }

  makeIndex(sizes: readonly number[]): Uint8Array {
    const ticks = this.settings.segmentSeconds * TIMESCALE;
    return box('sidx', u32(0, 1, TIMESCALE, 0, 0, sizes.length), ...sizes.map((size) => u32(size, ticks, 0x90000000)));
  }

  /** Makes the part of a segment before its media, which is `getBytes` long. */
  makeSegmentHeader(format: SimulatedFormat, n: number): Uint8Array {
    const { segmentSeconds, surplus = 0 } = this.settings;
    const frameTicks = format.height ? FRAME_TICKS : SOUND_TICKS;
    const count = Math.round(((segmentSeconds + surplus) * TIMESCALE) / frameTicks);
    const bytes = this.getBytes(format, n);
    const weight = format.height ? KEY_FRAME_WEIGHT : 1;
    const frameBytes = Math.floor(bytes / (count - 1 + weight));
    const moof = box(
      'moof',
      box('mfhd', u32(0, n)),
      box(
        'traf',
        box('tfhd', u32(0x8, 1, frameTicks)),
        box('tfdt', u32(0x1000000, 0, Math.round(n * segmentSeconds * TIMESCALE))),
        box('trun', u32(0x200, count, bytes - (count - 1) * frameBytes, ...Array<number>(count - 1).fill(frameBytes))),
      ),
    );
    return Buffer.concat([moof, u32(bytes + 8), Buffer.from('mdat')]);
  }
}

export function u32(...values: number[]): Buffer {
  const bytes = Buffer.alloc(4 * values.length);
  values.forEach((value, i) => {
    bytes.writeUInt32BE(value, 4 * i);
  });
  return bytes;
}
