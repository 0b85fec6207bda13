import { isClockTime, type PlayerTime } from '../../media/time-lines';
import type { PlayerContext } from './player-context';

/**
 * Remembers where somebody watches a live stream behind its head, in case the stream is loaded again. The place is in
 * seconds of the wall clock, as the stream's own times may have changed by then.
 */
export class LivePlace {
  /** Seconds from the player time of some media to the wall clock time at which this media reached the service. */
  private clockDistance = Number.NaN;
  /**
   * Where the next loader is to continue, as it begins at the live head. 0 if the viewer has sought elsewhere since.
   */
  private wanted: number | undefined;

  constructor(private readonly player: PlayerContext) {}

  reset(): void {
    this.clockDistance = Number.NaN;
    this.wanted = undefined;
  }

  /** Called with each update of the position. */
  follow(time: PlayerTime): void {
    // For media that hasn't loaded yet the result is NaN: then the last distance stays.
    this.clockDistance = this.player.live.getLiveIngestionTime() - time || this.clockDistance;
  }

  /** Returns the place on the wall clock, or undefined at the live head. */
  find(): number | undefined {
    const { live, seeking, videoData } = this.player;
    // Before playback has started, the place is where it was to start.
    if (!videoData.playbackStarted) return (this.wanted ?? videoData.initialStartSeconds) || undefined;
    const isBehind = videoData.isLiveWithDvr() && !live.isAtLiveHead(undefined, true);
    return (isBehind && seeking.getCurrentTime() + this.clockDistance) || undefined;
  }

  /** Called before another loader takes over. */
  keep(): void {
    if (this.wanted === 0) return;
    this.wanted = this.player.videoData.isManifestless() ? this.find() : undefined;
  }

  /** Called when the viewer seeks. If the element has no media yet, the remembered place is dropped. */
  leave(): void {
    if (!this.player.mediaElement?.getReadyState()) this.wanted = 0;
  }

  /** Returns the player time at which the stream is to begin, and forgets the place. NaN if there is none. */
  take(): PlayerTime {
    const { live, seeking, videoData } = this.player;
    const { initialStartSeconds, manifest, playbackStarted } = videoData;
    const start = this.wanted ?? (playbackStarted ? 0 : initialStartSeconds);
    this.wanted = undefined;
    if (!manifest || !isClockTime(start) || !videoData.isLiveWithDvr()) return Number.NaN;
    const end = seeking.getSeekableEnd();
    const time = end - manifest.getIngestionTimeAt(seeking.toMediaTime(end)) + start;
    // The place may have left the stream's window since.
    return time < seeking.getSeekableStart() ? live.findWindowEntry() : time;
  }
}
