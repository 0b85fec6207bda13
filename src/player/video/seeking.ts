import { isStellinAppleTv } from '../../base/page/user-agent';
import { OneShotTimer } from '../../base/timing/timers';
import { isClockTime, type MediaTime, type PlayerTime } from '../../media/time-lines';
import { ROUNDING_SECONDS } from '../../streaming/loader-context';
import { PlaybackTimeline } from '../../streaming/playback-timeline';
import type { StreamingLoader } from '../../streaming/streaming-loader';
import { getNativeLiveHeadSeconds } from '../../videodata/video-data-questions';
import { CueRange, MEDIA_END } from '../cues/cue-range';
import { StateFlag } from '../state/player-state';
import type { PlayerContext } from './player-context';

/** Seconds. A seek to a position that is closer to the end than this counts as a seek to the end. */
const END_MARGIN = 0.01;
/** Seconds. A live stream may already be this much longer than the player knows. */
const HEAD_MARGIN = 10;

/** Returns the position and the seekable range of the playback, and carries out seeks. */
export class Seeking {
  /** Handles the seeks if an experiment is on. Null otherwise. */
  timeline: PlaybackTimeline | null = null;
  /** The target of the running seek, or NaN if there is no seek. */
  pendingTarget: PlayerTime = Number.NaN;
  private seekTimer: OneShotTimer | null = null;
  private endCueRange: CueRange | null = null;

  constructor(private readonly player: PlayerContext) {}

  /** Forgets the running seek and the time at which the last video had to end. Called when a new video begins. */
  reset(): void {
    this.pendingTarget = Number.NaN;
    this.stopSeekTimer();
    this.removeEndCueRange();
  }

  /**
   * Creates the timeline of the current video, and disposes the last video's. Does nothing unless its experiment is on.
   */
  createPlaybackTimeline(): void {
    const { config, videoData, mediaElement, playback, diagnostics } = this.player;
    if (!config.experiments.isEnabled('html5_new_seeking')) return;
    this.timeline?.dispose();
    const timeline = new PlaybackTimeline(videoData, config);
    timeline.subscribe('seekto', (target, now) => this.onTimelineSeek(target, now));
    timeline.subscribe('seekstart', () => this.endSeeking());
    timeline.subscribe('ended', () => playback.endPlayback());
    timeline.subscribe('ctmp', (key, value) => diagnostics.logQoeValue(key, value));
    if (mediaElement) timeline.setTimelineMediaElement(mediaElement);
    this.timeline = timeline;
  }

  // Position

  toMediaTime(time: PlayerTime): MediaTime {
    return this.timeline ? this.timeline.toMediaTime(time) : time - this.getMediaOffset();
  }

  toPlayerTime(time: MediaTime): PlayerTime {
    return this.timeline ? this.timeline.toPlayerTime(time) : time + this.getMediaOffset();
  }

  /** Returns the seconds by which the player time of a live stream is ahead of the time of its media. */
  private getMediaOffset(): number {
    const { config, live, videoData } = this.player;
    const isOwnTimeTold = config.experiments.isEnabled('html5_unrewrite_timestamps');
    return (isOwnTimeTold && videoData.manifest?.timestampOffset) || live.mediaOffset;
  }

  getCurrentTime(): PlayerTime {
    if (this.timeline) return this.timeline.getCurrentTime();
    const { mediaElement, videoData } = this.player;
    if (this.hasPendingTime()) return this.pendingTarget;
    if (mediaElement?.getReadyState()) return this.toPlayerTime(mediaElement.getCurrentTime());
    return videoData.lastMediaTime || (isClockTime(videoData.startSeconds) ? 0 : videoData.startSeconds) || 0;
  }

  private hasPendingTime(): boolean {
    const isHeadATime = this.player.config.experiments.isEnabled('html5_seektoinfinite_killswitch');
    return Number.isFinite(this.pendingTarget) || (isHeadATime && this.pendingTarget === Number.POSITIVE_INFINITY);
  }

