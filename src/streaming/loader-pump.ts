import { tickVideoToAd } from '../base/logging/latency-timing';
import { nowMs } from '../base/page/page-clock';
import { PLAYBACK_PRIORITY, setSchedulerPriorityThreshold } from '../base/timing/job-scheduler';
import { ManifestLoadState } from '../media/manifest/stream-manifest';
import { isPlaceholderFormat } from '../media/media-format';
import type { MediaSourceWrapper } from '../media/media-source';
import { getChunkStartTime } from '../media/segments/chunk-timing';
import { getLastRangeEnd } from '../media/time-ranges';
import { AppendGate } from './buffers/append-gate';
import { getAudioStep } from './buffers/audio-step';
import type { SourceBufferAppender } from './buffers/source-buffer-appender';
import type { StreamTrack } from './buffers/stream-track';
import type { HoleWatch } from './hole-watch';
import type { ManifestlessSync } from './live/manifestless-sync';
import { FRAME_STEP, type LoaderContext } from './loader-context';
import { MAX_FIRST_TIMESTAMP_SECONDS } from './loader-seeks';
import { PictureQuality } from './quality/picture-quality';
import { PathProbe } from './requests/path-probe';
import type { RequestScheduler } from './requests/request-scheduler';
import { RequestState } from './requests/segment-request';

/**
 * The duration of a live stream is set to this many seconds ahead of playback. It is extended when half of that is used
 * up.
 */
const LIVE_DURATION_SECONDS = 3600;
/** An audio segment that can't be cut waits until the video reaches this many seconds beyond its start. */
const WHOLE_AUDIO_MARGIN = 0.25;
/** Seconds of audio that are appended at the start, while no video is buffered. */
const FIRST_AUDIO_SECONDS = 1;
/** How often the loader checks whether the network is fast enough for the arriving picture. */
const RESCUE_CHECK_MS = 250;
const FIRST_RESCUE_CHECK_MS = 100;

/**
 * The loader's main loop. Each pass hands received data to the tracks, appends queued media, and sends new requests.
 */
export class LoaderPump {
  private readonly gate: AppendGate;
  private readonly quality: PictureQuality;

  constructor(
    private readonly loader: LoaderContext,
    private readonly scheduler: RequestScheduler,
    private readonly appender: SourceBufferAppender,
    private readonly sync: ManifestlessSync,
    private readonly holes: HoleWatch,
  ) {
    this.gate = new AppendGate(loader, scheduler);
    this.quality = new PictureQuality(loader, this.gate, scheduler);
  }

  /** Runs one pass. Can be called at any time. Each step may dispose the loader, so the next step checks for that. */
  pumpLoader(): void {
    const { loader } = this;
    if (loader.isDisposed()) return;
    loader.detachIfMediaSourceClosed();
    if (loader.mediaSource) this.updateDuration(loader.mediaSource);
    if (this.hasLostManifest() || this.hasLeftLiveWindow()) return;
    this.collectReceivedData();
    if (loader.mediaSource) {
      this.returnToLosses();
      // After a seek, the gate has to know whether anything is left to request.
      if (loader.seeking) this.skipAvailableMedia();
      this.feedMediaSource(loader.mediaSource);
    }
    if (loader.isDisposed()) return;
    this.quality.followNetwork();
    this.sendRequests();
    if (!loader.isDisposed()) this.scheduleNextPass();
  }

  private updateDuration(source: MediaSourceWrapper): void {
    if (!source.isMediaSourceOpen() || source.isSourceBufferUpdating()) return;
    const { manifest, policy, videoTrack, audioTrack, currentTime, mediaSourceDuration } = this.loader;
    const hasEnded = policy.lastSliceTransition && videoTrack.hasReachedEnd();
    if (manifest.isLive && !hasEnded) {
      const extended = currentTime + LIVE_DURATION_SECONDS;
      // Until the first segments have arrived, the time of the live stream is unknown, and may be up to this many
      // seconds later. The duration must include that time, because browsers can't seek beyond the duration.
      const latestHead = policy.shrinkLiveTimestamps && this.loader.syncSeekPending ? MAX_FIRST_TIMESTAMP_SECONDS : 0;
      if (Number.isNaN(mediaSourceDuration)) this.setDuration(source, extended + latestHead);
      else if (mediaSourceDuration <= currentTime + LIVE_DURATION_SECONDS / 2) {
        this.setDuration(source, Math.max(mediaSourceDuration + LIVE_DURATION_SECONDS / 2, extended));
        // Browsers can't seek beyond the duration: the element has stopped there on its way, and now gets to its target.
        if (mediaSourceDuration < currentTime) this.loader.publish('seekplayerrequired', currentTime, true);
      }
      return;
    }
    const duration = Math.max(videoTrack.getDuration(), audioTrack.getDuration());
    if (duration > 0 && duration !== mediaSourceDuration) this.setDuration(source, duration);
  }

