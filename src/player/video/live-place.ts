import { isClockTime, type PlayerTime } from '../../media/time-lines';
import type { PlayerContext } from './player-context';

/**
 * Keeps the place where somebody watches a live stream behind its head, for whoever loads it anew. It counts in seconds of
 * the wall clock: the stream's times may begin elsewhere by then.
 */
export class LivePlace {
  /** Seconds from the told time to the clock at which its media reached the service. */
  private clockDistance = Number.NaN;
  /** Where a loader that begins at the head is to be led back to; 0 when the viewer has gone elsewhere meanwhile. */
  private wanted: number | undefined;

  constructor(private readonly player: PlayerContext) {}

  reset(): void {
    this.clockDistance = Number.NaN;
    this.wanted = undefined;
  }

  /** Due with each update of the position. */
  follow(time: PlayerTime): void {
    // Media that hasn't been seen yet doesn't tell.
    this.clockDistance = this.player.live.getLiveIngestionTime() - time || this.clockDistance;
  }

  /** Undefined at the head. */
  find(): number | undefined {
    const { live, seeking, videoData } = this.player;
    // It may have failed on its way there.
    if (!videoData.playbackStarted) return (this.wanted ?? videoData.initialStartSeconds) || undefined;
    const isBehind = videoData.isLiveWithDvr() && !live.isAtLiveHead(undefined, true);
    return (isBehind && seeking.getCurrentTime() + this.clockDistance) || undefined;
  }

  /** Due before another loader takes over. */
  keep(): void {
    if (this.wanted === 0) return;
    this.wanted = this.player.videoData.isManifestless() ? this.find() : undefined;
  }

  /** The viewer goes elsewhere, perhaps before the stream is back. */
  leave(): void {
    if (!this.player.mediaElement?.getReadyState()) this.wanted = 0;
  }

  /** Where the stream has the place at which it is to begin; NaN without one. */
  take(): PlayerTime {
    const { live, seeking, videoData } = this.player;
    const { initialStartSeconds, manifest, playbackStarted } = videoData;
    const start = this.wanted ?? (playbackStarted ? 0 : initialStartSeconds);
    this.wanted = undefined;
    if (!manifest || !isClockTime(start) || !videoData.isLiveWithDvr()) return Number.NaN;
    const end = seeking.getSeekableEnd();
    const time = end - manifest.getIngestionTimeAt(seeking.toMediaTime(end)) + start;
    // The window may have moved on since.
    return time < seeking.getSeekableStart() ? live.findWindowEntry() : time;
  }
}
