import type { DomListenerGroup } from '../../base/dom/dom-listener-group';
import type { MediaElement } from '../../media/element/media-element';
import { getLastRangeEnd } from '../../media/time-ranges';
import type { PlayerContext } from './player-context';

/** Starts beyond this are seconds of the wall clock, not of the media. */
const FIRST_UTC_START = 1_000_000_000;

/** Brings the media element to where the video is to start. */
export class StartPosition {
  /** Waits until the element can seek; NaN when nothing waits. */
  private pending = Number.NaN;

  constructor(private readonly player: PlayerContext) {}

  reset(): void {
    this.pending = Number.NaN;
  }

  /** The element knows its media. Answers false when a seek took its place. */
  apply(element: MediaElement): boolean {
    const { videoData, config, seeking, playback } = this.player;
    if (!videoData.startSeconds || seeking.timeline) return true;
    if (!config.experiments.isEnabled('html5_utc_start_seconds_killswitch') && this.seekToUtcStart()) return false;

    const start = seeking.toMediaTime(videoData.startSeconds);
    const seekable = element.getSeekable();
    if (seekable.length) {
      element.seekTo(this.limitToSeekable(start, seekable));
    } else {
      this.pending = start;
      playback.pauseVideo(true);
    }
    return true;
  }

  /** Only live streams have such starts. One that is fetched by number also takes plain starts by a seek. */
  private seekToUtcStart(): boolean {
    const { videoData, seeking } = this.player;
    const { manifest, initialStartSeconds: start } = videoData;
    const isUtcStart = Number.isFinite(start) && start > FIRST_UTC_START;
    if (manifest && isUtcStart && videoData.isLiveWithDvr()) {
      const end = seeking.getSeekableEnd();
      const target = end - manifest.getIngestionTimeAt(seeking.toMediaTime(end)) + start;
      if (Number.isNaN(target)) return false;
      seeking.seekTo(target, true);
      return true;
    }
    if (start && videoData.isManifestless()) seeking.seekTo(start, true);
    return false;
  }

  private limitToSeekable(start: number, seekable: TimeRanges): number {
    const end = getLastRangeEnd(seekable);
    if (this.player.config.experiments.isEnabled('html5_clamp_on_loaded_metadata_killswitch')) {
      return Math.max(Math.min(start, end), seekable.start(0));
    }
    return Number.isFinite(start) ? start : end;
  }

  /** More media has come. */
  applyPending(element: MediaElement, listeners: DomListenerGroup): void {
    const seekable = element.getSeekable();
    if (!seekable.length || !(seekable.end(0) > this.pending)) return;
    element.seekTo(this.pending);
    this.pending = Number.NaN;
    const record = listeners.listen(element, 'canplay', () => {
      listeners.unlisten(record);
      // It may have been paused meanwhile.
      const { playbackStart, states } = this.player;
      if (states.state.isEffectivelyPlaying()) playbackStart.startElementPlayback();
    });
  }
}