  private setDuration(source: MediaSourceWrapper, seconds: number): void {
    this.loader.mediaSourceDuration = seconds;
    source.setDuration(seconds + this.loader.policy.viewOffset);
  }

  private hasLostManifest(): boolean {
    const { manifest } = this.loader;
    if (!manifest.isLive || manifest.loadState !== ManifestLoadState.Failed) return false;
    const details = { rc: String(manifest.responseStatus) };
    this.loader.raiseLoaderError(true, 'manifest.net.retryexhausted', details);
    return true;
  }

  private hasLeftLiveWindow(): boolean {
    const { loader } = this;
    const { manifest, videoTrack, audioTrack } = loader;
    if (!manifest.isDynamic || !(videoTrack.isNextBeforeWindow() || audioTrack.isNextBeforeWindow())) return false;
    loader.clearTracks();
    loader.publish('seekplayerrequired', Number.POSITIVE_INFINITY);
    return true;
  }

  private collectReceivedData(): void {
    const { loader } = this;
    const { videoTrack, audioTrack, manifest } = loader;
    loader.detachIfMediaSourceClosed();
    videoTrack.collectFinishedRequests();
    if (!loader.isDisposed()) audioTrack.collectFinishedRequests();
    if (loader.isDisposed() || !manifest.isManifestless) return;
    videoTrack.fixNextSequenceNumber();
    audioTrack.fixNextSequenceNumber();
    this.sync.syncManifestlessTracks();
    this.sync.reportStreamability();
  }

  /** Fetches media again that the browser has thrown away ahead of playback. */
  private returnToLosses(): void {
    const { videoTrack, audioTrack, currentTime } = this.loader;
    for (const track of [videoTrack, audioTrack]) {
      const losses = track.buffered.takeLosses(currentTime);
      if (losses.length) this.holes.onMediaLost(track, losses);
      track.returnToLostMedia(currentTime);
    }
    this.holes.look();
  }

  private skipAvailableMedia(): void {
    this.scheduler.skipAvailableMedia(this.loader.videoTrack);
    this.scheduler.skipAvailableMedia(this.loader.audioTrack);
  }

  private feedMediaSource(source: MediaSourceWrapper): void {
    const { loader } = this;
    if (this.gate.shouldHoldAppends()) {
      if (loader.policy.appendInitWhilePaused) this.appendInitSegments();
      return;
    }
    this.watchLiveHead(source);
    const isVideoFed = this.feedTrack(loader.videoTrack);
    if (loader.mediaSource !== source || source.isMediaSourceClosed()) return;
    const isAudioFed = this.feedAudio(source);
    if (loader.mediaSource !== source) return;
    this.endStreamIfComplete(source);
    // If the buffers fire no events, only a timer can start the next pass.
    if ((isVideoFed || isAudioFed) && !source.supportsAppendBuffer()) loader.pumpSoonTimer.startTimerIfIdle();
  }

  private appendInitSegments(): void {
    for (const track of [this.loader.audioTrack, this.loader.videoTrack]) {
      const chunk = track.processor.peekFirstOutput();
      const buffer = this.loader.getSourceBuffer(track);
      if (chunk && buffer && !buffer.getLastInitSegment()) this.appender.appendInitSegment(buffer, chunk);
    }
  }

