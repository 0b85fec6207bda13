import type { FragmentInfo } from '../../media/segments/fragment-info';
import { MediaChunk } from '../../media/segments/media-chunk';

/** More than a minute of audio. */
const MAX_BYTES = 2_000_000;

/**
 * Keeps received audio that a seek drops from the queue, where it waits for its picture. Once playback comes back, it is
 * queued again instead of fetched. Segments that are requested by number aren't kept, since their timestamps were
 * changed to fit the media before them.
 */
export class DroppedAudio {
  /**
   * The appended part of the last segment, while that is incomplete. After a seek, the segment must be appended again
   * from its start: browsers can't read the rest alone.
   */
  private begun: MediaChunk[] = [];
  /** Newest first. The chunks of one queue are in the order of the file. */
  private chunks: readonly MediaChunk[] = [];

  noteAppended(chunk: MediaChunk): void {
    const { offset, endsSegment } = chunk.info;
    if (!offset || endsSegment) this.begun = [];
    if (!endsSegment && offset < MAX_BYTES && isKept(chunk)) this.begun.push(copy(chunk));
  }

  /** Call before the queue is cleared. */
  keep(queue: readonly MediaChunk[]): void {
    let bytes = 0;
    this.chunks = [...this.begun, ...queue.filter(isKept).map(copy), ...this.chunks].filter(
      ({ buffer }) => (bytes += buffer.length) < MAX_BYTES,
    );
    this.begun = [];
  }

  /** Returns the kept chunks that follow `piece` without a gap. */
  findAfter(piece: FragmentInfo): readonly MediaChunk[] {
    let last = piece;
    return this.chunks.filter(({ info }) => {
      const follows = last.isContiguousFragment(info);
      if (follows) last = info;
      return follows;
    });
  }

  remove(taken: readonly MediaChunk[]): void {
    this.chunks = this.chunks.filter((chunk) => !taken.includes(chunk));
  }

  clear(): void {
    this.begun = [];
    this.chunks = [];
  }
}

const isKept = ({ info }: MediaChunk) => !!info.range && !info.stream.info.video;

/** Copies the few bytes of the chunk, because the memory of its whole answer is soon reused for other media. */
const copy = (chunk: MediaChunk) => new MediaChunk(chunk.info, chunk.copyChunkBytes());
