import { toDataView } from '../untrusted-data';
import { findAllChildBoxes, findChildBox, findMp4Box, type Mp4Box } from './box-reader';
import { Mp4BoxType } from './box-types';

/**
 * The highest plausible number of samples, for a box that has no bytes for each sample. A higher number is damaged
 * data.
 */
const MAX_IMPLICIT_SAMPLES = 10_000;

const SAMPLE_DURATION = 0x100;
const SAMPLE_SIZE = 0x200;
const SAMPLE_FLAGS = 0x400;
const SAMPLE_COMPOSITION_OFFSET = 0x800;
const FIRST_SAMPLE_FLAGS = 0x4;

export interface TrackFragmentHeader {
  trackId: number;
  baseDataOffset: number;
  /** Null if the box doesn't have this field. */
  sampleDescriptionIndex: number | null;
  sampleDuration: number;
  sampleSize: number;
  sampleFlags: number;
}

/**
 * Finds the box with the samples' default duration, size and flags. If a live segment doesn't have it, it is in the
 * init data.
 */
export function findSampleDefaults(view: DataView, initData: Uint8Array | null): Mp4Box | null {
  return findMp4Box(view, Mp4BoxType.trex) ?? (initData && findMp4Box(toDataView(initData), Mp4BoxType.trex));
}

export function readTrackFragmentHeader(tfhd: Mp4Box, trex: Mp4Box | null = null): TrackFragmentHeader {
  const flags = tfhd.readUint32();
  const readDefault = (flag: number, trexOffset: number) => {
    if (flags & flag) return tfhd.readInt32();
    return trex ? trex.data.getInt32(trex.dataOffset + trexOffset) : 0;
  };
  return {
    trackId: tfhd.readUint32(),
    baseDataOffset: flags & 0x1 ? tfhd.readUint64() : 0,
    sampleDescriptionIndex: flags & 0x2 ? tfhd.readUint32() : null,
    sampleDuration: readDefault(0x8, 12),
    sampleSize: readDefault(0x10, 16),
    sampleFlags: readDefault(0x20, 20),
  };
}

export interface TrackSample {
  duration: number;
  size: number;
  flags: number;
  compositionOffset: number;
}

interface TrackRunHeader {
  flags: number;
  sampleCount: number;
  dataOffset: number;
  firstSampleFlags: number | null;
}

/** Reads the box's fields before the first sample, and leaves the box's cursor there. */
function readTrackRunHeader(trun: Mp4Box): TrackRunHeader {
  const flags = trun.readUint32();
  const header = {
    flags,
    sampleCount: trun.readUint32(),
    dataOffset: flags & 0x1 ? trun.readInt32() : 0,
    firstSampleFlags: flags & FIRST_SAMPLE_FLAGS ? trun.readInt32() : null,
  };
  // Throws if there are more samples than fit into the box: a damaged number could take all memory.
  const fields = [SAMPLE_DURATION, SAMPLE_SIZE, SAMPLE_FLAGS, SAMPLE_COMPOSITION_OFFSET];
  const sampleBytes = 4 * fields.filter((field) => flags & field).length;
  const limit = sampleBytes ? (trun.size - trun.cursor + 4) / sampleBytes : MAX_IMPLICIT_SAMPLES;
  if (header.sampleCount > limit) throw new RangeError(`Bad sample count: ${header.sampleCount}`);
  return header;
}

export function readTrackRun(
  trun: Mp4Box,
  defaults: TrackFragmentHeader,
): { dataOffset: number; samples: TrackSample[] } {
  const { flags, sampleCount, dataOffset, firstSampleFlags } = readTrackRunHeader(trun);
  const samples: TrackSample[] = [];
  for (let i = 0; i < sampleCount; i++) {
    const sample = {
      duration: flags & SAMPLE_DURATION ? trun.readInt32() : defaults.sampleDuration,
      size: flags & SAMPLE_SIZE ? trun.readInt32() : defaults.sampleSize,
      flags: defaults.sampleFlags,
      compositionOffset: 0,
    };
    if (i === 0 && firstSampleFlags !== null) sample.flags = firstSampleFlags;
    else if (flags & SAMPLE_FLAGS) sample.flags = trun.readInt32();
    if (flags & SAMPLE_COMPOSITION_OFFSET) sample.compositionOffset = trun.readInt32();
    samples.push(sample);
  }
  return { dataOffset, samples };
}

/** Returns how many seconds the samples last. NaN if there are none. */
export function getTrafDuration(traf: Mp4Box, timescale: number, trex: Mp4Box | null = null): number {
  const tfhd = findChildBox(traf, Mp4BoxType.tfhd);
  const truns = findAllChildBoxes(traf, Mp4BoxType.trun);
  if (!tfhd || !truns.length) return Number.NaN;
  const header = readTrackFragmentHeader(tfhd, trex);
  let ticks = 0;
  for (const trun of truns) for (const { duration } of readTrackRun(trun, header).samples) ticks += duration;
  return ticks / timescale;
}
