import { findMp4Box, getMoofEnd } from '../../media/mp4/box-reader';
import { Mp4BoxType } from '../../media/mp4/box-types';
import { type DurationMismatch, rewriteMoofSampleTiming } from '../../media/mp4/fragment-rewrite';
import { byteRangeFromLength } from '../../media/segments/byte-range';
import { MediaChunk } from '../../media/segments/media-chunk';
import { toBytes, toDataView } from '../../media/untrusted-data';
import { joinBytes } from './fmp4-timestamp-processor';

/** Every MP4 box begins with its size, which takes this many bytes. */
const SIZE_BYTES = 4;

const getOwnBytes = (chunk: MediaChunk) => toBytes(chunk.getChunkDataView());

/** Changes the duration of media fragments, even if their header arrives in two pieces. */
export class FragmentDurationRewriter {
  /** The first part of a fragment header, held until the rest arrives. */
  heldChunk: MediaChunk | null = null;

  constructor(private readonly reportMismatch: (mismatch: DurationMismatch) => void) {}

  /**
   * Returns the chunks to append: none while the header is incomplete, and unchanged ones if the duration can't be
   * changed.
   */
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
      // Waits for the rest of the header, but not at the end of a segment, where no more data follows.
      if (!held && !chunk.info.endsSegment) this.heldChunk = chunk;
      return null;
    }
    // A segment with several fragments isn't changed: `targetTicks` is the duration of all of them, not of the first
    // one.
    if (moofEnd + view.getUint32(moofEnd) < (chunk.info.range?.length ?? bytes.length)) return null;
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

  /** Returns the given chunk unchanged. If another chunk was held back, that one comes first. */
  flushPendingJoin(chunk: MediaChunk): MediaChunk[] {
    if (this.heldChunk === chunk) return [];
    this.dropStaleChunk(chunk);
    const held = this.heldChunk;
    this.heldChunk = null;
    return held ? [held, chunk] : [chunk];
  }

  /** Forgets the held chunk if `chunk` doesn't continue it. After a seek, the rest of its header never arrives. */
  private dropStaleChunk(chunk: MediaChunk): void {
    if (this.heldChunk && !this.heldChunk.info.isContiguousFragment(chunk.info)) this.heldChunk = null;
  }
}
