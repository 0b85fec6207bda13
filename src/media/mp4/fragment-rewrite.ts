import { readUntrusted, toBytes } from '../untrusted-data';
import { collectPsshBoxes, findAllChildBoxes, findChildBox, findSiblingBox, type Mp4Box } from './box-reader';
import { Mp4BoxType } from './box-types';
import { findSampleDefaults, readTrackFragmentHeader, readTrackRun, type TrackSample } from './track-fragment';

/** Writes data into a new buffer of fixed length, from its start on. Writing past the end throws. */
export class Mp4BoxWriter {
  readonly bytes: Uint8Array;
  private readonly view: DataView;
  private cursor = 0;

  constructor(length: number) {
    this.bytes = new Uint8Array(length);
    this.view = new DataView(this.bytes.buffer);
  }

  /** Writes the low 32 bits of the value. */
  writeInt32(value: number): void {
    this.view.setInt32(this.cursor, value);
    this.cursor += 4;
  }

  copyBox(box: Mp4Box): void {
    this.copyBytes(box.data, box.offset, box.size);
  }

  copyBytes(view: DataView, offset: number, length: number): void {
    this.bytes.set(toBytes(view).subarray(offset, offset + length), this.cursor);
    this.cursor += length;
  }
}

export interface DurationMismatch {
  flaw: 'segDurMismatch';
  /** `dts` is how long the samples last, `seg` how long they should. Both are in ticks. */
  dts: string;
  seg: string;
}

const MFHD_SIZE = 16;
const SAIO_SIZE = 20;
const DEFAULT_BASE_IS_MOOF = 0x20000;
const HAS_DESCRIPTION_INDEX = 0x2;
/**
 * The version (1) and the fields of the new box: it has a data offset, and each sample its duration, size, flags and
 * composition offset.
 */
const TRUN_VERSION_AND_FLAGS = 0x01000f01;

/**
 * Spreads the samples of a fragment evenly over `targetDuration` ticks. Returns the new bytes up to the end of the
 * "moof" box, without the media data. Null if the fragment can't be rewritten.
 */
export function rewriteMoofSampleTiming(
  view: DataView,
  targetDuration: number,
  reportMismatch: (mismatch: DurationMismatch) => void,
  initData: Uint8Array | null = null,
): Uint8Array | null {
  return readUntrusted(() => rewrite(view, targetDuration, reportMismatch, initData), null);
}

function rewrite(
  view: DataView,
  targetDuration: number,
  reportMismatch: (mismatch: DurationMismatch) => void,
  initData: Uint8Array | null,
): Uint8Array | null {
  const moof = findSiblingBox(view, 0, Mp4BoxType.moof);
  const mfhd = moof && findChildBox(moof, Mp4BoxType.mfhd);
  const traf = moof && findChildBox(moof, Mp4BoxType.traf);
  const tfhd = traf && findChildBox(traf, Mp4BoxType.tfhd);
  const [trun, secondTrun] = traf ? findAllChildBoxes(traf, Mp4BoxType.trun) : [];
  const tfdt = traf && findChildBox(traf, Mp4BoxType.tfdt);
  if (!mfhd || mfhd.size !== MFHD_SIZE || !tfhd || !trun || secondTrun || !tfdt) return null;

  const psshBoxes = collectPsshBoxes(view, moof.dataOffset, moof.offset + moof.size);
  const saio = findChildBox(traf, Mp4BoxType.saio);
  if (saio && !(saio.size === SAIO_SIZE && saio.readUint32() === 0 && saio.readUint32() === 1)) return null;
  const sampleGroups = [Mp4BoxType.saiz, Mp4BoxType.sbgp, Mp4BoxType.sgpd]
    .map((type) => findChildBox(traf, type))
    .filter((box) => box !== null);

  const header = readTrackFragmentHeader(tfhd, findSampleDefaults(view, initData));
  const { dataOffset, samples } = readTrackRun(trun, header);
  const duration = samples.reduce((sum, sample) => sum + sample.duration, 0);
  if (Math.abs(duration - targetDuration) >= 1) {
    reportMismatch({ flaw: 'segDurMismatch', dts: duration.toFixed(0), seg: targetDuration.toFixed(0) });
  }

  const hasIndex = header.sampleDescriptionIndex !== null;
  const tfhdSize = hasIndex ? 20 : 16;
  const trunSize = 20 + 16 * samples.length;
  const trafSize = 8 + tfhdSize + tfdt.size + trunSize + (saio ? SAIO_SIZE : 0) + sumSizes(sampleGroups);
  const moofSize = 8 + MFHD_SIZE + trafSize + sumSizes(psshBoxes);
  const sizeChange = moofSize - moof.size;

  const writer = new Mp4BoxWriter(moof.offset + moofSize);
  const writeWords = (...words: number[]) => {
    for (const word of words) writer.writeInt32(word);
  };
  writer.copyBytes(view, 0, moof.offset);
  writeWords(moofSize, Mp4BoxType.moof);
  writer.copyBox(mfhd);
  writeWords(trafSize, Mp4BoxType.traf);
  writeWords(tfhdSize, Mp4BoxType.tfhd, DEFAULT_BASE_IS_MOOF | (hasIndex ? HAS_DESCRIPTION_INDEX : 0), header.trackId);
  if (header.sampleDescriptionIndex !== null) writer.writeInt32(header.sampleDescriptionIndex);
  writer.copyBox(tfdt);
  writeWords(trunSize, Mp4BoxType.trun, TRUN_VERSION_AND_FLAGS, samples.length);
  writer.writeInt32(header.baseDataOffset + dataOffset + sizeChange);
  for (const sample of spreadSamples(samples, targetDuration)) {
    writeWords(sample.duration, sample.size, sample.flags, sample.compositionOffset);
  }
  if (saio) writeWords(SAIO_SIZE, Mp4BoxType.saio, 0, 1, saio.readUint32() + sizeChange);
  for (const box of sampleGroups) writer.copyBox(box);
  for (const box of psshBoxes) writer.copyBox(box);
  return writer.bytes;
}

function sumSizes(boxes: readonly Mp4Box[]): number {
  return boxes.reduce((sum, box) => sum + box.size, 0);
}

/**
 * Gives the samples new times, evenly spaced in the order in which they are shown. Their order in the file, in which
 * they are decoded, stays.
 */
function spreadSamples(samples: readonly TrackSample[], targetDuration: number): TrackSample[] {
  const ranks = rankByPresentationTime(samples);
  const slot = (rank: number) => Math.round((targetDuration * rank) / samples.length);
  let decodeTime = 0;
  return samples.map((sample, i) => {
    const shownAt = slot(ranks[i]);
    const duration = slot(ranks[i] + 1) - shownAt;
    const compositionOffset = shownAt - decodeTime + samples[0].compositionOffset;
    decodeTime += duration;
    return { ...sample, duration, compositionOffset };
  });
}

function rankByPresentationTime(samples: readonly TrackSample[]): number[] {
  let decodeTime = 0;
  const times = samples.map((sample) => {
    const time = decodeTime + sample.compositionOffset;
    decodeTime += sample.duration;
    return time;
  });
  const ranks: number[] = [];
  times
    .map((_, i) => i)
    .sort((a, b) => times[a] - times[b] || a - b)
    .forEach((sample, rank) => {
      ranks[sample] = rank;
    });
  return ranks;
}
