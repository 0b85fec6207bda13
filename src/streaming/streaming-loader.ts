import { EventPublisher } from '../base/events/event-publisher';
import { type ErrorDetails, PlaybackError } from '../base/logging/error-with-details';
import { setPerformanceMeasure, tickVideoToAd } from '../base/logging/latency-timing';
import { nowMs } from '../base/page/page-clock';
import { getPageGlobal } from '../base/page/page-globals';
import { OneShotTimer } from '../base/timing/timers';
import type { FormatSet } from '../media/format-set';
import type { StreamManifest } from '../media/manifest/stream-manifest';
import type { MediaFormat } from '../media/media-format';
import type { MediaSourceWrapper } from '../media/media-source';
import {
  isLocked,
  type QualityConstraint,
  type QualityReason,
  qualityConstraintsEqual,
} from '../media/quality-constraint';
import { LiveSegmentIndex } from '../media/segments/live-segment-index';
import { BufferFeature, type MediaSourceBuffer } from '../media/source-buffers';
import type { MediaTime } from '../media/time-lines';
import { formatTimeRanges } from '../media/time-ranges';
import type { BandwidthEstimator } from './bandwidth/bandwidth-estimator';
import { EwmaEstimator } from './bandwidth/ewma-estimator';
import { grantRoomFor } from './bandwidth/room-for-others';
import type { TimestampMapper } from './buffers/fmp4-timestamp-processor';
import { SourceBufferAppender } from './buffers/source-buffer-appender';
import { createSourceBuffer, SourceBufferEvents } from './buffers/source-buffer-setup';
import { StreamTrack } from './buffers/stream-track';
import { EarlyEnd } from './early-end';
import { HoleWatch } from './hole-watch';
import { HeadArrivalPredictor } from './live/head-arrival-predictor';
import { ManifestlessSync } from './live/manifestless-sync';
import { SubsegmentReadahead } from './live/subsegment-readahead';
import {
  type AdCueSource,
  FRAME_STEP,
  type LoaderContext,
  type LoaderEvents,
  ROUNDING_SECONDS,
} from './loader-context';
import type { LoaderPolicy } from './loader-policy';
import { LoaderPump } from './loader-pump';
import { LoaderSeeks } from './loader-seeks';
import { type FormatChoice, FormatSelector } from './quality/format-selector';
import { LivePicture } from './quality/live-picture';
import type { PictureKind } from './quality/picture-kind';
import { RecordedPicture } from './quality/recorded-picture';
import { HostStatsMap } from './requests/host-stats';
import { RequestOutcomes } from './requests/request-outcomes';
import { RequestScheduler } from './requests/request-scheduler';
import { RequestSizer } from './requests/request-sizer';
import type { SegmentRequest } from './requests/segment-request';
import { isFetchStreamingSupported } from './requests/streamed-responses';
import type { ResolvablePromise } from './resolvable-promise';

const HEAD_LAG_HALF_LIFE = 5;
const WATCHDOG_MS = 10_000;
/** A seek has ended once playback is at its target, or at most this many seconds past it. */
const SEEK_SETTLED_SECONDS = 10;

/**
 * Streams one playback: fetches audio and video, chooses their formats, and fills the media source. Call `initialize`,
 * then `attachMediaSource` once the media source is open. Results are reported by events.
 */
export class StreamingLoader extends EventPublisher<LoaderEvents> implements LoaderContext {
  readonly requestSizer: RequestSizer;
  readonly formatSelector: FormatSelector;
  readonly picture: PictureKind;
  readonly hostStats = new HostStatsMap();
  /**
   * How many seconds a response takes from the server to the player, by the clocks of both. Only measured for live
   * streams.
   */
  readonly headLagEstimator = new EwmaEstimator(HEAD_LAG_HALF_LIFE);
  readonly subsegmentController: SubsegmentReadahead | null;
  requestPredictor: HeadArrivalPredictor | null = null;

  readonly pumpSoonTimer = this.makePumpTimer(0);
  readonly pumpSecondTimer = this.makePumpTimer(1000);
  readonly readaheadCheckTimer = this.makePumpTimer();
  readonly watchdogTimer = this.makePumpTimer(WATCHDOG_MS);

  /** Both tracks exist once `initialize` was called. */
  videoTrack!: StreamTrack;
  audioTrack!: StreamTrack;
  mediaSource: MediaSourceWrapper | null = null;

