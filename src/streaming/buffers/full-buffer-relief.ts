import type { FragmentInfo } from '../../media/segments/fragment-info';
import { BufferFeature, type MediaSourceBuffer } from '../../media/source-buffers';
import type { LoaderContext } from '../loader-context';
import type { StreamTrack } from './stream-track';

/** What a full buffer leaves of the limits, and how many seconds they always allow: playback must be able to go on. */
const QUOTA_SHRINK_FACTOR = 0.8;
const LEAST_READAHEAD_SECONDS = 10;
/** Played media that stays when a full buffer makes room. */
const KEPT_BEHIND_SECONDS = 5;

/** Lets playback go on when a source buffer is full: less is put there from then on, in smaller pieces, and room is made. */
export class FullBufferRelief {
  /** Bytes at once, less than a segment. Only for tracks whose buffer was full. */
  private readonly mostBytes = new Map<StreamTrack, number>();

  constructor(private readonly loader: LoaderContext) {}

  /** How much may be appended at once. A format may need more than a former one. */
  getMostBytes(track: StreamTrack): number {
    return Math.max(this.mostBytes.get(track) || Number.POSITIVE_INFINITY, Math.ceil(track.maxAppendedBitrate));
  }

  /** So many bytes of the piece didn't fit. Answers false when nothing helps: that is too much for the device. */
  relieve(track: StreamTrack, buffer: MediaSourceBuffer, piece: FragmentInfo, byteCount: number): boolean {
    const { currentTime, rebuffered } = this.loader;
    this.lowerBufferLimits(track);
    const isLessTried = this.appendLessAtOnce(track, byteCount);
    if (!buffer.supports(BufferFeature.REMOVE) || buffer.isUpdating()) {
      this.loader.publish('reattachrequired');
      return true;
    }
    // Else playback stands still for lack of this track, and what is there takes all the room.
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

  /** What is too much for a full buffer may fit in pieces, of which none needs to be shorter than a second. */
  private appendLessAtOnce(track: StreamTrack, byteCount: number): boolean {
    // Some media can't be cut.
    if (byteCount <= Math.ceil(track.maxAppendedBitrate) || byteCount > this.getMostBytes(track)) return false;
    this.mostBytes.set(track, byteCount >> 1);
    this.loader.pumpSoonTimer.startTimerIfIdle();
    return true;
  }

  /** Drops what lies beyond the piece that didn't fit, else what has been played. Answers whether there was any. */
  private makeRoom({ buffered }: StreamTrack, { pieceEnd, startTime }: FragmentInfo): boolean {
    buffered.forget();
    const { present } = buffered;
    const beyond = present.find(({ start }) => start > pieceEnd);
    const playedEnd = Math.min(this.loader.currentTime, startTime) - KEPT_BEHIND_SECONDS;
    // Each removal leads to the next attempt.
    if (beyond) buffered.remove(beyond.start, buffered.getFinalEnd());
    else if (present[0]?.start < playedEnd) buffered.remove(0, playedEnd);
    else return false;
    return true;
  }
}
