import { nowMs } from '../base/page/page-clock';
import type { FragmentInfo } from '../media/segments/fragment-info';
import { SegmentListIndex } from '../media/segments/segment-list-index';
import type { MediaSourceBuffer } from '../media/source-buffers';
import type { MediaTime } from '../media/time-lines';
import { findTimeRangeIndex, getRangeEndAt } from '../media/time-ranges';
import type { StreamTrack } from './buffers/stream-track';
import { FRAME_STEP, type LoaderContext } from './loader-context';
import type { RequestScheduler } from './requests/request-scheduler';

/** If a stream's first timestamp is larger than this, all its timestamps are reduced by the difference. */
export const MAX_FIRST_TIMESTAMP_SECONDS = 18_000;
const HEAD_MARGIN_SECONDS = 0.1;
/**
 * A segment may begin up to this many seconds before the end of the one before it. If it begins even earlier, the
 * encoder was restarted, and its times are corrected.
 */
const LEAST_BREAK_SECONDS = 1;

/** Carries out the seeks of a loader, and converts the stream's timestamps to media time. */
export class LoaderSeeks {
  /** Seconds subtracted from the stream's own timestamps; NaN until the first one is known. */
  timestampOffset = Number.NaN;

  constructor(
    private readonly loader: LoaderContext,
    private readonly scheduler: RequestScheduler,
  ) {}

  seek(target: MediaTime): Promise<MediaTime | undefined> {
    const { loader } = this;
    const { videoTrack, audioTrack, policy, manifest } = loader;
    if (loader.isDisposed()) return Promise.reject(new Error('The loader is disposed'));
    if (this.isHeadUnknown()) return Promise.resolve(undefined);

    loader.detachIfMediaSourceClosed();
    loader.lastSeekTime = nowMs();
    const isThere = this.isBuffered(target);
    if (!isThere) loader.formatSelector.beginAnew();
    this.scheduler.updateFormatSelection(target);
    const previousNumber = videoTrack.nextFragment?.sequenceNumber;
    const videoStart = this.seekTrack(videoTrack, target);
    // If audio is buffered at `target`, it needn't be buffered at `videoStart`, too: that may be just before its start.
    const isAudioEnough =
      !manifest.isDynamic && (videoTrack.getDuration() <= target || this.isBuffered(target, audioTrack));
    const audioStart = this.seekTrack(audioTrack, policy.frameAccurateSeeks || isAudioEnough ? target : videoStart);
    const start = Math.max(target, videoStart, audioStart);
    // Playback moves to `start` only in a live stream, and only if that time isn't buffered. In a file, a late start
    // counts as a hole, and the element is moved over it later.
    loader.currentTime = manifest.isDynamic && !this.isBuffered(start) ? start : target;
    loader.seeking = true;
    loader.awaitsPicture = true;
    // In buffered media, playback goes on with the running requests, so the measured speed still counts.
    if (!isThere) loader.bandwidthEstimator.arrivals.restart();
    if (manifest.isManifestless && policy.manifestlessSynchronized) this.planSyncSeek(start, previousNumber);
    loader.pumpSoonTimer.startTimerIfIdle();
    return Promise.resolve(target);
  }

  /** Whether the first segments of a live stream haven't arrived yet. Until then, no time in it is known. */
  private isHeadUnknown(): boolean {
    const { manifest, videoTrack, audioTrack } = this.loader;
    return manifest.isManifestless && (videoTrack.headSequenceNumber === -1 || audioTrack.headSequenceNumber === -1);
  }

  private isBuffered(time: MediaTime, track = this.loader.videoTrack): boolean {
    return findTimeRangeIndex(this.loader.getSourceBuffer(track)?.getBuffered(), time) >= 0;
  }

  /**
   * Sets whether the player must seek a second time once media has arrived: new media may start elsewhere than
   * expected.
   */
  private planSyncSeek(start: MediaTime, previousNumber: number | undefined): void {
    const { loader } = this;
    if (this.isBuffered(start)) loader.syncSeekPending = false;
    else if (this.leadsToUnknownMedia(previousNumber)) loader.syncSeekPending = true;
  }

