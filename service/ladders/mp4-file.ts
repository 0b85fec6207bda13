/*
 * Plans the sizes of a video's segments first and makes their contents later. `makeMp4` writes the
 * header and the index at once, but gives `MadeFile` a callback that builds a fragment when it is
 * read. This works only if each fragment turns out exactly as long as planned, because the index
 * and the file's byte positions rest on those sizes.
 */
import { H264Pictures, writePadded } from './h264-pictures';
import { MadeFile, planSegments, type Rung, SEGMENT_SECONDS, type Segment, sum } from './made-file';

/** Units of time per second. */
const TIMESCALE = 12_800;
const SEGMENT_DURATION = SEGMENT_SECONDS * TIMESCALE;
/**
 * Given in each "trun" for the first frame only. The frames after it take the default from "trex",
 * which is `FRAME_FLAGS`.
 */
const KEY_FRAME_FLAGS = 0x2000000;
const FRAME_FLAGS = 0x1010000;
const MDAT_HEADER_BYTES = 8;

/** Makes a grey video in H.264. Each fragment begins with a key frame, and an index precedes them all. */
export function makeMp4(rung: Rung): { file: MadeFile; codec: string } {
  const { width, height, fps } = rung;
  const pictures = new H264Pictures(width, height, fps);
  const segments = planSegments(rung);
  // One measurement serves for all segments, because they have the same number of frames and so
  // equally long "moof" boxes. At 25 frames a second, 125 frames give 592 bytes, or 600 with the
  // header of "mdat".
  const headerBytes = makeMoof(segments[0]!, 0).length + MDAT_HEADER_BYTES;
  const sizes = segments.map(({ bytes }) => headerBytes + bytes);
  const init = makeInit(rung, pictures, segments.length);
  const file = new MadeFile(init, makeIndex(sizes), sizes, (i) => makeFragment(segments[i]!, i, pictures));
  return { file, codec: pictures.codec };
}

function makeFragment(segment: Segment, i: number, pictures: H264Pictures): Buffer {
  // The buffer starts with leftover memory, so the loop must overwrite all of it. It does, because
  // the frame sizes add up to `segment.bytes` and `writePadded` fills each slice to its end.
  const media = Buffer.allocUnsafe(segment.bytes);
  let position = 0;
  for (let frame = 0; frame < segment.frameCount; frame++) {
    const end = position + (frame ? segment.frameBytes : segment.keyFrameBytes);
    // A slice must hold the four bytes of length, the unit and at least `MIN_FILLER_BYTES` more,
    // otherwise `writeFiller` throws.
    writePadded(frame ? pictures.makeFrame(frame) : pictures.makeKeyFrame(), media.subarray(position, end));
    position = end;
  }
  return Buffer.concat([makeMoof(segment, i), box('mdat', media)]);
}

function makeInit({ width, height, fps }: Rung, { sequence, parameters }: H264Pictures, segmentCount: number): Buffer {
  const matrix = u32(0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000);
  const duration = segmentCount * SEGMENT_DURATION;
  const avcC = box(
    'avcC',
    ...[u8(1), sequence.subarray(1, 4), u8(0xff, 0xe1), u16(sequence.length), sequence],
    ...[u8(1), u16(parameters.length), parameters],
  );
  const avc1 = box(
    'avc1',
    ...[u32(0, 1, 0, 0, 0, 0), u16(width, height), u32(0x480000, 0x480000, 0), u16(1)],
    ...[Buffer.alloc(32), u16(24, 0xffff), avcC],
  );
  // These tables stay empty because the frames are described in the fragments.
  const tables = ['stts', 'stsc', 'stco'].map((type) => box(type, u32(0, 0)));
  return Buffer.concat([
    box('ftyp', Buffer.from('iso6'), u32(0), Buffer.from('iso6mp41')),
    box(
      'moov',
      box(
        'mvhd',
        u32(0, 0, 0, TIMESCALE, duration, 0x10000),
        u16(0x100),
        Buffer.alloc(10),
        matrix,
        u32(0, 0, 0, 0, 0, 0, 2),
      ),
      box(
        'trak',
        box('tkhd', u32(3, 0, 0, 1, 0, duration, 0, 0, 0, 0), matrix, u16(width, 0, height, 0)),
        box(
          'mdia',
          box('mdhd', u32(0, 0, 0, TIMESCALE, duration), u16(0x55c4, 0)),
          box('hdlr', u32(0, 0), Buffer.from('vide'), u32(0, 0, 0), u8(0)),
          box(
            'minf',
            box('vmhd', u32(1, 0, 0)),
            box('dinf', box('dref', u32(0, 1), box('url ', u32(1)))),
            box('stbl', box('stsd', u32(0, 1), avc1), ...tables, box('stsz', u32(0, 0, 0))),
          ),
        ),
      ),
      box('mvex', box('trex', u32(0, 1, 1, TIMESCALE / fps, 0, FRAME_FLAGS))),
    ),
  ]);
}

/** `sizes`: bytes of each segment. */
function makeIndex(sizes: number[]): Buffer {
  // The size covers "moof" and "mdat" together, so adding up the entries gives the start of each
  // segment after the index.
  const entries = sizes.map((size) => u32(size, SEGMENT_DURATION, 0x90000000));
  return box('sidx', u32(0, 1, TIMESCALE, 0, 0), u16(0, sizes.length), ...entries);
}

function makeMoof({ frameCount, frameBytes, keyFrameBytes }: Segment, i: number): Buffer {
  const sizes = [keyFrameBytes, ...Array<number>(frameCount - 1).fill(frameBytes)];
  const make = (dataOffset: number) =>
    box(
      'moof',
      box('mfhd', u32(0, i + 1)),
      box(
        'traf',
        box('tfhd', u32(0x20000, 1)),
        box('tfdt', u32(0x1000000, 0, i * SEGMENT_DURATION)),
        box('trun', u32(0x205, frameCount, dataOffset, KEY_FRAME_FLAGS, ...sizes)),
      ),
    );
  // The box contains the distance from its own start to the media, which depends on its own
  // length. A first build with 0 reveals that length, and the offset takes four bytes whatever its
  // value.
  return make(make(0).length + MDAT_HEADER_BYTES);
}

/**
 * The size includes the eight bytes of size and name, so an empty box has size 8. `type` must have
 * four characters.
 */
export function box(type: string, ...content: Buffer[]): Buffer {
  const size = 8 + sum(content.map(({ length }) => length));
  return Buffer.concat([u32(size), Buffer.from(type, 'latin1'), ...content]);
}

const u8 = (...values: number[]) => Buffer.from(values);
const u16 = (...values: number[]) => Buffer.from(values.flatMap((value) => [value >> 8, value & 255]));

/**
 * `writeUInt32BE` throws for negative values and for those above 32 bits, whereas `u16` silently
 * drops the higher bits.
 */
function u32(...values: number[]): Buffer {
  const bytes = Buffer.alloc(4 * values.length);
  for (const [i, value] of values.entries()) bytes.writeUInt32BE(value, 4 * i);
  return bytes;
}
