import type { DomListenerGroup } from '../../base/dom/dom-listener-group';
import type { MediaElement } from '../../media/element/media-element';
import { isClockTime } from '../../media/time-lines';
import { getLastRangeEnd } from '../../media/time-ranges';
import type { PlayerContext } from './player-context';

/** Seconds. An element that is so close to the start can play: a seek while its first media comes breaks some. */
const START_TOLERANCE = 0.1;

/** Seconds by which a seek may end beside its target. */
const TOLERANCE = 1;

/** Brings the media element to where the video is to start. */
export class StartPosition {
  /** Waits until the element can seek; NaN when nothing waits. */
  private pending = Number.NaN;
  /** Where the element has been sent, until it gets there. */
  private target = Number.NaN;

  constructor(private readonly player: PlayerContext) {}

  reset(): void {
    this.pending = this.target = Number.NaN;
  }

  /** The element knows its media. Answers false when a seek took its place. */
  apply(element: MediaElement): boolean {
    const { videoData, config, seeking, playback } = this.player;
    if (!videoData.startSeconds || seeking.timeline) return true;
    if (!config.experiments.isEnabled('html5_utc_start_seconds_killswitch') && this.seekToUtcStart()) return false;

    const start = seeking.toMediaTime(videoData.startSeconds);
    if (Math.abs(start - element.getCurrentTime()) <= START_TOLERANCE) return true;
    const seekable = element.getSeekable();
    if (seekable.length) {
      this.target = this.limitToSeekable(start, seekable);
      element.seekTo(this.target);
    } else {
      this.pending = start;
      playback.pauseVideo(true);
    }
    return true;
  }

  /** Only live streams have such starts. One that is fetched by number also takes plain starts by a seek. */
  private seekToUtcStart(): boolean {
    const { live, videoData, seeking } = this.player;
    const { initialStartSeconds: start, playbackStarted } = videoData;
    const target = live.place.take();
    // Another element goes on where the last one was.
    const isPlain = start && !playbackStarted && !isClockTime(start);
    if (!Number.isNaN(target)) seeking.seekTo(target, true);
    else if (isPlain && videoData.isManifestless()) seeking.seekTo(start, true);
    return !Number.isNaN(target);
  }

  private limitToSeekable(start: number, seekable: TimeRanges): number {
    const end = getLastRangeEnd(seekable);
    if (this.player.config.experiments.isEnabled('html5_clamp_on_loaded_metadata_killswitch')) {
      return Math.max(Math.min(start, end), seekable.start(0));
    }
    return Number.isFinite(start) ? start : end;
  }

  /** The element is on its way there. */
  isUnderWay(element: MediaElement): boolean {
    return Math.abs(element.getCurrentTime() - this.target) <= TOLERANCE;
  }

  /** The viewer may go elsewhere before the element has got there. */
  followSeek(element: MediaElement): void {
    if (!this.isUnderWay(element)) this.target = Number.NaN;
  }

  /**
   * The element's seek is over. Chromium forgets where it went if it was paused in the last moments of its first one: it
   * says that it stands at 0.
   */
  confirm(element: MediaElement): void {
    const { target } = this;
    this.target = Number.NaN;
    if (element.isPaused() && element.getCurrentTime() < target - TOLERANCE) element.seekTo(target);
  }

  /** More media has come. */
  applyPending(element: MediaElement, listeners: DomListenerGroup): void {
    const seekable = element.getSeekable();
    if (!seekable.length || !(seekable.end(0) > this.pending)) return;
    this.target = this.pending;
    this.pending = Number.NaN;
    element.seekTo(this.target);
    const record = listeners.listen(element, 'canplay', () => {
      listeners.unlisten(record);
      // It may have been paused meanwhile.
      const { playbackStart, states } = this.player;
      if (states.state.isEffectivelyPlaying()) playbackStart.startElementPlayback();
    });
  }
}
