import { nowMs } from '../../base/page/page-clock';
import { cancelScheduledJob, scheduleJob } from '../../base/timing/job-scheduler';
import { HAVE_FUTURE_DATA, type MediaElement, NETWORK_LOADING } from '../../media/element/media-element';
import { isHlsFormat } from '../../media/media-format';
import type { PlayerTime } from '../../media/time-lines';
import { StallDetector } from '../rescue/stall-detector';
import { type PlayerState, StateFlag } from '../state/player-state';
import type { StatsPingReporter } from '../stats/ping-reporter';
import { END_TOLERANCE } from './element-transitions';
import type { PlayerContext } from './player-context';

/**
 * Milliseconds between checks until the first media plays. These checks are frequent, because the viewer is waiting.
 */
const FIRST_CHECK_DELAY = 100;
const CHECK_DELAY = 500;
/** Milliseconds until the next check, if the element has enough media to play on. */
const RESUME_CHECK_DELAY = 50;
/** Seconds. If at least this much media is buffered, a paused video is no longer shown as buffering. */
const ENOUGH_AHEAD = 5;
/** Seconds. An earlier position isn't remembered: if the video has to be loaded again, it begins at its start. */
const MIN_REMEMBERED_START = 5;
const LATENCY_REPORT_INTERVAL = 6283;

/** Checks the playback between the events of its media element, and reports its progress. */
export class Progress {
  readonly stallDetector = new StallDetector();
  private checkJob = Number.NaN;
  private lastLatencyReport = 0;
  private lastPictureHeight = 0;

  constructor(private readonly player: PlayerContext) {}

  /** Finds stalls for which the element fires no event. */
  checkProgress(): void {
    const { mediaElement, states, diagnostics } = this.player;
    if (!mediaElement || states.state.isError()) return;
    diagnostics.recordRebufferEvent('pfx');
    if (states.state.isPlaying()) this.checkPlaying(mediaElement);
    else if (this.isBufferedPause(states.state, mediaElement)) this.setBuffering(false);
    this.syncProgress();
  }

  private checkPlaying(element: MediaElement): void {
    const time = this.player.seeking.getCurrentTime();
    const isNear = this.stallDetector.isNearStallPosition(time);
    const isStalled = this.stallDetector.isPlaybackStalled(time, nowMs(), element.getBufferedAheadOfCurrentTime());
    if (isNear) this.setBuffering(false);
    else if (isStalled) this.onStall(element, time);
  }

  private isBufferedPause(state: PlayerState, element: MediaElement): boolean {
    // If the element itself isn't paused, it is about to play and may need more media: the video stays "buffering".
    if (!state.hasStateFlag(StateFlag.Paused) || !state.isBuffering() || !element.isPaused()) return false;
    const { resources, seeking, videoData } = this.player;
    const ahead = element.getBufferedAheadOfCurrentTime();
    // Asks the element itself if nothing seems to be buffered: `buffered` ends where sound or picture ends, but the
    // element may have enough to play on.
    if (!ahead) return element.getReadyState() >= HAVE_FUTURE_DATA;
    // Close to the end, or to a gap between two formats, there is never as much media ahead as `ENOUGH_AHEAD`.
    const left = videoData.isLivePlayback ? Number.POSITIVE_INFINITY : seeking.getDuration() - seeking.getCurrentTime();
    const { loader } = resources;
    // The element itself loads a video that is a single file, and may stop loading during a pause.
    const isMoreComing = loader ? loader.videoTrack.requests.length > 0 : element.getNetworkState() === NETWORK_LOADING;
    return ahead > ENOUGH_AHEAD || ahead > left - END_TOLERANCE || !isMoreComing;
  }

  private onStall(element: MediaElement, time: number): void {
    const { playback, states, seeking, videoData, diagnostics } = this.player;
    const duration = seeking.getDuration();
    const isAtEnd = !videoData.isLivePlayback && duration > 0 && Math.abs(duration - time) < END_TOLERANCE;
    if (isAtEnd) {
      // Some elements never fire "ended", so the player itself repeats or ends the video.
      if (element.getLoop()) seeking.seekTo(0, true);
      else playback.endPlayback();
      return;
    }
    if (!states.state.isBuffering()) diagnostics.logRebufferReason('progress_fix');
    this.setBuffering(true);
  }

  private setBuffering(isBuffering: boolean): void {
    const { states } = this.player;
    const { Buffering } = StateFlag;
    const { state } = states;
    states.setPlayerState(isBuffering ? state.addStateFlags(Buffering) : state.removeStateFlags(Buffering));
  }

