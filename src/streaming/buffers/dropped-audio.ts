import type { FragmentInfo } from '../../media/segments/fragment-info';
import type { MediaChunk } from '../../media/segments/media-chunk';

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
    if (!endsSegment && isKept(chunk)) this.begun.push(chunk);
  }

  /** Call before the queue is cleared. */
  keep(queue: readonly MediaChunk[]): void {
    let bytes = 0;
    this.chunks = [...this.begun, ...queue.filter(isKept), ...this.chunks].filter(
      ({ range }) => (bytes += range.length) < MAX_BYTES,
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

  needsMemory(memory: ArrayBufferLike): boolean {
    return [...this.begun, ...this.chunks].some(({ buffer }) => buffer.buffer === memory);
  }

  clear(): void {
    this.begun = [];
    this.chunks = [];
  }
}

const isKept = ({ info }: MediaChunk) => !!info.range && !info.stream.info.video;
