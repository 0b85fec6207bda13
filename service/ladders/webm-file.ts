/*
 * Builds a WebM video without an encoder: headers, an index, then one cluster per planned segment.
 * Sizes are settled first, because the outermost element and the index state them ahead of the
 * clusters. This works because numbers and sizes are written in fixed widths, so a cluster's
 * length doesn't depend on its place in the video. Clusters are then made by number, from a stored
 * key frame and repeats of it. The code that enlarges WebM sound shares the ids, the element
 * writer and the index.
 */
import { MadeFile, planSegments, type Rung, SEGMENT_SECONDS, type Segment, sum } from './made-file';
import { getKeyFrame, repeatFrame } from './vp9-pictures';

/**
 * Ids are kept as they stand in the file, with the leading bits that tell their length. Each needs
 * an even number of hex digits, because elementHeader turns the digits straight into bytes.
 */
export const ids = {
  ebml: 0x1a45dfa3,
  docType: 0x4282,
  docTypeVersion: 0x4287,
  docTypeReadVersion: 0x4285,
  segment: 0x18538067,
  info: 0x1549a966,
  timecodeScale: 0x2ad7b1,
  duration: 0x4489,
  tracks: 0x1654ae6b,
  trackEntry: 0xae,
  trackNumber: 0xd7,
  trackUid: 0x73c5,
  trackType: 0x83,
  codecId: 0x86,
  video: 0xe0,
  pixelWidth: 0xb0,
  pixelHeight: 0xba,
  cues: 0x1c53bb6b,
  cuePoint: 0xbb,
  cueTime: 0xb3,
  cueTrackPositions: 0xb7,
  cueTrack: 0xf7,
  cueClusterPosition: 0xf1,
  cluster: 0x1f43b675,
  timecode: 0xe7,
  simpleBlock: 0xa3,
  void: 0xec,
};
/** The length of a segment in milliseconds. */
const SEGMENT_DURATION = 1000 * SEGMENT_SECONDS;
/** Size of a block's id and length. */
const BLOCK_HEADER_BYTES = 5;
const KEY_FRAME_FLAG = 0x80;

/** Makes a grey video in VP9. Each cluster begins with a key frame, and an index precedes them all. */
export function makeWebm(rung: Rung): { file: MadeFile; codec: string } {
  const segments = planSegments(rung);
  // Number 0 serves for every segment: the cluster's header takes 17 bytes whatever its time is.
  const sizes = segments.map((segment) => makeClusterHeader(segment, 0).length + segment.bytes);
  const headers = makeHeaders(rung, segments.length);
  const times = segments.map((_, i) => i * SEGMENT_DURATION);
  const cues = makeCues(times, sizes, headers.length);
  const init = Buffer.concat([
    element(
      ids.ebml,
      element(ids.docType, Buffer.from('webm')),
      uint(ids.docTypeVersion, 4),
      uint(ids.docTypeReadVersion, 2),
    ),
    elementHeader(ids.segment, headers.length + cues.length + sum(sizes)),
    headers,
  ]);
  // The index already relies on `sizes`, so makeCluster must return exactly `sizes[i]` bytes for
  // segment `i`.
  return { file: new MadeFile(init, cues, sizes, (i) => makeCluster(segments[i]!, i, rung)), codec: 'vp9' };
}

function makeCluster(segment: Segment, i: number, { width, height, fps }: Rung): Buffer {
  const keyFrame = getKeyFrame(`${width}x${height}`);
  const blocks = Buffer.alloc(segment.bytes);
  let position = 0;
  for (let frame = 0; frame < segment.frameCount; frame++) {
    const size = frame ? segment.frameBytes : segment.keyFrameBytes;
    const track = position + elementHeader(ids.simpleBlock, size - BLOCK_HEADER_BYTES).copy(blocks, position);
    const time = blocks.writeUInt8(0x81, track);
    // The time counts from the cluster's start, in milliseconds without the fraction: frame 1 at
    // 30 fps gets 33. It is a signed 16-bit number, so a frame later than 32,767 ms would make
    // this throw.
    const flags = blocks.writeInt16BE((1000 * frame) / fps, time);
    const data = blocks.writeUInt8(frame ? 0 : KEY_FRAME_FLAG, flags);
    // Decoders skip the zeros after the frame.
    (frame ? repeatFrame : keyFrame).copy(blocks, data);
    position += size;
  }
  return Buffer.concat([makeClusterHeader(segment, i), blocks]);
}

function makeHeaders({ width, height }: Rung, segmentCount: number): Buffer {
  const duration = Buffer.alloc(8);
  // The unit is `timecodeScale`, a million nanoseconds, so this duration and the times of clusters
  // and cues are all in milliseconds.
  duration.writeDoubleBE(segmentCount * SEGMENT_DURATION);
  const track = element(
    ids.trackEntry,
    ...[uint(ids.trackNumber, 1), uint(ids.trackUid, 1), uint(ids.trackType, 1)],
    element(ids.codecId, Buffer.from('V_VP9')),
    element(ids.video, uint(ids.pixelWidth, width), uint(ids.pixelHeight, height)),
  );
  return Buffer.concat([
    element(ids.info, uint(ids.timecodeScale, 1_000_000), element(ids.duration, duration)),
    element(ids.tracks, track),
  ]);
}

/** Makes an index of clusters. `headerBytes`: size of what precedes the index in the outermost element. */
export function makeCues(times: number[], sizes: number[], headerBytes: number): Buffer {
  const make = (mediaStart: number) =>
    element(
      ids.cues,
      ...times.map((time, i) => {
        const start = uint(ids.cueClusterPosition, mediaStart + sum(sizes.slice(0, i)));
        const positions = element(ids.cueTrackPositions, uint(ids.cueTrack, 1), start);
        return element(ids.cuePoint, uint(ids.cueTime, time), positions);
      }),
    );
  // Positions depend on the index's own length, so a trial index is made first; fixed widths keep
  // both equally long. With 100 header bytes and two clusters, the index takes 8 + 2 * 37 = 82
  // bytes. The first cluster then starts at 182 and, if it has 1000 bytes, the second at 1182.
  return make(headerBytes + make(0).length);
}

function makeClusterHeader(segment: Segment, i: number): Buffer {
  const timecode = uint(ids.timecode, i * SEGMENT_DURATION);
  return Buffer.concat([elementHeader(ids.cluster, timecode.length + segment.bytes), timecode]);
}

export function element(id: number, ...content: Buffer[]): Buffer {
  return Buffer.concat([elementHeader(id, sum(content.map(({ length }) => length))), ...content]);
}

/** Returns the id and the size of an element. The size always takes four bytes. */
function elementHeader(id: number, size: number): Buffer {
  const name = Buffer.from(id.toString(16), 'hex');
  const bytes = Buffer.alloc(name.length + 4);
  // The leading 1 marks a size of four bytes and leaves 28 bits for the value, so content must
  // stay below 0x0fffffff bytes. `name.copy` returns the id's length, which is where the size
  // begins.
  bytes.writeUInt32BE(0x10000000 + size, name.copy(bytes));
  return bytes;
}

/**
 * Four bytes even for small values: makeWebm and makeCues count on lengths that don't change with
 * the value.
 */
function uint(id: number, value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return element(id, bytes);
}