  /** If the newest live segment arrives too slowly, the player seeks to a part of it that has arrived. */
  private watchLiveHead(source: MediaSourceWrapper): void {
    const { subsegmentController: controller, audioTrack } = this.loader;
    if (!controller) return;
    if (controller.isTracking()) {
      const target = controller.checkSubsegmentProgress(getLastRangeEnd(source.videoBuffer?.getBuffered()));
      if (target) this.loader.publish('seekplayerrequired', target, true);
      return;
    }
    const chunk = audioTrack.processor.peekFirstOutput();
    const [request] = audioTrack.requests;
    const metadata = chunk?.liveMetadata;
    const isStreamedHead =
      request?.state >= RequestState.Streaming &&
      request.state !== RequestState.Failed &&
      request.info.headm === 0 &&
      request.isStreamingTransport();
    if (isStreamedHead && metadata?.streamable && metadata.firstFrameTime) {
      controller.startTracking(request, metadata, chunk!.info);
    }
  }

  private feedTrack(track: StreamTrack, timeLimit?: number): boolean {
    const { loader } = this;
    const buffer = loader.getSourceBuffer(track);
    if (!buffer || !this.appender.appendFromTrack(track, buffer, timeLimit)) return false;
    const isVideo = track === loader.videoTrack;
    if (isVideo ? loader.firstVideoAppendTime : loader.firstAudioAppendTime) return true;
    loader[isVideo ? 'firstVideoAppendTime' : 'firstAudioAppendTime'] = nowMs();
    const tick = isVideo ? 'vda' : 'ada';
    loader.recordTick(tick);
    tickVideoToAd(tick);
    if (loader.firstVideoAppendTime && loader.firstAudioAppendTime) setSchedulerPriorityThreshold(PLAYBACK_PRIORITY);
    return true;
  }

  /**
   * Appends audio, but none beyond the end of the buffered video: browsers would play that audio alone for seconds, and
   * then skip the video of that time. Returns whether anything was appended.
   */
  private feedAudio(source: MediaSourceWrapper): boolean {
    const { videoTrack, audioTrack, manifest, policy, currentTime } = this.loader;
    const videoEnd = this.getArrivedVideoEnd();
    const hasVideoEnded = videoTrack.hasReachedEnd();
    if (Number.isNaN(videoEnd) && !hasVideoEnded && source.audioBuffer?.getBuffered().length) return false;
    if (hasVideoEnded || policy.disableAudioAppendCap) return this.feedTrack(audioTrack);
    const isBeginning = Number.isNaN(videoEnd) && !manifest.isDynamic;
    const limit = isBeginning ? currentTime + FIRST_AUDIO_SECONDS : videoEnd;
    return this.feedTrack(audioTrack, this.getAudioCut(limit));
  }

  /**
   * Returns how far the video reaches from the current time on: the buffered part, and whole segments that are about to
   * be appended to it. NaN if there is none.
   */
  private getArrivedVideoEnd(): number {
    const { videoTrack, currentTime } = this.loader;
    const bufferedEnd = videoTrack.buffered.getPlayableEnd(currentTime + FRAME_STEP);
    const queued = videoTrack.processor.getQueuedInfos();
    const isJoined = queued.length > 0 && queued[0].pieceStart < (bufferedEnd || currentTime) + FRAME_STEP;
    const wholeEnds = queued.filter(({ endsSegment }) => isJoined && endsSegment).map(({ pieceEnd }) => pieceEnd);
    return Math.max(bufferedEnd || 0, ...wholeEnds) || bufferedEnd;
  }

  /**
   * Returns the time up to which the next audio is appended, so that it ends before `limit`. Where to cut a segment is
   * estimated by its bytes, but quiet audio has fewer bytes. So the part before `limit` is appended in steps.
   */
  private getAudioCut(limit: number): number {
    const { audioTrack, currentTime, policy, videoTrack } = this.loader;
    const chunk = audioTrack.processor.peekFirstOutput();
    if (!chunk) return limit;
    const { info: next } = chunk;
    const wholeLimit = limit - WHOLE_AUDIO_MARGIN;
    if (!next.range) {
      // Live segments are appended as a whole. Their time may be known only from their data, and their picture may be
      // lost.
      const arrivedEnd = Math.max(wholeLimit, videoTrack.processor.getNextMediaTime() - WHOLE_AUDIO_MARGIN);
      return getChunkStartTime(chunk) >= arrivedEnd ? 0 : Number.POSITIVE_INFINITY;
    }
    if (policy.segmentAlignedAppends) return wholeLimit;
    const bufferedEnd = audioTrack.buffered.getPlayableEnd(currentTime);
    const segmentEnd = next.startTime + next.duration;
    // A segment that ends before `limit` isn't cut. Nor is one that replaces buffered audio.
    if (segmentEnd <= Math.max(limit, bufferedEnd || 0)) return Math.min(limit, segmentEnd);
    const rest = limit - (Number.isNaN(bufferedEnd) ? next.pieceStart : bufferedEnd);
    return rest > 0 ? next.pieceStart + getAudioStep(rest) : 0;
  }

