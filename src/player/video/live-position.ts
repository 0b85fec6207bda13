import { isStellinAppleTv } from '../../base/page/user-agent';
import { LiveSegmentIndex } from '../../media/segments/live-segment-index';
import type { SegmentIndex } from '../../media/segments/segment-index';
import type { PlayerTime } from '../../media/time-lines';
import { LiveReadahead } from '../../streaming/live/live-readahead';
import { ROUNDING_SECONDS } from '../../streaming/loader-context';
import type { StreamingLoader } from '../../streaming/streaming-loader';
import { VideoData } from '../../videodata/video-data';
import { StateFlag } from '../state/player-state';
import { LiveLatencySampler } from './live-latency-sampler';
import { LivePlace } from './live-place';
import type { PlayerContext } from './player-context';

/**
 * Seconds. If a live stream no longer contains the viewer's position, playback continues this long after the oldest
 * media.
 */
const WINDOW_MARGIN = 10;

/** Keeps a live playback near the live head (the newest media), or tells how far behind it is. */
export class LivePosition {
  readahead: LiveReadahead | null = null;
  /** Whether playback may count as being at the live head. False while the stream is off air. */
  peggingAllowed = true;
  seekToHeadOnPlaying = false;
  /**
   * Player time minus the element's time, in seconds. After a jump to the live head, the two differ, because the
   * element's time doesn't count the skipped part of the stream.
   */
  mediaOffset = 0;
  /** The loader for which `mediaOffset` was computed. */
  private placedLoader: StreamingLoader | null = null;
  /** When the media at player time 0 reached the service, in seconds of the wall clock. */
  private zeroTime = Number.NaN;
  /** Seconds from the arrival of media at the service to its playback, measured after a jump to the live head. */
  private headDelay = 0;
  private latencySampler: LiveLatencySampler | null = null;
  readonly place: LivePlace;

  constructor(private readonly player: PlayerContext) {
    this.place = new LivePlace(player);
  }

  /** Forgets everything about the last video. Called when a new one begins. */
  reset(): void {
    this.readahead?.dispose();
    this.readahead = null;
    this.latencySampler = null;
    this.peggingAllowed = true;
    this.seekToHeadOnPlaying = false;
    this.mediaOffset = 0;
    this.placedLoader = null;
    this.zeroTime = Number.NaN;
    this.place.reset();
  }

  createLiveReadahead(): void {
    const { videoData, config, seeking, statsReporter, diagnostics } = this.player;
    this.readahead?.dispose();
    const readahead = new LiveReadahead(videoData, config.experiments, seeking);
    readahead.subscribe('readaheadchange', (seconds) => statsReporter?.qoe.reportLiveReadahead(seconds));
    readahead.subscribe('ctmp', (key, value) => diagnostics.logQoeValue(key, value));
    this.readahead = readahead;
    this.latencySampler = new LiveLatencySampler();
    if (seeking.timeline) seeking.timeline.liveReadahead = readahead;
    statsReporter?.qoe.reportLiveReadahead(readahead.getReadaheadSeconds());
  }

  /** Returns the time of the live head, or Infinity if only the server knows it. */
  findHead(): PlayerTime {
    const { loader } = this.player.resources;
    const { readahead } = this;
    if (!loader || !readahead) return Number.POSITIVE_INFINITY;
    this.updateLiveReadahead();
    const { index } = loader.videoTrack.representation;
    const isKnown = index instanceof LiveSegmentIndex && index.isHeadKnown();
    return isKnown ? readahead.getPlayableLiveEdge() : Number.POSITIVE_INFINITY;
  }

  /**
   * Makes the loader continue at the live head. Returns the player time there, which is a guess until the media has
   * arrived.
   */
  askForHead(loader: StreamingLoader): PlayerTime {
    const { seeking } = this.player;
    // The head can't be before the current time, even if the device's clock was set back.
    const earliest = seeking.getCurrentTime();
    const start = loader.seekToLiveHead();
    this.placedLoader = null;
    if (!Number.isNaN(this.zeroTime)) {
      this.mediaOffset = Math.max(Date.now() / 1000 - this.headDelay - this.zeroTime, earliest) - start;
    }
    return seeking.toPlayerTime(start);
  }

