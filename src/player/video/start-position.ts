import type { DomListenerGroup } from '../../base/dom/dom-listener-group';
import type { MediaElement } from '../../media/element/media-element';
import { isClockTime } from '../../media/time-lines';
import { getLastRangeEnd } from '../../media/time-ranges';
import type { PlayerContext } from './player-context';

/**
 * Seconds. An element that is closer than this to the start position plays without a seek, because some elements break
 * if they seek while their first media arrives.
 */
const START_TOLERANCE = 0.1;

/** Seconds by which a seek may miss its target. */
const TOLERANCE = 1;

/** Brings the media element to where the video is to start. */
export class StartPosition {
  /** A start position that waits until the element can seek. NaN if there is none. */
  private pending = Number.NaN;
  /** The start position that the element is seeking to. NaN as soon as it is there. */
  private target = Number.NaN;

  constructor(private readonly player: PlayerContext) {}

  reset(): void {
    this.pending = this.target = Number.NaN;
  }

  /**
   * Moves the element to the start position. Called when the element has its metadata. Returns false if the start is
   * given as a time of the wall clock: the player itself then seeks there.
   */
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

  /**
   * If the start position is a time of the wall clock, seeks there and returns true. Only live streams have such a
   * start. For any other start, returns false. If the stream has no manifest file, seeks there all the same.
   */
  private seekToUtcStart(): boolean {
    const { live, videoData, seeking } = this.player;
    const { initialStartSeconds: start, playbackStarted } = videoData;
    const target = live.place.take();
    // If the element was replaced, playback continues where it was, and not at the first start position.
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

  /** Whether the element is seeking to the start position. */
  isUnderWay(element: MediaElement): boolean {
    return Math.abs(element.getCurrentTime() - this.target) <= TOLERANCE;
  }

  /** Forgets the start position if the viewer seeks elsewhere before the element gets there. */
  followSeek(element: MediaElement): void {
    if (!this.isUnderWay(element)) this.target = Number.NaN;
  }

  /**
   * Called when the element's seek is over. Repeats the seek if the element has lost its position: Chromium reports 0
   * if it is paused at the end of its first seek.
   */
  confirm(element: MediaElement): void {
    const { target } = this;
    this.target = Number.NaN;
    if (element.isPaused() && element.getCurrentTime() < target - TOLERANCE) element.seekTo(target);
  }

  /** Called when more media has arrived. Seeks to the waiting start position as soon as possible. */
  applyPending(element: MediaElement, listeners: DomListenerGroup): void {
    const seekable = element.getSeekable();
    if (!seekable.length || !(seekable.end(0) > this.pending)) return;
    this.target = this.pending;
    this.pending = Number.NaN;
    element.seekTo(this.target);
    const record = listeners.listen(element, 'canplay', () => {
      listeners.unlisten(record);
      // Only plays if the video hasn't been paused in the meantime.
      const { playbackStart, states } = this.player;
      if (states.state.isEffectivelyPlaying()) playbackStart.startElementPlayback();
    });
  }
}
