import type { FragmentInfo } from '../../media/segments/fragment-info';
import { BufferFeature, type MediaSourceBuffer } from '../../media/source-buffers';
import type { LoaderContext } from '../loader-context';
import type { StreamTrack } from './stream-track';

/** If a buffer is full, its limits shrink by this factor, but never to less than `LEAST_READAHEAD_SECONDS` of media. */
const QUOTA_SHRINK_FACTOR = 0.8;
const LEAST_READAHEAD_SECONDS = 10;
/** Seconds of played media that are kept when a full buffer makes room. */
const KEPT_BEHIND_SECONDS = 5;

/** Keeps playback going if a source buffer is full: removes media, and from then on appends less at once. */
export class FullBufferRelief {
  /** How many bytes to append at once, for tracks whose buffer was full. */
  private readonly mostBytes = new Map<StreamTrack, number>();

  constructor(private readonly loader: LoaderContext) {}

  /** How many bytes to append at once. Always enough for one second of the current format. */
  getMostBytes(track: StreamTrack): number {
    return Math.max(this.mostBytes.get(track) || Number.POSITIVE_INFINITY, Math.ceil(track.maxAppendedBitrate));
  }

  /**
   * Makes room after `byteCount` bytes of a piece didn't fit into the buffer. Returns false if nothing helps, because
   * this format is too much for the device.
   */
  relieve(track: StreamTrack, buffer: MediaSourceBuffer, piece: FragmentInfo, byteCount: number): boolean {
    const { currentTime, rebuffered } = this.loader;
    this.lowerBufferLimits(track);
    const isLessTried = this.appendLessAtOnce(track, byteCount);
    if (!buffer.supports(BufferFeature.REMOVE) || buffer.isUpdating()) {
      this.loader.publish('reattachrequired');
      return true;
    }
    // Nothing helps if playback waits for this track, no room could be made, and smaller pieces aren't possible.
    return (
      this.makeRoom(track, piece) || isLessTried || !rebuffered || track.buffered.getSecondsAfter(currentTime) >= 1
    );
  }

  private lowerBufferLimits(track: StreamTrack): void {
    const { policy, videoTrack } = this.loader;
    const leastBytes = LEAST_READAHEAD_SECONDS * track.maxAppendedBitrate;
    const shrink = (limit: number, least = leastBytes) =>
      limit > least ? Math.max(least, Math.floor(limit * QUOTA_SHRINK_FACTOR)) : limit;
    const limits =
      track === videoTrack
        ? (['videoBufferBytes', 'lockedVideoBufferBytes'] as const)
        : (['audioBufferBytes', 'lockedAudioBufferBytes'] as const);
    for (const limit of limits) policy[limit] = shrink(policy[limit]);
    policy.maxBufferSeconds = shrink(policy.maxBufferSeconds, LEAST_READAHEAD_SECONDS);
  }

  /**
   * Halves the number of bytes that are appended at once, but not below one second of media. Returns whether that was
   * possible.
   */
  private appendLessAtOnce(track: StreamTrack, byteCount: number): boolean {
    // If more bytes were appended than `getMostBytes` allows, the media couldn't be cut, and a lower limit wouldn't
    // help.
    if (byteCount <= Math.ceil(track.maxAppendedBitrate) || byteCount > this.getMostBytes(track)) return false;
    this.mostBytes.set(track, byteCount >> 1);
    this.loader.pumpSoonTimer.startTimerIfIdle();
    return true;
  }

  /**
   * Removes buffered media that is played later than the piece that didn't fit. If there is none, removes media that
   * was played. Returns whether anything was removed.
   */
  private makeRoom({ buffered }: StreamTrack, { pieceEnd, startTime }: FragmentInfo): boolean {
    buffered.forget();
    const { present } = buffered;
    const beyond = present.find(({ start }) => start > pieceEnd);
    const playedEnd = Math.min(this.loader.currentTime, startTime) - KEPT_BEHIND_SECONDS;
    // When the browser has removed the media, it fires an event. That starts the next attempt to append.
    if (beyond) buffered.remove(beyond.start, buffered.getFinalEnd());
    else if (present[0]?.start < playedEnd) buffered.remove(0, playedEnd);
    else return false;
    return true;
  }
}