  /** The playback position, or the target of the current seek. */
  currentTime: MediaTime = Number.NaN;
  seeking = false;
  awaitsPicture = true;
  /** Whether the loader sends requests only while the network is idle. */
  paused = false;
  /** Whether the loader sends no requests at all. */
  suspended = false;
  /** Whether playback has run out of media. Set by the player. */
  rebuffered = false;
  mediaSourceDuration = Number.NaN;
  lastSeekTime = 0;
  /** When each named event happened, in milliseconds. */
  readonly ticks: Record<string, number> = {};
  /** Address of a test request, which is sent once while the network is idle. Set by the player. */
  pathProbeUrl = '';
  firstVideoAppendTime = 0;
  firstAudioAppendTime = 0;
  firstVideoResponseUrl = '';
  firstAudioResponseUrl = '';
  videoHostLabel = '';

  // The next fields are for live streams whose segments are fetched by number.
  /** How many segments to stay behind the newest one; NaN until the player sets it. */
  headReadaheadSegments = Number.NaN;
  /** How many segments closer to the newest one the next request begins, because the stream has just begun. */
  headAdvance = 0;
  headMffaMs = Number.NaN;
  /** Whether the player still has to seek to the time at which both audio and video begin. */
  syncSeekPending = false;
  /** The loader resolves this with the start of the newest live segment, once that is known. Set by the timeline. */
  pendingHeadSeek: ResolvablePromise<number> | null = null;

  private readonly scheduler = new RequestScheduler(this);
  private readonly sync = new ManifestlessSync(this);
  private readonly holes = new HoleWatch(this);
  private readonly earlyEnd = this.registerDisposable(new EarlyEnd(this));
  private readonly pump = new LoaderPump(
    this,
    this.scheduler,
    new SourceBufferAppender(this, this.scheduler),
    this.sync,
    this.holes,
  );
  private readonly outcomes = new RequestOutcomes(this, this.scheduler);
  private readonly seeks = new LoaderSeeks(this, this.scheduler);
  private readonly bufferEvents = new SourceBufferEvents(this);

  constructor(
    readonly bandwidthEstimator: BandwidthEstimator,
    readonly policy: LoaderPolicy,
    readonly manifest: StreamManifest,
    readonly formatSet: FormatSet,
    readonly cueRangeManager: AdCueSource | null = null,
  ) {
    super(policy.loaderUseAsync);
    this.requestSizer = new RequestSizer(bandwidthEstimator, policy);
    this.formatSelector = new FormatSelector(this.requestSizer, policy, manifest, formatSet);
    this.picture = manifest.isLive ? new LivePicture(this, this.scheduler) : new RecordedPicture(this, this.scheduler);
    this.subsegmentController = this.makeSubsegmentController();
    // New live segments are requested as soon as the manifest lists them.
    const key = manifest.subscribe('loaded', () => this.pumpSoonTimer.startTimerIfIdle());
    this.addDisposeCallback(() => manifest.unsubscribeByKey(key));
  }

  private makePumpTimer(delay?: number): OneShotTimer {
    return this.registerDisposable(new OneShotTimer(() => this.pumpLoader(), delay));
  }

  private makeSubsegmentController(): SubsegmentReadahead | null {
    const { policy } = this;
    const isWanted =
      policy.subsegmentReadahead &&
      policy.subfragmentedFmp4 &&
      policy.streamResponses &&
      isFetchStreamingSupported() &&
      (!policy.subsegmentRequiresWhitelist || policy.frameAccurateSeeks);
    if (!isWanted) return null;
    const controller = new SubsegmentReadahead(policy, this.bandwidthEstimator, this.headLagEstimator, (time, strict) =>
      this.seeks.canServeTime(time, strict),
    );
    controller.subscribe('ctmp', (key, value, once) => this.publish('ctmp', key, value, once));
    return this.registerDisposable(controller);
  }