  getDuration(): PlayerTime {
    const { lengthSeconds, isLivePlayback } = this.player.videoData;
    const length = lengthSeconds || this.getSeekableEnd() || 0;
    // The end of a live stream moves on by whole segments, so playback can be a little ahead of it.
    return isLivePlayback ? Math.max(length, this.getCurrentTime()) : length;
  }

  getSeekableStart(): PlayerTime {
    return this.toPlayerTime(this.player.videoData.getSeekableStart());
  }

  /**
   * Returns the end of what the viewer can seek to. With `useDataEnd`, this includes the newest media of a live video,
   * which may not play smoothly yet.
   */
  getSeekableEnd(useDataEnd = false): PlayerTime {
    if (this.timeline) return this.timeline.getSeekableEnd(useDataEnd);
    const { mediaElement, videoData, live } = this.player;
    if (!mediaElement) return 0;
    if (!videoData.isLivePlayback) return this.toPlayerTime(videoData.getDuration());
    if (isStellinAppleTv()) return getNativeLiveHeadSeconds(mediaElement.getStartDate()?.getTime() ?? Number.NaN);
    if (!live.readahead || !videoData.formatSet?.isAdaptive()) {
      return this.toPlayerTime(mediaElement.getElementSeekableEnd() || 0);
    }
    return useDataEnd ? this.toPlayerTime(videoData.getDuration()) : live.readahead.getPlayableLiveEdge();
  }

  // Seeks

  /**
   * Seeks to this time. Infinity stands for the live head. A seek without `immediate` and `delayMs` only shows its
   * target, for example while the viewer drags the slider: playback goes there with the next immediate seek.
   */
  seekTo(wanted: PlayerTime = 0, immediate = false, delayMs?: number, useDataEnd = false): void {
    const { states, config, resources, live, mediaElement, loading, playback, videoData } = this.player;
    const target = wanted === Number.POSITIVE_INFINITY ? live.findHead() : wanted;
    // A seek past the video's end time cancels this time. Otherwise playback would end there on its way.
    if (Number.isFinite(target) && target > videoData.endSeconds) this.removeEndCueRange();
    const isEnded = states.state.hasStateFlag(StateFlag.Ended);
    if (isEnded && !config.experiments.isEnabled('html5_update_on_seek_killswitch')) resources.ensureElementSource();
    if (this.timeline) this.timeline.startSeek(target, immediate, useDataEnd, delayMs);
    else if (mediaElement && loading.playbackReady) this.startSeek(target, immediate, delayMs, useDataEnd);
    else this.moveStart(target);
    // Starts a replay, because no event of the seek starts it: a new source is at its start already, and some elements
    // leave their end only if they are told to play.
    if (isEnded && immediate && states.state.isEffectivelyPlaying()) playback.playVideo();
  }

  /**
   * Only stores where playback is to start, because there is no element yet that can seek. Of several calls, the last
   * one counts.
   */
  private moveStart(target: PlayerTime): void {
    const { states, videoData } = this.player;
    this.pendingTarget = Number.NaN;
    videoData.startSeconds = target;
    // The target in a live stream isn't limited here, because the seekable range is known only with an element.
    if (videoData.isLivePlayback) return;
    videoData.lastMediaTime = 0;
    videoData.startSeconds = Math.min(Math.max(target, 0), videoData.lengthSeconds || target);
    if (target < this.getDuration() - END_MARGIN) states.setPlayerState(states.state.removeStateFlags(StateFlag.Ended));
  }

  private startSeek(wanted: PlayerTime, immediate: boolean, delayMs: number | undefined, useDataEnd: boolean): void {
    const { videoData } = this.player;
    const target = this.resolveTarget(wanted, useDataEnd);
    this.setSeekTarget(target);
    if (immediate) this.completeSeek();
    else this.beginSeeking(delayMs);
    // The seek may have ended this video, and a listener may then have opened another one. If so, stops here.
    if (videoData !== this.player.videoData) return;
    this.updateEndStateForSeek(target);
    this.player.publish('seekto', this.player, target);
  }

