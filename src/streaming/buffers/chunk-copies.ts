/*
 * Derives new chunks from existing ones, either with the media moved to time 0 or without the init
 * data in front. Dropping init data leaves the buffer shared and changes only the range.
 */
import { renameBoxesToSkip } from '../../media/mp4/box-reader';
import { Mp4BoxType } from '../../media/mp4/box-types';
import { ByteRange } from '../../media/segments/byte-range';
import { setChunkStartTime } from '../../media/segments/chunk-timing';
import { MediaChunk } from '../../media/segments/media-chunk';
import { readUntrusted } from '../../media/untrusted-data';
import { EbmlReader, WebmId } from '../../media/webm/ebml-reader';

/** Returns a copy of the chunk whose media starts at time 0, or null if its times can't be changed. */
export function copyStartingAtZero({ info, buffer, range }: MediaChunk): MediaChunk | null {
  // The new time is written into the bytes, so they are copied first to leave the original chunk
  // as it was.
  const copy = new MediaChunk(info, buffer.slice(), range);
  return setChunkStartTime(copy, 0) ? copy : null;
}

export function hideMp4Init(chunk: MediaChunk): MediaChunk {
  const view = chunk.getChunkDataView();
  readUntrusted(() => {
    renameBoxesToSkip(view, Mp4BoxType.moov);
    renameBoxesToSkip(view, Mp4BoxType.ftyp);
  }, undefined);
  // The renamed boxes keep their place in the data, so the range starts where it did.
  return copyWithoutInit(chunk, chunk.range.start);
}

export function cutWebmInit(chunk: MediaChunk): MediaChunk {
  const reader = new EbmlReader(chunk.getChunkDataView());
  const hasCluster = readUntrusted(
    () => reader.enterSegmentIfHeader() && reader.findElement(WebmId.Cluster, true),
    false,
  );
  // If the range starts at 100 and the cluster is at position 40, the copy starts at 140.
  return hasCluster ? copyWithoutInit(chunk, chunk.range.start + reader.position) : chunk;
}

function copyWithoutInit({ info, buffer, range, receivedRange, liveMetadata }: MediaChunk, start: number): MediaChunk {
  const copy = new MediaChunk(info, buffer, new ByteRange(start, range.end), receivedRange);
  copy.liveMetadata = liveMetadata;
  return copy;
}