  /**
   * Chooses the first formats. Requests the first media at once, unless `deferStart`.
   * @param audioFormat format of the chosen audio track; by default, the default track plays
   */
  initialize(
    startSeconds: MediaTime | undefined,
    constraint: QualityConstraint,
    deferStart = false,
    audioFormat: MediaFormat | null = null,
  ): void {
    const choice = this.chooseFirstFormats(constraint, audioFormat);
    this.createTracks(choice);
    console.log('Streaming format:', choice.video.info.id);
    this.syncSeekPending = this.videoTrack.headPending && this.policy.manifestlessSynchronized;
    this.subsegmentController?.setSubsegmentRepresentation(choice.video);
    if (this.policy.streamResponses && isFetchStreamingSupported()) this.publishDiagnostic('streaming', '1', true);

    this.currentTime = this.manifest.isManifestless ? 0 : startSeconds || 0;
    if (!deferStart) {
      const isAtStart = this.currentTime === 0;
      this.scheduler.requestHeaders(this.videoTrack, choice.video, isAtStart);
      this.scheduler.requestHeaders(this.audioTrack, choice.audio, isAtStart);
    }
    // Published only now that the requests were sent, because the listeners take their time.
    this.publishVideoFormatChange(choice);
    if (deferStart) {
      this.pauseLoader();
      this.pumpSecondTimer.startTimerIfIdle();
      return;
    }
    this.seek(this.currentTime).catch(() => {});
    this.recordTick('gv');
  }

  private chooseFirstFormats(constraint: QualityConstraint, audioFormat: MediaFormat | null): FormatChoice {
    const selector = this.formatSelector;
    const tellsOwnReason = this.policy.reasonReportingMigration || constraint.reason === 's';
    selector.pendingReason = tellsOwnReason ? constraint.reason : 'i';
    selector.buildFormatLadder(constraint);
    selector.selectAudioTrack(audioFormat?.id);
    selector.currentAudio = selector.targetAudio;
    selector.chooseInitialVideoFormat(this.picture.startShare);
    selector.currentVideo = selector.targetVideo;
    return selector.takeFormatChoice();
  }

  private createTracks({ audio, video }: FormatChoice): void {
    const mapTimestamp: TimestampMapper = (...args) => this.mapMediaTimestamp(...args);
    this.audioTrack = new StreamTrack(this.policy, audio, mapTimestamp);
    this.videoTrack = new StreamTrack(this.policy, video, mapTimestamp);
    const isPredictable = this.policy.manifestlessRequestPrediction && this.manifest.isManifestless;
    if (isPredictable && video.index instanceof LiveSegmentIndex) {
      this.requestPredictor = new HeadArrivalPredictor(this.policy, video.index);
    }
    this.subscribeToMediaDataProcessor(this.audioTrack);
    this.subscribeToMediaDataProcessor(this.videoTrack);
    this.videoTrack.processor.peerProcessor = this.audioTrack.processor;
  }

  private subscribeToMediaDataProcessor(track: StreamTrack): void {
    const processor = this.registerDisposable(track.processor);
    processor.subscribe('error', (details) => this.raiseLoaderError(true, 'fmt.unparseable', details));
    processor.subscribe('timestamprewrite', (details) => this.raiseLoaderError(false, 'qoe.avsync', details));
    this.sync.followProcessor(track);
  }

  /** Starts to fill `source`, which must be open. Also resumes a paused loader. */
  attachMediaSource(source: MediaSourceWrapper): void {
    // If an older source was closed, its media is lost and has to be fetched again.
    this.detachIfMediaSourceClosed();
    source.audioBuffer = createSourceBuffer(source, this.audioTrack.representation, this.policy);
    source.videoBuffer = createSourceBuffer(source, this.videoTrack.representation, this.policy);
    this.mediaSource = source;
    this.mediaSourceDuration = Number.NaN;
    for (const track of [this.videoTrack, this.audioTrack]) {
      track.hasAppended = false;
      track.lastAppended = track.previousAppended = null;
      track.appendedFormats.clear();
      track.droppedAudio.clear();
      track.buffered.attach(this.getSourceBuffer(track)!);
    }
    this.resume();
    if (source.supportsAppendBuffer()) this.bufferEvents.listen(source.audioBuffer, source.videoBuffer);
    this.recordTick('msa');
    tickVideoToAd('msa');
    setPerformanceMeasure('measure_vta_to_msa', 'mark_vta');
    if (this.firstVideoResponseUrl && this.firstAudioResponseUrl) {
      getPageGlobal<PageScheduler>('zv.scheduler.instance')?.enablePriorityThreshold?.(1);
    }
    if (this.policy.logTimestampOffset) {
      this.publishDiagnostic('toff', String(source.audioBuffer.supports(BufferFeature.TIMESTAMP_OFFSET)), true);
    }
    this.pumpLoader();
  }