  private resolveTarget(target: PlayerTime, useDataEnd: boolean): PlayerTime {
    if (target === Number.POSITIVE_INFINITY) {
      const { loader } = this.player.resources;
      if (loader && this.mayAskForHead(loader)) return this.player.live.askForHead(loader);
      if (this.isHeadLeftToElement()) return target;
    }
    const end = this.getSeekableEnd(useDataEnd);
    // Playback can be a little ahead of the end of a live stream. A seek forward must not lead back from there.
    const last = this.player.videoData.isLivePlayback ? Math.max(end, this.getCurrentTime()) : end;
    return Math.max(Math.min(target, last), this.getSeekableStart());
  }

  /**
   * Whether the loader has to ask the server where the live head is. Only streams without a manifest file need this.
   */
  private mayAskForHead({ videoTrack, audioTrack }: StreamingLoader): boolean {
    const { videoData, config } = this.player;
    if (!videoData.isLivePlayback || !videoData.isManifestless()) return false;
    const isUnstarted = videoTrack.headPending && audioTrack.headPending;
    const isRedundantAllowed = !config.experiments.isEnabled('html5_manifestless_no_redundant_seek_to_head');
    return isUnstarted || (videoData.playbackStarted && isRedundantAllowed);
  }

  private isHeadLeftToElement(): boolean {
    const { config, mediaElement } = this.player;
    const isAlways = config.experiments.isEnabled('html5_appletv_clampaftermetadata_killswitch');
    return isStellinAppleTv() && (isAlways || !mediaElement?.getReadyState());
  }

  private setSeekTarget(target: PlayerTime): void {
    const { live, videoData, progress } = this.player;
    // With `false`, a viewer who seeks away from the live head isn't taken back there when playback continues.
    live.readahead?.updatePeggedToLive(target, false);
    live.readahead?.updateLiveStatus(target);
    videoData.startSeconds = target;
    this.pendingTarget = target;
    progress.stallDetector.onSeek(target);
  }

  private beginSeeking(delayMs?: number): void {
    const { player } = this;
    const { playback, states, progress } = player;
    if (!states.state.hasStateFlag(StateFlag.SeekPending)) {
      states.setPlayerState(states.state.addStateFlags(StateFlag.SeekPending));
      if (states.state.hasStateFlag(StateFlag.Playing)) playback.pauseVideo(true);
      player.publish('beginseeking', player);
    }
    if (delayMs) {
      this.seekTimer ??= new OneShotTimer(() => this.completeSeek(), delayMs);
      this.seekTimer.start();
    }
    progress.syncProgress();
  }

  completeSeek(): void {
    if (this.timeline) {
      this.timeline.startSeek(this.timeline.getCurrentTime());
      return;
    }
    if (!Number.isNaN(this.pendingTarget) && this.player.mediaElement) {
      if (this.isTargetAtEnd()) this.seekToEnd();
      else this.seekMedia();
    }
    this.endSeeking();
  }

  private isTargetAtEnd(): boolean {
    const end = this.getSeekableEnd();
    // If the length is unknown, there is no end to seek to.
    return !this.player.videoData.isLivePlayback && end > 0 && this.pendingTarget >= end - END_MARGIN;
  }

  private seekToEnd(): void {
    const { player } = this;
    this.pendingTarget = this.getDuration();
    player.publish('endseeking', player);
    player.playback.pauseVideo(true);
    // An error stays: a seek to the end doesn't change it to "ended".
    if (!player.states.state.isError()) player.playback.endPlayback();
  }

  private seekMedia(): void {
    const { addressRenewal, mediaElement, resources, states, videoData } = this.player;
    const target = this.toMediaTime(this.pendingTarget);
    this.seekLoader(target);
    mediaElement?.seekTo(target);
    if (resources.loader && !states.state.hasStateFlag(StateFlag.Ended)) {
      states.setPlayerState(states.state.addStateFlags(StateFlag.Seeking));
    }
    if (!videoData.isLivePlayback) addressRenewal.startIfPutOff();
  }

