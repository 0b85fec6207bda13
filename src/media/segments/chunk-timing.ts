import { ContainerType } from '../media-format';
import {
  findAllMp4Boxes,
  findChildBox,
  findMp4Box,
  getBaseMediaDecodeTime,
  getInitTimescale,
  getSidxTimescale,
  parseSidx,
  setBaseMediaDecodeTime,
} from '../mp4/box-reader';
import { Mp4BoxType } from '../mp4/box-types';
import { findSampleDefaults, getTrafDuration } from '../mp4/track-fragment';
import { readUntrusted, toDataView } from '../untrusted-data';
import { EbmlReader, WebmId } from '../webm/ebml-reader';
import type { MediaChunk } from './media-chunk';

const isWebm = (chunk: MediaChunk) => chunk.info.stream.info.containerType === ContainerType.WEBM;

/** Returns how many ticks a second has in an MP4 chunk's times. NaN if unknown. */
export function getChunkTimescale({ buffer, info }: MediaChunk): number {
  const { initData } = info.stream;
  return readUntrusted(() => {
    const sidx = findMp4Box(toDataView(buffer), Mp4BoxType.sidx);
    const ownTimescale = (sidx && getSidxTimescale(sidx)) || getInitTimescale(buffer);
    return ownTimescale || (initData && getInitTimescale(initData)) || Number.NaN;
  }, Number.NaN);
}

/**
 * Returns the unit of the chunk's times, in nanoseconds. Reads it from the stream's init data, or from `ownBytes` if
 * the chunk may have a header of its own.
 */
function getTimecodeScale(chunk: MediaChunk, ownBytes: DataView): number {
  const { initData } = chunk.info.stream;
  const view = initData && !chunk.mayCarryInit ? toDataView(initData) : ownBytes;
  return new EbmlReader(view).getTimecodeScale();
}

/** Returns the start in seconds. Reads it from the media data or, if that isn't possible, from the index. */
export function getChunkStartTime(chunk: MediaChunk): number {
  const read = isWebm(chunk) ? readWebmStartTime : readMp4StartTime;
  return readUntrusted(() => read(chunk), Number.NaN) || chunk.info.pieceStart;
}

function readMp4StartTime(chunk: MediaChunk): number {
  const tfdt = findMp4Box(chunk.getBufferView(), Mp4BoxType.tfdt);
  return tfdt ? getBaseMediaDecodeTime(tfdt) / getChunkTimescale(chunk) : Number.NaN;
}

function readWebmStartTime(chunk: MediaChunk): number {
  const view = chunk.getChunkDataView();
  const reader = new EbmlReader(view);
  if (!reader.enterFirstCluster() || !reader.findElement(WebmId.Timecode)) return Number.NaN;
  return (reader.readUintElement() * getTimecodeScale(chunk, view)) / 1e9;
}

/** Changes the start time in the chunk's own bytes. If that isn't possible, returns false and changes nothing. */
export function setChunkStartTime(chunk: MediaChunk, seconds: number): boolean {
  const write = isWebm(chunk) ? writeWebmStartTime : writeMp4StartTime;
  return readUntrusted(() => write(chunk, seconds), false);
}

function writeMp4StartTime(chunk: MediaChunk, seconds: number): boolean {
  const tfdts = findAllMp4Boxes(chunk.getBufferView(), Mp4BoxType.tfdt);
  // Only the first piece of a fragment contains a time. In the others, there is nothing to change.
  if (!tfdts.length) return true;
  const times = tfdts.map(getBaseMediaDecodeTime);
  const shift = Math.round(seconds * getChunkTimescale(chunk)) - times[0];
  if (Number.isNaN(shift)) return false;
  tfdts.forEach((tfdt, i) => {
    setBaseMediaDecodeTime(tfdt, times[i] + shift);
  });
  return true;
}

function writeWebmStartTime(chunk: MediaChunk, seconds: number): boolean {
  const view = chunk.getBufferView();
  const reader = new EbmlReader(view);
  if (!reader.enterFirstCluster() || !reader.findElement(WebmId.Timecode)) return false;
  const { view: field } = reader.enterElement();
  let timecode = Math.floor((1e9 * seconds) / getTimecodeScale(chunk, view));
  if (!(timecode >= 0 && timecode < 256 ** field.byteLength)) return false;
  for (let i = field.byteLength - 1; i >= 0; i--) {
    field.setUint8(i, timecode % 256);
    timecode = Math.floor(timecode / 256);
  }
  return true;
}

/** Returns the duration in seconds. Reads it from the media data or, if that isn't possible, from the index. */
export function getChunkDuration(chunk: MediaChunk): number {
  const read = isWebm(chunk) ? readWebmDuration : readMp4Duration;
  return readUntrusted(() => read(chunk), Number.NaN) || chunk.info.pieceDuration;
}

function readMp4Duration(chunk: MediaChunk): number {
  const view = chunk.getBufferView();
  let duration = 0;
  for (const box of findAllMp4Boxes(view, Mp4BoxType.sidx)) {
    const { subsegmentDurations, timescale } = parseSidx(box);
    if (subsegmentDurations.length && timescale) duration += subsegmentDurations[0] / timescale;
  }
  return duration || sumFragmentDurations(chunk, view);
}

function sumFragmentDurations(chunk: MediaChunk, view: DataView): number {
  const timescale = getChunkTimescale(chunk);
  const defaults = findSampleDefaults(view, chunk.info.stream.initData);
  let duration = 0;
  for (const moof of findAllMp4Boxes(view, Mp4BoxType.moof)) {
    const traf = findChildBox(moof, Mp4BoxType.traf);
    duration += traf ? getTrafDuration(traf, timescale, defaults) : Number.NaN;
  }
  return duration;
}

function readWebmDuration(chunk: MediaChunk): number {
  const view = chunk.getBufferView();
  return new EbmlReader(view).getWebmBlockDuration(getTimecodeScale(chunk, view));
}