  private detachMediaSource(): void {
    this.bufferEvents.stopListening();
    this.mediaSource = null;
    this.pauseLoader();
    this.clearTracks();
  }

  detachIfMediaSourceClosed(): void {
    if (!this.mediaSource?.isMediaSourceClosed()) return;
    this.detachMediaSource();
    this.videoTrack.buffered.detach();
    this.audioTrack.buffered.detach();
    this.seeks.restartIfHeadUnknown();
  }

  clearTracks(): void {
    this.videoTrack?.clearTrack();
    this.audioTrack?.clearTrack();
  }

  getOtherTrack(track: StreamTrack): StreamTrack {
    return track === this.videoTrack ? this.audioTrack : this.videoTrack;
  }

  getSourceBuffer(track: StreamTrack): MediaSourceBuffer | null {
    return (
      this.mediaSource && (track === this.videoTrack ? this.mediaSource.videoBuffer : this.mediaSource.audioBuffer)
    );
  }

  /** A paused loader still fetches a little while the network is idle. A suspended one fetches nothing. */
  pauseLoader(suspended = false): void {
    this.paused = true;
    this.suspended = suspended;
  }

  resume(): void {
    if (!this.paused && !this.rebuffered) return;
    if (this.suspended) this.outcomes.onRequestsResumed();
    this.paused = this.suspended = this.rebuffered = false;
    this.pumpLoader();
  }

  /**
   * Call at every update of the element's time. If the time has changed, a paused loader resumes, unless `isWaiting` is
   * set.
   */
  updatePlaybackPosition(time: MediaTime, isWaiting = false): void {
    if (time !== this.currentTime && !isWaiting) this.resume();
    if (this.seeking && this.hasArrivedAt(time)) this.seeking = false;
    if (!this.seeking) this.currentTime = time;
    if (this.mediaSource) this.holes.look();
    this.earlyEnd.look(time);
    this.pumpSecondTimer.startTimerIfIdle();
  }

  /** Ends the wait for the first picture. Call when the element shows the picture of its current position. */
  onPictureShown(): void {
    if (!this.awaitsPicture) return;
    this.awaitsPicture = false;
    this.pumpSoonTimer.startTimerIfIdle();
  }

  /** Call when the viewer changes the speed. The last choice of a format then no longer holds. */
  setPlaybackRate(rate: number): void {
    if (rate === this.requestSizer.playbackRate) return;
    this.requestSizer.playbackRate = rate;
    this.formatSelector.releaseChoice();
  }

  /**
   * Returns whether the page may now fetch this many bytes of something else. False if playback would have to wait for
   * that.
   */
  grantRoomFor(bytes: number): boolean {
    return grantRoomFor(bytes, this);
  }

  private hasArrivedAt(time: MediaTime): boolean {
    const { currentTime: target, mediaSource } = this;
    if (!mediaSource || mediaSource.isMediaSourceClosed()) return false;
    const isNearTarget = target <= time + ROUNDING_SECONDS && time < target + SEEK_SETTLED_SECONDS;
    return isNearTarget && this.videoTrack.buffered.findMedia(target + FRAME_STEP) >= 0;
  }

  applyQualityConstraint(constraint: QualityConstraint, reason: QualityReason): void {
    const { formatSelector, videoTrack } = this;
    if (this.isDisposed() || !videoTrack || qualityConstraintsEqual(formatSelector.constraint, constraint)) return;
    const choice = formatSelector.setQualityConstraint(constraint, reason);
    if (choice) this.publishVideoFormatChange(choice);
    this.scheduler.updateFormatSelection();

    const isSwitchedByViewer =
      isLocked(formatSelector.constraint) && constraint.reason === 'm' && formatSelector.switchChosen;
    if (constraint.reason === 'b' || isSwitchedByViewer) {
      this.publish('reattachrequired');
      return;
    }
    if (videoTrack.hasPendingUpswitch()) this.scheduler.trimReadaheadForSwitch(videoTrack, this.audioTrack);
    this.pumpSoonTimer.startTimerIfIdle();
  }

  /** Switches to another audio track. That needs a new media source. */
  selectAudioTrack(trackId: string): void {
    if (this.isDisposed()) return;
    const { formatSelector } = this;
    formatSelector.selectAudioTrack(trackId);
    formatSelector.currentAudio = formatSelector.targetAudio;
    formatSelector.pendingReason = 'm';
    this.publish('audioformatchange', formatSelector.takeFormatChoice());
    this.publish('reattachrequired');
  }