  private seekLoader(target: MediaTime): void {
    const { loader } = this.player.resources;
    // If the loader is already seeking there, a second seek would fetch the same media twice.
    if (!loader || (loader.seeking && Math.abs(loader.currentTime - target) < ROUNDING_SECONDS)) return;
    // The seek fails only if the loader is disposed, so the error is ignored.
    loader.seek(target).catch(() => {});
  }

  /** Makes the loader follow a seek of the element. The element may seek by itself or because it was told to. */
  followElementSeek(): void {
    if (this.timeline) return;
    const position = this.getCurrentTime();
    // An element that loops goes back to its own start, which may be before the player's time 0: seeks to 0 in this
    // case. In a live stream, a negative time is valid: it stands for media from before the viewer came.
    if (position < 0 && !this.player.videoData.isLivePlayback) {
      this.seekTo(0, true);
      return;
    }
    if (this.isPastLiveHead(position)) {
      this.seekTo(this.getSeekableEnd(), true);
      return;
    }
    this.seekLoader(this.toMediaTime(position));
    this.player.progress.stallDetector.onSeek(position);
  }

  /**
   * Whether the browser has sought past the newest media of a live stream, where playback would wait for ever. The
   * progress bars of browsers, as in a picture-in-picture window, are longer than the stream: they show the placeholder
   * for its unknown length.
   */
  private isPastLiveHead(position: PlayerTime): boolean {
    const { isLivePlayback, playbackStarted } = this.player.videoData;
    const isOwnSeek = !Number.isNaN(this.pendingTarget);
    if (!isLivePlayback || !playbackStarted || isOwnSeek) return false;
    const end = this.getSeekableEnd(true);
    // While the player looks for the head, it knows no media, and the range is empty.
    return end > this.getSeekableStart() && position > end + HEAD_MARGIN;
  }

  private endSeeking(): void {
    const { player } = this;
    const { state } = player.states;
    this.stopSeekTimer();
    if (!state.hasStateFlag(StateFlag.SeekPending)) return;
    player.states.setPlayerState(state.updateStateFlags(StateFlag.Seeking, StateFlag.SeekPending));
    player.publish('endseeking', player);
  }

  /** Ends the running seek, because the player loses its element. The next element will start at the seek's target. */
  leaveToNextElement(): void {
    const { states } = this.player;
    if (this.timeline) return;
    this.endSeeking();
    states.setPlayerState(states.state.removeStateFlags(StateFlag.Seeking | StateFlag.PausedForSeek));
  }

  /** Moves the target of the running seek to the end of a hole in the media. */
  moveTarget(time: MediaTime): void {
    if (Number.isFinite(this.pendingTarget)) this.pendingTarget = this.toPlayerTime(time);
  }

  private stopSeekTimer(): void {
    this.seekTimer?.dispose();
    this.seekTimer = null;
  }

  clearPendingSeek(): void {
    const isNeeded = this.player.states.state.hasStateFlag(StateFlag.Ended | StateFlag.SeekPending);
    if (!isNeeded) this.pendingTarget = Number.NaN;
  }

  private onTimelineSeek(target: PlayerTime, now: boolean): void {
    this.setSeekTarget(target);
    if (!now) this.beginSeeking();
    this.updateEndStateForSeek(target);
    this.player.publish('seekto', this.player, target);
  }

  // The end

  private updateEndStateForSeek(target: PlayerTime): void {
    const { states } = this.player;
    if (target < this.getSeekableEnd() - END_MARGIN) {
      states.setPlayerState(states.state.removeStateFlags(StateFlag.Ended));
    }
  }

  /** Ends playback at this time, unless the viewer seeks past it. */
  setEndCueRange(endSeconds: number): void {
    this.removeEndCueRange();
    this.endCueRange = new CueRange(1000 * endSeconds, MEDIA_END, { namespace: 'endcr' });
    this.player.cueRanges.addCueRanges([this.endCueRange]);
  }

  private removeEndCueRange(): void {
    if (this.endCueRange) this.player.cueRanges.removeCueRanges(this.endCueRange);
    this.endCueRange = null;
  }

  dispose(): void {
    this.stopSeekTimer();
    this.timeline?.dispose();
    this.timeline = null;
    this.endCueRange = null;
  }
}
