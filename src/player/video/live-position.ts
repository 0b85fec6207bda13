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

/** Seconds after the start of a live window at which a playback that fell out of it goes on. */
const WINDOW_MARGIN = 10;

/** Keeps a live playback near the live head, or tells how far behind it is. */
export class LivePosition {
  readahead: LiveReadahead | null = null;
  /** Whether the live-head test may answer true; off while the stream is suspended. */
  peggingAllowed = true;
  seekToHeadOnPlaying = false;
  /**
   * Seconds by which the told time is ahead of the element's. The media of the live head joins what was fetched last,
   * whatever lies between them in the stream.
   */
  mediaOffset = 0;
  /** Its media has its place in the told time. */
  private placedLoader: StreamingLoader | null = null;
  /** When the media of the told time 0 reached the service, in seconds of the wall clock. */
  private zeroTime = Number.NaN;
  /** Seconds from there to the playback that had just come to the head. */
  private headDelay = 0;
  private latencySampler: LiveLatencySampler | null = null;
  readonly place: LivePlace;

  constructor(private readonly player: PlayerContext) {
    this.place = new LivePlace(player);
  }

  /** A new video begins: drops the readahead and the latency samples. */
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

  /** For a seek to the live head, which is infinite while only the server can tell where it is. */
  findHead(): PlayerTime {
    const { loader } = this.player.resources;
    const { readahead } = this;
    if (!loader || !readahead) return Number.POSITIVE_INFINITY;
    this.updateLiveReadahead();
    const { index } = loader.videoTrack.representation;
    const isKnown = index instanceof LiveSegmentIndex && index.isHeadKnown();
    return isKnown ? readahead.getPlayableLiveEdge() : Number.POSITIVE_INFINITY;
  }

  /** Where the server's answer will lead to can only be guessed until its media is there. */
  askForHead(loader: StreamingLoader): PlayerTime {
    const { seeking } = this.player;
    // The head lies ahead, also where the clock was set back meanwhile.
    const earliest = seeking.getCurrentTime();
    const start = loader.seekToLiveHead();
    this.placedLoader = null;
    if (!Number.isNaN(this.zeroTime)) {
      this.mediaOffset = Math.max(Date.now() / 1000 - this.headDelay - this.zeroTime, earliest) - start;
    }
    return seeking.toPlayerTime(start);
  }

  /** The told time runs with the picture, also from one visit of the live head to the next. */
  private placeMedia(): void {
    const { mediaElement, resources, videoData } = this.player;
    const { loader } = resources;
    if (!loader || loader === this.placedLoader || !videoData.isManifestless()) return;
    // Such media keeps its own times.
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

  /** Due before a seek to the live head, where another distance to it doesn't show. */
  private updateLiveReadahead(): void {
    const { loader } = this.player.resources;
    if (loader) this.readahead?.refreshLiveReadahead(loader);
  }

  /** `forcePegging` answers for a suspended stream, too. */
  isAtLiveHead(time = this.player.seeking.getCurrentTime(), forcePegging = false): boolean {
    if (!this.player.videoData.isLivePlayback || !this.readahead) return false;
    return (this.peggingAllowed || forcePegging) && this.readahead.isWithinLiveWindow(time);
  }

  isPeggedToLive(): boolean {
    return this.readahead?.isPeggedToLive() ?? false;
  }

  // Latency

  /** Seconds of the wall clock at which the current media reached the service; NaN when unknown. */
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

  /** Seconds that the stream's clock is off from this device's. */
  private getClockOffset(): number {
    const { videoData, resources } = this.player;
    if (videoData.isManifestless()) return resources.loader?.getHeadLagEstimate() ?? 0;
    return videoData.manifest?.getClockOffset() ?? 0;
  }

  /** Latest latency sample in seconds, 0 without one. */
  getLatestLatencySample(): number {
    return this.latencySampler?.samples.getLatestRingValue() ?? 0;
  }

  /** The audio segment index that latency samples are read from. */
  followAudioIndex(index: SegmentIndex): void {
    if (this.latencySampler) this.latencySampler.segmentIndex = index;
  }

  // Progress

  /** Readahead samples, pegged state and latency samples for the current time. */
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
    // Elements round the place to which they were sent.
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
    // What is there plays on: the next media still lies in the window.
    const bufferedEnd = time + (mediaElement?.getBufferedAheadOfCurrentTime() ?? 0);
    const isPegged = readahead.isPeggedToLive() && !readahead.isWithinLiveWindow(time);
    if (!isPegged && bufferedEnd >= seeking.getSeekableStart()) return;
    seeking.seekTo(isPegged ? Number.POSITIVE_INFINITY : this.findWindowEntry(), true);
    diagnostics.logSeekReason('updateProgress');
  }

  /** Where playback goes on that has fallen out of the window. */
  findWindowEntry(): PlayerTime {
    const entry = this.player.seeking.getSeekableStart() + WINDOW_MARGIN;
    return Math.min(entry, this.readahead?.getPlayableLiveEdge() ?? entry);
  }

  /** The loader wants to go on elsewhere. Who has fallen out of the window isn't sent to its other end. */
  goOnAt(target: PlayerTime, mayReachHead?: boolean): void {
    const { seeking, videoData } = this.player;
    const hasFallenOut = videoData.isLiveWithDvr() && seeking.getCurrentTime() < seeking.getSeekableStart();
    const isHead = target === Number.POSITIVE_INFINITY;
    seeking.seekTo(isHead && hasFallenOut ? this.findWindowEntry() : target, true, undefined, mayReachHead);
  }

  // The stream may stop and go on while the player stays

  /** Nothing new comes. Only the service knows whether the broadcast is over, if its last segment doesn't. */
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
    answer.subscribe('dataloaderror', ({ details }) =>
      finish(!answer.isLivePlayback && !!details.successButUnplayable),
    );
    infoRequests.requestVideoInfo(answer);
  }

  setStreamActive(active: boolean): void {
    const { loadTimeout, videoData, config, statsReporter } = this.player;
    this.peggingAllowed = active;
    if (!active) loadTimeout.stop();
    if (active) videoData.manifest?.resume();
    else videoData.manifest?.refreshTimer?.stop();
    // Requests for media that isn't made yet would fail in the end, and the playback with them.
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
