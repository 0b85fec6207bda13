import type { MediaTime } from '../media/time-lines';
import type { MediaSpan } from './buffers/media-changes';
import type { StreamTrack } from './buffers/stream-track';
import type { LoaderContext } from './loader-context';

/**
 * A hole is reported this many seconds before playback reaches it. The position is updated more often than that, so no
 * hole is missed.
 */
const LOOK_AHEAD = 1;
/** An element that has stopped several times needs up to this many seconds of media before it goes on. */
const MOST_NEEDED_SECONDS = 3.5;
/** Browsers have already read this many seconds of the media ahead of playback. */
const READ_AHEAD_SECONDS = 1;

/**
 * Reports a hole in the buffered media shortly before playback reaches it, if nothing will fill it and there is media
 * behind it.
 */
export class HoleWatch {
  /**
   * Where the browser has thrown away the rest of a segment that was being played; else NaN. Even if that media is
   * fetched again, elements go on with it only after a seek.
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

  /** Call after a seek. Checks whether the browser has thrown away media at the new position. */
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

  /**
   * Reports a hole that playback will reach soon. Call with each update of the position, and whenever the buffers have
   * changed.
   */
  look(): void {
    const { loader } = this;
    // At its start, a live stream may still have to seek to where both audio and video begin. Until then, nothing
    // counts as a hole.
    const hole = loader.awaitsPicture && loader.syncSeekPending ? null : this.findHole(loader.currentTime);
    // What the browser has thrown away may still be fetched again before playback gets there.
    const isChanging = loader.seeking || !Number.isNaN(this.breakTime);
    const seconds = isChanging ? LOOK_AHEAD : MOST_NEEDED_SECONDS;
    if (!hole || hole.start > loader.currentTime + seconds * loader.requestSizer.playbackRate) return;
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
    // The hole of one track may lead into one of the other, so the search goes on until both have media.
    for (let next = findMedia(end); next !== end; next = findMedia(end)) {
      if (Number.isNaN(next)) return null;
      end = next;
    }
    return end > Math.max(start, time) || isBroken ? { start, end } : null;
  }
}
