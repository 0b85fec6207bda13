/** What each level of H.264 allows: macroblocks (16x16 pixels) in a picture, and in a second. */
const levels = [
  { level: 12, blocks: 396, blocksPerSecond: 6000 },
  { level: 21, blocks: 792, blocksPerSecond: 19_800 },
  { level: 30, blocks: 1620, blocksPerSecond: 40_500 },
  { level: 31, blocks: 3600, blocksPerSecond: 108_000 },
  { level: 32, blocks: 5120, blocksPerSecond: 216_000 },
  { level: 40, blocks: 8192, blocksPerSecond: 245_760 },
  { level: 42, blocks: 8704, blocksPerSecond: 522_240 },
  { level: 50, blocks: 22_080, blocksPerSecond: 589_824 },
  { level: 51, blocks: 36_864, blocksPerSecond: 983_040 },
];

/** Pictures are numbered from 0 to 15, then from 0 again. */
const FRAME_NUMBERS = 16;
const FILLER_TYPE = 12;
export const MIN_FILLER_BYTES = 6;

/** Writes a still grey picture in H.264. Its data never has two zero bytes in a row, so nothing needs escaping. */
export class H264Pictures {
  /** The parameters of the sequence (SPS) and of its pictures (PPS). */
  readonly sequence: Buffer;
  readonly parameters = toUnit(
    0x68,
    // These values choose the coding CAVLC, and let each slice say whether its edges are smoothed.
    [ue(0), ue(0), '00', ue(0), ue(0), ue(0), '000', ue(0), ue(0), ue(0), '100'],
  );
  private readonly blockCount: number;

  constructor(width: number, height: number, fps: number) {
    const [columns, rows] = [width, height].map((size) => Math.ceil(size / 16)) as [number, number];
    this.blockCount = columns * rows;
    const { level } = levels.find(
      ({ blocks, blocksPerSecond }) => this.blockCount <= blocks && this.blockCount * fps <= blocksPerSecond,
    )!;
    // How much of the last blocks lies outside the picture, in pairs of pixels.
    const [cropRight, cropBottom] = [columns * 8 - width / 2, rows * 8 - height / 2];
    const mainProfile = [77, 64, level].map((byte) => byte.toString(2).padStart(8, '0'));
    this.sequence = toUnit(0x67, [
      ...mainProfile,
      ...[ue(0), ue(0), ue(2), ue(1), '0', ue(columns - 1), ue(rows - 1), '111'],
      ...[ue(0), ue(cropRight), ue(0), ue(cropBottom), '0'],
    ]);
  }

  get codec(): string {
    return `avc1.${this.sequence.toString('hex', 1, 4)}`;
  }

  /** Makes a grey picture: the first block is grey, and each other one is predicted from its neighbours. */
  makeKeyFrame(): Buffer {
    const block = `${ue(3)}111`;
    return toUnit(0x65, [ue(0), ue(7), ue(0), '0000', ue(0), '00', ue(0), ue(1), block.repeat(this.blockCount)]);
  }

  /** Makes a frame that repeats the picture before it. `index` counts from the key frame. */
  makeFrame(index: number): Buffer {
    const number = (index % FRAME_NUMBERS).toString(2).padStart(4, '0');
    return toUnit(0x41, [ue(0), ue(5), ue(0), number, '000', ue(0), ue(1), ue(this.blockCount)]);
  }
}

/** Writes a unit of H.264 data with its length, then fills the rest of `target` with a unit that decoders skip. */
export function writePadded(unit: Buffer, target: Buffer): void {
  const start = target.writeUInt32BE(unit.length);
  writeFiller(target.subarray(start + unit.copy(target, start)));
}

/** Fills `target` with a unit that decoders skip. */
export function writeFiller(target: Buffer): void {
  if (target.length < MIN_FILLER_BYTES) throw new Error(`${target.length} bytes are too few for a unit.`);
  target.fill(0xff, target.writeUInt32BE(target.length - 4));
  target[4] = FILLER_TYPE;
  target[target.length - 1] = 0x80;
}

/** Returns the binary digits of a number as an Exp-Golomb code, which contains its own length. */
function ue(value: number): string {
  const digits = (value + 1).toString(2);
  return '0'.repeat(digits.length - 1) + digits;
}

function toUnit(type: number, fields: string[]): Buffer {
  const digits = `${fields.join('')}1`;
  const bytes = digits.match(/.{1,8}/g)!.map((byte) => Number.parseInt(byte.padEnd(8, '0'), 2));
  return Buffer.from([type, ...bytes]);
}