  /**
   * Updates `mediaOffset` for the media of a new loader. Computes it from the time at which this media reached the
   * service.
   */
  private placeMedia(): void {
    const { mediaElement, resources, videoData } = this.player;
    const { loader } = resources;
    if (!loader || loader === this.placedLoader || !videoData.isManifestless()) return;
    // If `shrinkLiveTimestamps` is set, the media's times follow the stream, and no offset is needed.
    if (loader.policy.shrinkLiveTimestamps || !mediaElement || mediaElement.isSeeking()) return;
    const time = mediaElement.getCurrentTime();
    const ingestionTime = loader.manifest.getIngestionTimeAt(time);
    if (Number.isNaN(ingestionTime)) return;
    this.placedLoader = loader;
    this.headDelay = Date.now() / 1000 - ingestionTime;
    if (Number.isNaN(this.zeroTime)) this.zeroTime = ingestionTime - time;
    const offset = ingestionTime - time - this.zeroTime;
    if (offset === this.mediaOffset) return;
    this.mediaOffset = offset;
    this.player.statsReporter?.watchTime.correctPosition();
  }

  /**
   * Updates the distance that playback keeps to the live head. Only called before a seek to the live head, because the
   * seek hides the change.
   */
  private updateLiveReadahead(): void {
    const { loader } = this.player.resources;
    if (loader) this.readahead?.refreshLiveReadahead(loader);
  }

  /** Whether playback is at the live head. With `forcePegging`, this can be true even while the stream is off air. */
  isAtLiveHead(time = this.player.seeking.getCurrentTime(), forcePegging = false): boolean {
    if (!this.player.videoData.isLivePlayback || !this.readahead) return false;
    return (this.peggingAllowed || forcePegging) && this.readahead.isWithinLiveWindow(time);
  }

  isPeggedToLive(): boolean {
    return this.readahead?.isPeggedToLive() ?? false;
  }

  // Latency

  /**
   * Returns when the current media reached the service, in seconds of the wall clock. Returns NaN if this is unknown.
   */
  getLiveIngestionTime(): number {
    const { videoData, mediaElement, seeking, config } = this.player;
    const time = seeking.getCurrentTime();
    if (videoData.manifest) return videoData.manifest.getIngestionTimeAt(seeking.toMediaTime(time));
    const isDateTrusted = isStellinAppleTv() || !config.experiments.isEnabled('html5_disable_limit_ingestion_tvos');
    const startDate = isDateTrusted ? mediaElement?.getStartDate() : null;
    return startDate ? startDate.getTime() / 1000 + time : Number.NaN;
  }

  getLiveLatency(): number {
    const { videoData, resources, states } = this.player;
    const isMeasurable = videoData.isLivePlayback && videoData.manifest && resources.loader;
    if (!isMeasurable || !states.state.isPlaying() || !this.isAtLiveHead()) return Number.NaN;
    return Date.now() / 1000 - this.getLiveIngestionTime() - this.getClockOffset();
  }

  /** Returns the difference between the stream's clock and this device's, in seconds. */
  private getClockOffset(): number {
    const { videoData, resources } = this.player;
    if (videoData.isManifestless()) return resources.loader?.getHeadLagEstimate() ?? 0;
    return videoData.manifest?.getClockOffset() ?? 0;
  }

  /** Returns the latest measured latency in seconds, or 0 if there is none. */
  getLatestLatencySample(): number {
    return this.latencySampler?.samples.getLatestRingValue() ?? 0;
  }

  /** Sets the segments of the playing audio, from which the latency is measured. */
  followAudioIndex(index: SegmentIndex): void {
    if (this.latencySampler) this.latencySampler.segmentIndex = index;
  }

  // Progress

  /** Updates everything that depends on the position in the live stream. */
  syncProgress(): void {
    const { readahead } = this;
    if (!readahead) return;
    const { seeking, states } = this.player;
    this.placeMedia();
    this.sampleReadahead(readahead);
    const time = seeking.getCurrentTime();
    this.place.follow(time);
    const isPlaying = states.state.isPlaying();
    readahead.updatePeggedToLive(time, isPlaying);
    readahead.updateLiveStatus(time);
    // Adds a little to the time, because elements round it: a position at the start of the stream may seem to be before
    // it.
    if (isPlaying) this.keepInWindow(readahead, time + ROUNDING_SECONDS);
    if (this.isAtLiveHead()) this.latencySampler?.update(seeking.toMediaTime(time), this.getClockOffset());
  }

  private sampleReadahead(readahead: LiveReadahead): void {
    const { mediaElement, resources } = this.player;
    if (readahead.settings.newReadaheadMethod) {
      if (resources.loader) this.sampleLoadingRatio(readahead, resources.loader);
    } else if (this.isAtLiveHead()) {
      readahead.recordBufferSample(mediaElement?.getBufferedAheadOfCurrentTime() ?? 0);
    }
  }

