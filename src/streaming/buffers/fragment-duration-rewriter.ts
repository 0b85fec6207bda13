import { findMp4Box, getMoofEnd } from '../../media/mp4/box-reader';
import { Mp4BoxType } from '../../media/mp4/box-types';
import { type DurationMismatch, rewriteMoofSampleTiming } from '../../media/mp4/fragment-rewrite';
import { byteRangeFromLength } from '../../media/segments/byte-range';
import { MediaChunk } from '../../media/segments/media-chunk';
import { toBytes, toDataView } from '../../media/untrusted-data';
import { joinBytes } from './fmp4-timestamp-processor';

/** Of the media after the header, which begins with them. */
const SIZE_BYTES = 4;

const getOwnBytes = (chunk: MediaChunk) => toBytes(chunk.getChunkDataView());

/** Gives fragments another duration, also when their header arrives in two pieces. */
export class FragmentDurationRewriter {
  /** Begins with a fragment header whose rest hasn't arrived yet. */
  heldChunk: MediaChunk | null = null;

  constructor(private readonly reportMismatch: (mismatch: DurationMismatch) => void) {}

  /** The chunks to go on with: none while the header isn't complete. What can't be rewritten stays as it is. */
  rewriteFragmentDuration(chunk: MediaChunk, targetTicks: number): MediaChunk[] {
    this.dropStaleChunk(chunk);
    return (targetTicks > 0 && this.rewrite(chunk, targetTicks)) || this.flushPendingJoin(chunk);
  }

  private rewrite(chunk: MediaChunk, targetTicks: number): MediaChunk[] | null {
    const held = this.heldChunk;
    const bytes = held ? joinBytes(getOwnBytes(held), getOwnBytes(chunk)) : getOwnBytes(chunk);
    const view = toDataView(bytes);
    const moofEnd = getMoofEnd(view);
    if (!moofEnd || moofEnd + SIZE_BYTES > bytes.length) {
      // Nothing follows the end of a segment that could complete the header.
      if (!held && !chunk.info.endsSegment) this.heldChunk = chunk;
      return null;
    }
    // Each of several fragments lasts only a part of their segment.
    if (moofEnd + view.getUint32(moofEnd) < (chunk.info.range?.length ?? 0)) return null;
    const header = rewriteMoofSampleTiming(view, targetTicks, this.reportMismatch, chunk.info.stream.initData);
    if (!header) return null;
    this.heldChunk = null;
    return this.replaceHeader(chunk, held, header, moofEnd);
  }

  private replaceHeader(chunk: MediaChunk, held: MediaChunk | null, header: Uint8Array, moofEnd: number): MediaChunk[] {
    const [, rest] = chunk.splitMediaChunk(moofEnd - (held?.info.length ?? 0));
    const { info, liveMetadata } = held ?? chunk;
    const hasInit = !!findMp4Box(toDataView(header), Mp4BoxType.moov);
    const headerRange = byteRangeFromLength(0, header.length);
    const headerInfo = info.sliceFragmentInfo(info.offset, moofEnd, false);
    const first = new MediaChunk(headerInfo, header, headerRange, headerRange, hasInit);
    first.liveMetadata = liveMetadata;
    return [first, rest];
  }

  /** Lets a held chunk go on unchanged, followed by the given one. */
  flushPendingJoin(chunk: MediaChunk): MediaChunk[] {
    if (this.heldChunk === chunk) return [];
    this.dropStaleChunk(chunk);
    const held = this.heldChunk;
    this.heldChunk = null;
    return held ? [held, chunk] : [chunk];
  }

  /** After a jump the rest of a held chunk never comes. */
  private dropStaleChunk(chunk: MediaChunk): void {
    if (this.heldChunk && !this.heldChunk.info.isContiguousFragment(chunk.info)) this.heldChunk = null;
  }
}