  private leadsToUnknownMedia(previousNumber: number | undefined): boolean {
    const { representation, nextFragment } = this.loader.videoTrack;
    const number = nextFragment?.sequenceNumber ?? -1;
    const { index } = representation;
    return number !== previousNumber && !(index instanceof SegmentListIndex && index.hasSegment(number));
  }

  /** Returns the time from which the track has media or will fetch it. */
  private seekTrack(track: StreamTrack, time: number): number {
    const buffer = this.loader.getSourceBuffer(track);
    const servable = buffer ? this.getServableTime(track, time, buffer) : track.getQueuedStartTime(time);
    if (!Number.isNaN(servable)) return servable;
    const bufferedEnd = getRangeEndAt(buffer?.getBuffered(), time);
    if (track.continuesAt(bufferedEnd)) return time;
    // The headers of a newly chosen format may be missing.
    if (!track.representation.isInitialized()) {
      // If the queued media were kept, it might wait for its rest, which was dropped, and nothing after it could play.
      if (time !== 0) track.clearTrack();
      return time;
    }
    if (track.isQueuedAt(bufferedEnd)) return time;
    track.clearTrack();
    if (!buffer) {
      track.setNextFragmentForTime(time);
      return time;
    }
    const isIndexed = track.representation.isRangeIndexed();
    // The buffered media may end within a segment, or the page may have appended it before the player loaded. So it
    // counts only as far as this track has fetched it.
    const fetchedEnd = isIndexed ? track.buffered.getFetchedEnd(time) : Number.POSITIVE_INFINITY;
    if (Number.isNaN(bufferedEnd + fetchedEnd)) return track.setNextFragmentForTime(time);
    const { lastAppended } = track;
    const isLastOpen = isIndexed && lastAppended && !lastAppended.endsSegment;
    if (isLastOpen && this.isInSameRange(buffer, time, lastAppended)) track.nextFragment = lastAppended;
    else track.continueAt(Math.min(bufferedEnd + FRAME_STEP, fetchedEnd));
    return time;
  }

  /**
   * Returns `time` if it is buffered, or the start of the requested segment that contains it. NaN if there is neither.
   */
  private getServableTime(track: StreamTrack, time: number, buffer: MediaSourceBuffer, lastBefore = false): number {
    return this.isBufferedUpToQueue(track, time, buffer) ? time : track.getQueuedStartTime(time, lastBefore);
  }

  /** Whether `time` is in the buffered range to which the track is still adding. */
  private isBufferedUpToQueue(track: StreamTrack, time: number, buffer: MediaSourceBuffer): boolean {
    const { lastAppended, nextFragment } = track;
    if (!lastAppended || !nextFragment?.length || !this.isInSameRange(buffer, time, lastAppended)) return false;
    return track.isContiguousFrom(track.getKnownFragments(), 0);
  }

  private isInSameRange(buffer: MediaSourceBuffer, time: number, { startTime }: FragmentInfo): boolean {
    const buffered = buffer.getBuffered();
    const range = findTimeRangeIndex(buffered, time);
    return range >= 0 && range === findTimeRangeIndex(buffered, startTime);
  }

  /**
   * Whether both tracks have media at `time`, or have requested it. With `strict`, also true until the first segments
   * of a live stream have arrived.
   */
  canServeTime(time: number, strict: boolean): boolean {
    const { videoTrack, audioTrack, mediaSource, policy } = this.loader;
    const videoBuffer = mediaSource?.videoBuffer;
    const audioBuffer = mediaSource?.audioBuffer;
    if (!videoBuffer || !audioBuffer) return false;
    if (!videoTrack.representation.isInitialized() || !audioTrack.representation.isInitialized()) return false;
    if (strict && this.isHeadUnknown()) return true;
    const videoTime = this.getServableTime(videoTrack, time, videoBuffer, strict);
    if (Number.isNaN(videoTime)) return false;
    const audioTarget = policy.frameAccurateSeeks ? time : videoTime;
    return !Number.isNaN(this.getServableTime(audioTrack, audioTarget, audioBuffer, strict));
  }