  private sampleLoadingRatio(readahead: LiveReadahead, { requestSizer, formatSelector }: StreamingLoader): void {
    const { videoFormat, audioFormat } = this.player.videoData;
    if (!videoFormat || !audioFormat) return;
    const neededRate = formatSelector.getFormatByteRate(videoFormat) + formatSelector.getFormatByteRate(audioFormat);
    readahead.recordLoadingRatio(requestSizer.getByteRatePerMediaSecond() / neededRate);
  }

  private keepInWindow(readahead: LiveReadahead, time: PlayerTime): void {
    const { seeking, diagnostics, mediaElement } = this.player;
    // Buffered media plays on, as long as the stream still contains the media after it.
    const bufferedEnd = time + (mediaElement?.getBufferedAheadOfCurrentTime() ?? 0);
    const isPegged = readahead.isPeggedToLive() && !readahead.isWithinLiveWindow(time);
    // The last jump to the live head must end first: another one would drop what has arrived since.
    if (isPegged && mediaElement?.isSeeking()) return;
    if (!isPegged && bufferedEnd >= seeking.getSeekableStart()) return;
    seeking.seekTo(isPegged ? Number.POSITIVE_INFINITY : this.findWindowEntry(), true);
    diagnostics.logSeekReason('updateProgress');
  }

  /** Returns where playback continues if the stream no longer contains the viewer's position. */
  findWindowEntry(): PlayerTime {
    const entry = this.player.seeking.getSeekableStart() + WINDOW_MARGIN;
    return Math.min(entry, this.readahead?.getPlayableLiveEdge() ?? entry);
  }

  /**
   * Seeks to where the loader wants to continue. If the stream no longer contains the viewer's position, seeks to the
   * oldest media instead of the live head.
   */
  goOnAt(target: PlayerTime, mayReachHead?: boolean): void {
    const { seeking, videoData } = this.player;
    const hasFallenOut = videoData.isLiveWithDvr() && seeking.getCurrentTime() < seeking.getSeekableStart();
    const isHead = target === Number.POSITIVE_INFINITY;
    seeking.seekTo(isHead && hasFallenOut ? this.findWindowEntry() : target, true, undefined, mayReachHead);
  }

  // Interruptions and the end of the broadcast

  /**
   * Asks the service whether the broadcast is over, because the last segment may not say so. Called when no new media
   * comes.
   */
  askWhetherOver(): void {
    const { infoRequests, videoData } = this.player;
    const { clientPlaybackNonce: cpn, manifest, videoId, visitorData } = videoData;
    const answer = new VideoData({ video_id: videoId, cpn, visitor_data: visitorData });
    const finish = (isOver: boolean) => {
      answer.dispose();
      if (isOver) manifest?.endBroadcast();
    };
    answer.subscribe('dataloaded', () => finish(!answer.isLivePlayback));
    answer.subscribe('onStatusFail', () => finish(true));
    answer.subscribe('dataloaderror', ({ details, fatal }) => {
      // After any other error, the request is sent again.
      if (fatal) finish(!answer.isLivePlayback && !!details.successButUnplayable);
    });
    infoRequests.requestVideoInfo(answer);
  }

  setStreamActive(active: boolean): void {
    const { loadTimeout, videoData, config, statsReporter } = this.player;
    this.peggingAllowed = active;
    if (!active) loadTimeout.stop();
    if (active) videoData.manifest?.resume();
    else videoData.manifest?.refreshTimer?.stop();
    // Pauses the loader: requests for media that doesn't exist yet would fail in the end, and stop the playback with an
    // error.
    this.suspendLoader(!active);
    if (config.experiments.isEnabled('html5_splon_suspend')) this.suspendState(!active);
    statsReporter?.qoe.recordQoeEvent(statsReporter.context.getStatsClockTime(), 'stream', [active ? 'A' : 'I']);
  }

  private suspendLoader(isSuspended: boolean): void {
    const { loader } = this.player.resources;
    if (isSuspended) loader?.pauseLoader(true);
    else loader?.resume();
  }

  private suspendState(isSuspended: boolean): void {
    const { states } = this.player;
    const { state } = states;
    if (!isSuspended) states.setPlayerState(state.removeStateFlags(StateFlag.Suspended));
    else if (!state.hasStateFlag(StateFlag.Ended)) states.setPlayerState(state.addStateFlags(StateFlag.Suspended));
  }
}