  /**
   * Seeks to `target`, and resolves with it. Resolves with undefined while the first live segments haven't arrived.
   * Rejects if the loader is disposed.
   */
  seek(target: MediaTime): Promise<MediaTime | undefined> {
    const arrival = this.seeks.seek(target);
    this.holes.onSeek();
    return arrival;
  }

  /** Seeks to the newest part of a live stream. Returns the time from which playback will go on. */
  seekToLiveHead(): MediaTime {
    return this.seeks.seekToLiveHead();
  }

  setLiveReadahead(segments: number, allowableDriftSeconds: number, headMffaMs: number): void {
    this.seeks.setLiveReadahead(segments, allowableDriftSeconds, headMffaMs);
  }

  /** Seconds subtracted from the stream's own timestamps; NaN until the first one is known. */
  get timestampOffset(): number {
    return this.seeks.timestampOffset;
  }

  mapMediaTimestamp(...args: Parameters<TimestampMapper>): number {
    return this.seeks.mapMediaTimestamp(...args);
  }

  pumpLoader(): void {
    this.pump.pumpLoader();
  }

  onRequestStateChange(request: SegmentRequest): void {
    this.outcomes.onRequestStateChange(request);
  }

  /** Raises a fatal error. Call when a source buffer fires an error, because it couldn't decode its media. */
  reportUnplayableFormat(isAudio: boolean): void {
    this.outcomes.reportUnplayableFormat(isAudio ? this.audioTrack : this.videoTrack);
  }

  getCurrentTime(): MediaTime {
    return this.currentTime;
  }

  getHeadLagEstimate(): number {
    return this.headLagEstimator.getEstimate() || 0;
  }

  publishVideoFormatChange(choice: FormatChoice): void {
    this.publish('videoformatchange', choice);
  }

  publishDiagnostic(key: string, value: string, once = false): void {
    this.publish('ctmp', key, value, once);
  }

  /**
   * Records when an event has happened: now or, with `navigationOffsetMs`, that long after the start of the page's
   * navigation.
   */
  recordTick(name: string, navigationOffsetMs?: number): void {
    this.ticks[name] =
      navigationOffsetMs === undefined ? nowMs() : window.performance.timing.navigationStart + navigationOffsetMs;
  }

  raiseLoaderError(fatal: boolean, errorCode: string, details: ErrorDetails): void {
    if (this.isDisposed()) return;
    this.publish('error', new PlaybackError(errorCode, fatal, details));
    if (!fatal) return;
    // If events are asynchronous, their listeners run later. So the loader is disposed only after they have got the
    // error.
    if (this.policy.loaderUseAsync) Promise.resolve().then(() => this.dispose());
    else this.dispose();
  }

  getLoaderDebugInfo(): Record<string, string> {
    const { bandwidthEstimator, videoTrack, audioTrack, mediaSource } = this;
    const { byterate, delay, stall } = bandwidthEstimator.getBandwidthSnapshot();
    const info: Record<string, string> = {
      lct: this.currentTime.toFixed(3),
      lsk: String(this.seeking),
      lmf: String(isLocked(this.formatSelector.constraint)),
      lbw: byterate.toFixed(3),
      lhd: delay.toFixed(3),
      lst: (1e9 * stall).toFixed(3),
      laa: audioTrack?.lastAppended?.formatFragmentDebug() ?? '',
      lva: videoTrack?.lastAppended?.formatFragmentDebug() ?? '',
      lar: audioTrack?.nextFragment?.formatFragmentDebug() ?? '',
      lvr: videoTrack?.nextFragment?.formatFragmentDebug() ?? '',
      lvh: this.videoHostLabel,
    };
    if (mediaSource && !mediaSource.isMediaSourceClosed()) {
      info.lab = formatTimeRanges(mediaSource.audioBuffer?.getBuffered());
      info.lvb = formatTimeRanges(mediaSource.videoBuffer?.getBuffered());
    }
    return info;
  }

  protected override releaseResources(): void {
    this.detachMediaSource();
    this.scheduler.dropUnqueuedRequests();
    super.releaseResources();
  }
}

interface PageScheduler {
  enablePriorityThreshold?(priority: number): void;
}