  private endStreamIfComplete(source: MediaSourceWrapper): void {
    const { videoTrack, audioTrack, bandwidthEstimator, currentTime } = this.loader;
    const tracks = [videoTrack, audioTrack].filter(({ representation }) => !isPlaceholderFormat(representation.info));
    // The source is ended only if all media is buffered: an element that waits in a hole would end playback. An empty
    // source isn't ended either, since its duration would become 0.
    const isComplete =
      tracks.every(({ buffered }) => buffered.isCompleteFrom(currentTime)) &&
      tracks.some(({ buffered }) => buffered.hasEnd());
    if (!isComplete || !source.isMediaSourceOpen() || source.isSourceBufferUpdating()) return;
    source.mediaSource.endOfStream();
    bandwidthEstimator.storeEstimate();
  }

  private sendRequests(): void {
    const { scheduler } = this;
    const { videoTrack, audioTrack } = this.loader;
    scheduler.updateFormatSelection();
    scheduler.requestHeaders(videoTrack, videoTrack.representation);
    scheduler.requestHeaders(audioTrack, audioTrack.representation);
    if (this.hasUnusableHeaders()) return;
    this.quality.replaceLowerPicture();
    scheduler.requestNext(videoTrack, audioTrack);
    scheduler.requestNext(audioTrack, videoTrack);
    this.probePath();
  }

  private hasUnusableHeaders(): boolean {
    const video = this.loader.videoTrack.representation.errorCode;
    const audio = this.loader.audioTrack.representation.errorCode;
    if (!video && !audio) return false;
    this.loader.raiseLoaderError(true, 'fmt.unparseable', { metadata: '1', video, audio });
    return true;
  }

  private probePath(): void {
    const { loader } = this;
    const { policy, pathProbeUrl, paused, bandwidthEstimator } = loader;
    if (!policy.pathProbeEnabled || !pathProbeUrl || paused || !bandwidthEstimator.isSampleStale()) return;
    loader.pathProbeUrl = '';
    const onResult = policy.pathProbeReports
      ? (details: string) => loader.publishDiagnostic('pathprobe', details)
      : null;
    new PathProbe(pathProbeUrl, 'cms', onResult, (error) => loader.publish('error', error)).send();
  }

  private scheduleNextPass(): void {
    const { policy, manifest, bandwidthEstimator, subsegmentController } = this.loader;
    const { pumpSecondTimer, readaheadCheckTimer, watchdogTimer } = this.loader;
    const isPolled = policy.disableNewLiveFlags && manifest.isDynamic;
    if (isPolled || this.isWaitingToRetry() || this.scheduler.isPictureDue()) pumpSecondTimer.startTimerIfIdle();
    if (this.quality.isWatching()) {
      readaheadCheckTimer.startTimerIfIdle(this.loader.awaitsPicture ? FIRST_RESCUE_CHECK_MS : RESCUE_CHECK_MS);
    }
    const restMs = bandwidthEstimator.arrivals.restEnd - nowMs();
    if (restMs > 0) readaheadCheckTimer.startTimerIfIdle(restMs);
    if (subsegmentController?.isTracking()) {
      const { lastCheckTime, trackingStart, timedOut } = subsegmentController;
      const nextCheck = lastCheckTime + policy.subsegmentLoadSpeedCheckInterval;
      const timeout = timedOut ? nextCheck : trackingStart + policy.subsegmentTimeoutSeconds;
      readaheadCheckTimer.startTimerIfIdle(Math.max(0, 1000 * Math.min(nextCheck, timeout) - nowMs()));
    }
    watchdogTimer.startTimerIfIdle();
  }

  /**
   * Whether a failed address isn't used for a while. No event reports the end of that pause, so a timer must start the
   * next pass.
   */
  private isWaitingToRetry(): boolean {
    const { videoTrack, audioTrack } = this.loader;
    return [videoTrack, audioTrack].some(
      ({ nextFragment, representation }) => !(nextFragment?.stream ?? representation).urlFallback.isBackoffOver(),
    );
  }
}
