import { MIN_FILLER_BYTES, writeFiller } from './h264-pictures';
import { KEY_FRAME_WEIGHT } from './made-file';
import { box } from './mp4-file';

/** Positions in a "trun" box, counted from its name. */
const COUNT_OFFSET = 8;
const DATA_OFFSET = 12;
const FRAMES_OFFSET = 20;
/** Bytes of each frame's size and time in that box. */
const FRAME_ENTRY_BYTES = 8;

/**
 * Makes an H.264 segment of the clip `bytes` long. Each frame is followed by data that decoders skip. So the first
 * picture shows as late as in a real segment of this size. A segment that is larger already stays as it is.
 */
export function growPicture(segment: Buffer, bytes: number): Buffer {
  const trun = segment.indexOf('trun');
  const mediaStart = segment.indexOf('moof') - 4 + segment.readUInt32BE(trun + DATA_OFFSET);
  const frameCount = segment.readUInt32BE(trun + COUNT_OFFSET);
  const share = Math.floor((bytes - segment.length) / (frameCount - 1 + KEY_FRAME_WEIGHT));
  if (share < MIN_FILLER_BYTES) return Buffer.from(segment);

  const header = Buffer.from(segment.subarray(0, mediaStart));
  const pieces: Buffer[] = [header];
  let start = mediaStart;
  for (let i = 0; i < frameCount; i++) {
    const entry = trun + FRAMES_OFFSET + i * FRAME_ENTRY_BYTES;
    const frame = segment.subarray(start, start + segment.readUInt32BE(entry));
    const filler = Buffer.allocUnsafe(i ? share : KEY_FRAME_WEIGHT * share);
    writeFiller(filler);
    header.writeUInt32BE(frame.length + filler.length, entry);
    pieces.push(frame, filler);
    start += frame.length;
  }
  const grown = Buffer.concat(pieces);
  grown.writeUInt32BE(grown.length - mediaStart + 8, mediaStart - 8);
  return grown;
}

/** Makes a segment of the clip's sound about `bytes` long. Browsers skip the box that is added. */
export const growSound = (segment: Buffer, bytes: number): Buffer =>
  Buffer.concat([segment, box('free', Buffer.alloc(Math.max(0, bytes - segment.length)))]);