  /** Updates everything that depends on the position. `final` means that this is the last update of the playback. */
  syncProgress(final = false): void {
    const { player } = this;
    const { mediaElement, videoData, states, seeking } = player;
    if (!mediaElement) return;
    player.live.syncProgress();
    const isHeldLive = videoData.isLiveWithoutDvr() && states.state.hasStateFlag(StateFlag.Paused);
    // While new addresses are being requested, the loader mustn't send requests to the old ones.
    const isWaiting = player.addressRenewal.isUnderWay();
    if (!isHeldLive) player.resources.loader?.updatePlaybackPosition(mediaElement.getCurrentTime(), isWaiting);
    const time = seeking.getCurrentTime();
    if (time > MIN_REMEMBERED_START) this.rememberStart(time);
    this.scheduleCheck(mediaElement);
    videoData.lastMediaTime = time;
    if (!final && states.state.isPlaying()) this.reportProgress(mediaElement);
    player.publish('progresssync', player, final);
    player.elementWatch.look();
  }

  /** Stores where playback continues if the video has to be loaded again. */
  rememberStart(time: PlayerTime): void {
    const { seeking, videoData } = this.player;
    if (seeking.timeline) seeking.timeline.lastKnownTime = time;
    else videoData.startSeconds = time;
  }

  private scheduleCheck(element: MediaElement): void {
    this.cancelProgressCheck();
    const { state } = this.player.states;
    if (state.isError() || !(state.isBuffering() || !element.isPaused())) return;
    this.checkJob = scheduleJob(() => this.checkProgress(), this.getCheckDelay(element));
  }

  private getCheckDelay(element: MediaElement): number {
    const isResuming = this.player.states.state.isBuffering() && !element.isPaused();
    if (isResuming && element.getReadyState() >= HAVE_FUTURE_DATA) return RESUME_CHECK_DELAY;
    return element.getPlayed().length ? CHECK_DELAY : FIRST_CHECK_DELAY;
  }

  cancelProgressCheck(): void {
    cancelScheduledJob(this.checkJob);
    this.checkJob = Number.NaN;
  }

  private reportProgress(element: MediaElement): void {
    const { statsReporter, videoData } = this.player;
    if (statsReporter && !statsReporter.isDisposed()) {
      statsReporter.updateWatchTime();
      this.reportLatency(statsReporter);
    }
    if (videoData.videoFormat && isHlsFormat(videoData.videoFormat)) this.followPictureHeight(element);
  }

  private reportLatency({ context, qoe }: StatsPingReporter): void {
    const { live, videoData, diagnostics } = this.player;
    const now = nowMs();
    const isDue = now - this.lastLatencyReport >= LATENCY_REPORT_INTERVAL;
    if (!isDue || !live.isAtLiveHead() || videoData.manifest?.isManifestRefreshDue()) return;
    this.lastLatencyReport = now;
    const time = context.getStatsClockTime();
    const stats = diagnostics.getStreamingStats();
    qoe.recordQoeBufferHealth(time, stats);
    if (!Number.isNaN(stats.liveLatency)) qoe.recordQoeEvent(time, 'e2el', [stats.liveLatency.toFixed(3)]);
  }

  /**
   * Finds out from the picture's height that an HLS stream has another format now. The platform chooses these formats
   * itself, without an event.
   */
  private followPictureHeight(element: MediaElement): void {
    const { config, videoData, quality } = this.player;
    const height = element.isHtml5() ? (element.getElement() as HTMLVideoElement).videoHeight : 0;
    if (!height || height === this.lastPictureHeight) return;
    this.lastPictureHeight = height;
    const isReported =
      config.experiments.isEnabled('html5_log_hls_video_height_change_as_format_change') &&
      videoData.currentFormatSource?.format.video?.quality === 'auto';
    const source =
      isReported &&
      videoData.formatSources?.find(({ format }) => format.video?.height === height && format.video.quality !== 'auto');
    if (source) quality.setVideoFormat('a', source.format);
  }

  /** Returns the fraction of the video that is loaded, for the progress bar. */
  getLoadedFraction(): number {
    const { mediaElement, videoData, live } = this.player;
    if (!mediaElement) return 0;
    if (videoData.isLiveWithoutDvr()) return 1;
    if (!videoData.isLivePlayback) return mediaElement.getMediaLoadedFraction();
    return live.isAtLiveHead() || live.isPeggedToLive() ? 1 : this.getLoadedWindowFraction(mediaElement);
  }

  private getLoadedWindowFraction(element: MediaElement): number {
    const { seeking } = this.player;
    const start = seeking.getSeekableStart();
    const end = seeking.toPlayerTime(element.getLastBufferedEnd());
    const fraction = (end - start) / (seeking.getSeekableEnd() - start);
    return Math.min(Math.max(fraction || 0, 0), 1);
  }
}