  seekToLiveHead(): MediaTime {
    const { loader } = this;
    const { videoTrack, audioTrack, manifest } = loader;
    loader.clearTracks();
    loader.subsegmentController?.setSubsegmentRepresentation(videoTrack.representation);
    const start = Math.max(videoTrack.processor.getNextMediaTime(), audioTrack.processor.getNextMediaTime());
    this.beginAtHead(start);
    for (const { index } of manifest.getStreamList()) {
      if (index instanceof SegmentListIndex) index.segments = [];
    }
    if (loader.policy.manifestlessSynchronized) loader.syncSeekPending = true;
    loader.currentTime = start;
    loader.lastSeekTime = nowMs();
    loader.seeking = true;
    loader.awaitsPicture = true;
    loader.pumpSoonTimer.startTimerIfIdle();
    return start + HEAD_MARGIN_SECONDS;
  }

  /** Makes both tracks begin with the newest live segment. Its media will play from `start` on. */
  private beginAtHead(start: MediaTime): void {
    for (const track of [this.loader.videoTrack, this.loader.audioTrack]) {
      track.headPending = true;
      track.headSequenceNumber = track.sharedNumber = -1;
      track.setNextFragmentForTime(Number.POSITIVE_INFINITY);
      track.processor.pendingStartTime = track.headStartTime = start;
    }
  }

  /** Call when all requests were dropped. If the first live segments hadn't arrived yet, asks for the newest ones again. */
  restartIfHeadUnknown(): void {
    if (this.isHeadUnknown()) this.beginAtHead(0);
  }

  setLiveReadahead(segments: number, allowableDriftSeconds: number, headMffaMs: number): void {
    const { loader } = this;
    loader.headReadaheadSegments = Math.max(segments - 1, 0);
    if (loader.subsegmentController) loader.subsegmentController.allowableDriftSeconds = allowableDriftSeconds;
    loader.headMffaMs = headMffaMs;
  }

  /**
   * Converts a timestamp of the stream to media time. If the stream has been live for long, its timestamps are reduced:
   * some platforms are inexact with large ones.
   */
  mapMediaTimestamp(timestamp: number, timescale: number, n = -1, expected = Number.NaN): number {
    const seconds = timestamp / timescale;
    const { manifest } = this.loader;
    if (Number.isNaN(this.timestampOffset)) {
      // An earlier loader may have set the offset already. It stays, so that the segments which that loader has listed
      // keep their times.
      manifest.timestampOffset ??= seconds - Math.min(seconds, MAX_FIRST_TIMESTAMP_SECONDS);
      this.timestampOffset = manifest.timestampOffset;
      this.loader.publish('timestamp', seconds);
    }
    // A break is a segment at which the encoder was restarted. The newest live segment has no number yet, but comes
    // after all breaks.
    const breaks = manifest.timeBreaks.filter(({ sequenceNumber }) => n < 0 || sequenceNumber <= n);
    const time = breaks.reduce((sum, { seconds }) => sum + seconds, seconds - this.timestampOffset);
    if (time > expected - LEAST_BREAK_SECONDS || Number.isNaN(expected)) return time * timescale;
    this.noteTimeBreak(n, expected - time);
    return expected * timescale;
  }

  /**
   * Adds `seconds` to all timestamps from this segment on. An encoder that was restarted may count from 0 again, and
   * without a correction, playback would wait forever for the old times.
   */
  private noteTimeBreak(sequenceNumber: number, seconds: number): void {
    const { manifest } = this.loader;
    manifest.timeBreaks.push({ sequenceNumber, seconds });
    for (const { index } of manifest.getStreamList()) {
      if (index instanceof SegmentListIndex) {
        index.segments = index.segments.filter((segment) => segment.sequenceNumber < sequenceNumber);
      }
    }
  }
}
