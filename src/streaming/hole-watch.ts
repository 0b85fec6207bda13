import type { MediaTime } from '../media/time-lines';
import type { MediaSpan } from './buffers/media-changes';
import type { StreamTrack } from './buffers/stream-track';
import type { LoaderContext } from './loader-context';

/** Seconds. The next update of the position comes sooner. */
const LOOK_AHEAD = 1;
/** What browsers have read already of the media to come. */
const READ_AHEAD_SECONDS = 1;

/** Tells the player when it gets to where media is missing for good, once there is some behind. */
export class HoleWatch {
  /**
   * Where a segment broke off that was being played, because the browser threw the rest away; else NaN. When that is there
   * again, elements go on with it only after a seek.
   */
  private breakTime: MediaTime = Number.NaN;

  constructor(private readonly loader: LoaderContext) {}

  onMediaLost({ representation: { index } }: StreamTrack, spans: readonly MediaSpan[]): void {
    const { currentTime } = this.loader;
    const start = Math.min(...spans.map((span) => span.start));
    const time = Math.max(start, currentTime);
    const segmentStart = index.getSegmentStartTime(index.getSegmentNumberAt(time));
    const isBegun = segmentStart < time && segmentStart < currentTime + READ_AHEAD_SECONDS;
    if (isBegun || start <= currentTime) this.breakTime = time;
  }

  /** Playback has been sent elsewhere. What was thrown away there earlier is missed only now. */
  onSeek(): void {
    const { audioTrack, currentTime, mediaSource, videoTrack } = this.loader;
    this.breakTime = Number.NaN;
    if (!mediaSource) return;
    for (const track of [videoTrack, audioTrack]) {
      const { buffered } = track;
      const end = buffered.getPlayableEnd(currentTime);
      const isLost = buffered.findLost(currentTime, Number.POSITIVE_INFINITY) <= end;
      if (isLost && buffered.findNextHole(currentTime) >= end) this.onMediaLost(track, [{ start: end, end }]);
    }
  }

  /** Due with each update of the position, and whenever the buffers have changed. */
  look(): void {
    const { loader } = this;
    // A live stream may still be sent to where both tracks begin.
    const hole = loader.awaitsPicture && loader.syncSeekPending ? null : this.findHole(loader.currentTime);
    if (!hole || hole.start > loader.currentTime + LOOK_AHEAD * loader.requestSizer.playbackRate) return;
    this.breakTime = Number.NaN;
    if (loader.seeking) loader.currentTime = Math.max(loader.currentTime, hole.end);
    loader.publish('holeahead', hole);
  }

  private findHole(time: MediaTime): MediaSpan | null {
    const { videoTrack, audioTrack } = this.loader;
    const tracks = [videoTrack.buffered, audioTrack.buffered];
    const findMedia = (from: MediaTime) => Math.max(...tracks.map((buffered) => buffered.findMedia(from)));
    const isBroken = !Number.isNaN(this.breakTime);
    const start = isBroken ? this.breakTime : Math.min(...tracks.map((buffered) => buffered.findNextHole(time)));
    let end = Math.max(start, time);
    // Behind the hole of one track may lie that of the other.
    for (let next = findMedia(end); next !== end; next = findMedia(end)) {
      if (Number.isNaN(next)) return null;
      end = next;
    }
    return end > Math.max(start, time) || isBroken ? { start, end } : null;
  }
}
