import { isClockTime, type PlayerTime } from '../../media/time-lines';
import type { PlayerContext } from './player-context';

/**
 * Remembers where somebody watches a live stream, if this isn't at its live head (the newest media): the stream may
 * have to be loaded again. The place is in seconds of the wall clock, because the stream's own times may have changed
 * by then.
 */
export class LivePlace {
  /** The time at which some media reached the service, minus the player time of the same media. In seconds. */
  private clockDistance = Number.NaN;
  /**
   * Where the next loader is to continue, in seconds of the wall clock. Without this, a loader begins at the live head.
   * 0 if the viewer has sought somewhere else in the meantime.
   */
  private wanted: number | undefined;

  constructor(private readonly player: PlayerContext) {}

  reset(): void {
    this.clockDistance = Number.NaN;
    this.wanted = undefined;
  }

  /** Updates `clockDistance`. Called with each update of the position. */
  follow(time: PlayerTime): void {
    // If the media at this position hasn't loaded yet, the result is NaN, and the last distance stays.
    this.clockDistance = this.player.live.getLiveIngestionTime() - time || this.clockDistance;
  }

  /** Returns the viewer's place in seconds of the wall clock, or undefined if it is at the live head. */
  find(): number | undefined {
    const { live, seeking, videoData } = this.player;
    // Before playback has started, returns the place where it was to start.
    if (!videoData.playbackStarted) return (this.wanted ?? videoData.initialStartSeconds) || undefined;
    const isBehind = videoData.isLiveWithDvr() && !live.isAtLiveHead(undefined, true);
    return (isBehind && seeking.getCurrentTime() + this.clockDistance) || undefined;
  }

  /** Stores the viewer's place. Called before another loader takes over. */
  keep(): void {
    if (this.wanted === 0) return;
    this.wanted = this.player.videoData.isManifestless() ? this.find() : undefined;
  }

  /** Forgets the stored place if the element has no media yet. Called when the viewer seeks. */
  leave(): void {
    if (!this.player.mediaElement?.getReadyState()) this.wanted = 0;
  }

  /**
   * Returns the player time at which the stream is to begin, and forgets the stored place. Returns NaN if there is
   * none.
   */
  take(): PlayerTime {
    const { live, seeking, videoData } = this.player;
    const { initialStartSeconds, manifest, playbackStarted } = videoData;
    const start = this.wanted ?? (playbackStarted ? 0 : initialStartSeconds);
    this.wanted = undefined;
    if (!manifest || !isClockTime(start) || !videoData.isLiveWithDvr()) return Number.NaN;
    const end = seeking.getSeekableEnd();
    const time = end - manifest.getIngestionTimeAt(seeking.toMediaTime(end)) + start;
    // If the place is so old that the stream no longer contains it, playback begins with the oldest media.
    return time < seeking.getSeekableStart() ? live.findWindowEntry() : time;
  }
}
