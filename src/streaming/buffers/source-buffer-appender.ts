import { logError } from '../../base/logging/error-log';
import { isMp4Format } from '../../media/media-format';
import { getRepresentation } from '../../media/representations/representation';
import { ByteRange } from '../../media/segments/byte-range';
import { type FragmentInfo, FragmentType } from '../../media/segments/fragment-info';
import type { MediaChunk } from '../../media/segments/media-chunk';
import { BufferFeature, type FilePlace, type MediaSourceBuffer } from '../../media/source-buffers';
import type { MediaTime } from '../../media/time-lines';
import { formatTimeRanges, getRangeEndAt } from '../../media/time-ranges';
import { FRAME_STEP, type LoaderContext } from '../loader-context';
import { returnMemory } from '../media-memory';
import type { RequestScheduler } from '../requests/request-scheduler';
import { copyStartingAtZero, cutWebmInit, hideMp4Init } from './chunk-copies';
import { FramePackingSeiFilter } from './frame-packing-filter';
import { FullBufferRelief } from './full-buffer-relief';
import type { StreamTrack } from './stream-track';

/** The result of an append. Its letter appears in error reports. */
enum AppendOutcome {
  Appended = 's',
  InvalidState = 'i',
  SyntaxError = 'x',
  QuotaExceeded = 'q',
  OtherError = 'u',
  /** The append threw no exception, but the media source is closed now. */
  SourceClosed = 'm',
}

const OUTCOME_BY_EXCEPTION_CODE: Readonly<Record<number, AppendOutcome | undefined>> = {
  11: AppendOutcome.InvalidState,
  12: AppendOutcome.SyntaxError,
  22: AppendOutcome.QuotaExceeded,
};

const ERROR_CODES: Readonly<Partial<Record<AppendOutcome, string>>> = {
  [AppendOutcome.InvalidState]: 'html5.invalidstate',
  [AppendOutcome.SyntaxError]: 'fmt.unparseable',
  [AppendOutcome.SourceClosed]: 'fmt.unparseable',
};

/** In seconds. Two times that differ by less are the same time, computed in different ways. */
const ROUNDING = 0.001;
/** Browsers may have decoded this many seconds of the picture ahead of playback. */
const DECODED_AHEAD_SECONDS = 2;

/** Chunks that lie in the same block of memory, and the bytes of that block that are appended at once. */
interface AppendSpan {
  chunks: readonly MediaChunk[];
  range: ByteRange;
}

/** Appends queued media to the source buffers. */
export class SourceBufferAppender {
  private readonly framePackingFilter: FramePackingSeiFilter | null;
  private readonly fullBuffers: FullBufferRelief;
  /** Where the old frames end while the video segment that is being played is replaced. NaN at all other times. */
  private replacedPictureEnd = Number.NaN;
  /** The loader's `lastSeekTime` when `replacedPictureEnd` was set. If it differs now, there was a seek since. */
  private seekTimeBefore = 0;

  constructor(
    private readonly loader: LoaderContext,
    private readonly scheduler: RequestScheduler,
  ) {
    this.framePackingFilter = loader.policy.removeFramePackingSei ? new FramePackingSeiFilter() : null;
    this.fullBuffers = new FullBufferRelief(loader);
  }

  /**
   * Appends queued media, up to `timeLimit` and the track's own limit. Returns whether an append was made or is still
   * running.
   */
  appendFromTrack(track: StreamTrack, buffer: MediaSourceBuffer, timeLimit = Number.NaN): boolean {
    if (buffer.isUpdating()) return true;
    if (track === this.loader.videoTrack) this.restartReplacedPicture(buffer);
    if (!track.processor.output.length || this.isTooShort(track, buffer)) return false;
    this.closeGap(track, buffer);
    if (buffer.isUpdating()) return true;
    this.skipRedundantInit(track, buffer);
    const [chunk] = track.processor.output;
    if (this.isInitSegmentDue(chunk) && this.changeInitSegment(buffer, chunk)) return true;

    const span = this.findSpan(track, timeLimit);
    if (!span) return false;
    const zeroed = this.needsZeroStart(track, chunk.info) ? copyStartingAtZero(chunk) : null;
    const bytes = (zeroed ?? chunk).buffer.subarray(span.range.start, span.range.end + 1);
    if (this.framePackingFilter && chunk.info.stream.info.video && isMp4Format(chunk.info.stream.info)) {
      this.framePackingFilter.filterFramePackingSei(chunk.info, bytes);
    }
    const { range, offset } = chunk.info;
    const position = range ? range.start + offset + span.range.start - chunk.range.start : Number.NaN;
    const place = { formatId: chunk.info.stream.info.id, position };
    const outcome = this.appendToSourceBuffer(buffer, bytes, false, place);
    if (outcome !== AppendOutcome.Appended) {
      this.handleFailedAppend(track, buffer, chunk, outcome, bytes.length);
      return false;
    }

    track.hasAppended = true;
    if (zeroed) {
      // The Xbox One, WebKit 600 and 601, and Brisa on Dravon need a first fragment that starts at 0, so a copy with
      // that time was appended. The next pass appends the same fragment at its real time.
      buffer.abort();
      buffer.setLastInitSegment(null);
      return true;
    }
    takeAppendedChunks(track, span);
    const { initData } = chunk.info.stream;
    if (chunk.mayCarryInit && initData) this.recordInitSegment(buffer, initData);
    return true;
  }

  /**
   * Whether the queued video must wait, because it doesn't yet reach as far as the buffered video that it replaces.
   * Browsers drop all the old frames once the first new one is appended.
   */
  private isTooShort(track: StreamTrack, buffer: MediaSourceBuffer): boolean {
    const { output } = track.processor;
    const [{ info }] = output;
    if (track !== this.loader.videoTrack || info.offset || !info.range) return false;
    const oldEnd = getRangeEndAt(buffer.getBuffered(), info.startTime + FRAME_STEP);
    const pieces = track.processor.getQueuedInfos().filter((piece) => piece.isSameFragment(info));
    const last = pieces[pieces.length - 1];
    return !last.endsSegment && last.pieceEnd < oldEnd;
  }

  /**
   * If a segment was appended in part, and the next chunk doesn't continue it, tells the buffer that the rest of the
   * segment won't follow.
   */
  private closeGap(track: StreamTrack, buffer: MediaSourceBuffer): void {
    const { lastAppended, processor } = track;
    const { info } = processor.output[0];
    if (!lastAppended) {
      this.leaveBegunMedia(track, buffer, info);
      return;
    }
    if (lastAppended.endsSegment) {
      // After a seek back in a live stream, WebKit silently drops the sound unless the buffer is reset.
      if (!info.range && info.startTime < lastAppended.startTime) this.resetBuffer(buffer);
      return;
    }
    if (lastAppended.isContiguousFragment(info)) return;
    const { currentTime, seeking, videoTrack } = this.loader;
    const isPlayed = ({ startTime, duration }: FragmentInfo) =>
      startTime < currentTime + DECODED_AHEAD_SECONDS && currentTime < startTime + duration;
    const oldEnd = getRangeEndAt(buffer.getBuffered(), currentTime);
    // A seek also shows old frames if they are buffered at its target.
    if (track === videoTrack && (oldEnd || !seeking) && isPlayed(lastAppended) && isPlayed(info)) {
      this.noteReplacement(oldEnd || currentTime);
    }
    track.lastAppended = null;
    this.resetBuffer(buffer);
    buffer.setLastInitSegment(null);
    const { begunSegmentStart: start } = track;
    const end = start + lastAppended.duration;
    const playedEnd = getRangeEndAt(buffer.getBuffered(), currentTime);
    const isStillPlayed = currentTime < end && playedEnd > start;
    if (lastAppended.range && !isStillPlayed) this.removeUnfinished(track, buffer, start, end);
  }

  /** Makes the buffer forget a segment of which it has only a part, so that another one can follow. */
  private resetBuffer(buffer: MediaSourceBuffer): void {
    const { mediaSource } = this.loader;
    try {
      // Buffers of an ended media source can't be reset. Any append opens the source again, even an empty one.
      if (!mediaSource?.isMediaSourceOpen()) buffer.append(new Uint8Array(0));
    } catch {
      // The media source is closed, or the buffer is full. A full buffer refuses the append, but opens the source, too.
    }
    if (mediaSource?.isMediaSourceOpen()) buffer.abort();
  }

  /**
   * The page may have appended the video's beginning before the player loaded. Removes that picture if playback begins
   * elsewhere, and notes where it ends if another format replaces it.
   */
  private leaveBegunMedia(track: StreamTrack, buffer: MediaSourceBuffer, info: FragmentInfo): void {
    const { begunEnd } = track.buffered;
    if (track.hasAppended || !begunEnd) return;
    if (info.pieceStart) {
      this.resetBuffer(buffer);
      this.removeUnfinished(track, buffer, 0, 0);
    } else if (track === this.loader.videoTrack && info.stream.info.id !== buffer.begunFormatId) {
      this.noteReplacement(begunEnd);
    }
  }

  private noteReplacement(oldEnd: MediaTime): void {
    this.replacedPictureEnd = oldEnd;
    this.seekTimeBefore = this.loader.lastSeekTime;
  }

  /**
   * Removes an incomplete video segment that isn't being played. If playback came back to it, browsers would show its
   * old frames, and not the new ones that replace them.
   */
  private removeUnfinished(track: StreamTrack, buffer: MediaSourceBuffer, start: MediaTime, end: MediaTime): void {
    const { buffered } = track;
    if (track !== this.loader.videoTrack || !buffer.supports(BufferFeature.REMOVE)) return;
    buffered.remove(start, Math.max(end, buffered.begunEnd));
    buffered.begunEnd = 0;
  }

  /**
   * If another format replaces the video segment that is being played, browsers show its old frames to their end, and
   * then none until the next segment. So this requests a seek into the new frames once they are buffered.
   */
  private restartReplacedPicture(buffer: MediaSourceBuffer): void {
    if (Number.isNaN(this.replacedPictureEnd)) return;
    const { loader } = this;
    const getEnd = (played?: MediaSourceBuffer | null) => getRangeEndAt(played?.getBuffered(), loader.currentTime);
    // The seek waits until the audio beyond its target is buffered, too. If it came earlier, audio that is only waiting
    // to be appended would be requested again.
    const isNewThere =
      getEnd(buffer) > this.replacedPictureEnd + FRAME_STEP &&
      getEnd(loader.mediaSource?.audioBuffer) > loader.currentTime + 2 * FRAME_STEP;
    const isSought = loader.lastSeekTime !== this.seekTimeBefore;
    if (!isNewThere && !isSought) return;
    this.replacedPictureEnd = Number.NaN;
    if (!isSought) loader.publish('seekelementrequired');
  }

  /** Live segments may begin with an init segment. Hides that one if the buffer has it already. */
  private skipRedundantInit({ processor, lastAppended }: StreamTrack, buffer: MediaSourceBuffer): void {
    const { policy, manifest } = this.loader;
    const [chunk] = processor.output;
    const { stream, offset } = chunk.info;
    const isMp4 = isMp4Format(stream.info);
    const maySkip = policy.skipRedundantInitSegments && manifest.isDynamic && offset === 0;
    if (!maySkip || !(isMp4 || policy.webmInitSkipping)) return;
    const current = buffer.getLastInitSegment();
    const isRedundant = current ? current === stream.initData : lastAppended?.stream === stream;
    if (isRedundant) processor.output[0] = isMp4 ? hideMp4Init(chunk) : cutWebmInit(chunk);
  }

  private isInitSegmentDue({ info }: MediaChunk): boolean {
    return !this.loader.manifest.isDynamic || info.offset === 0;
  }

  /**
   * Appends the init segment that this chunk needs, unless the chunk contains one. Returns true if the media has to
   * wait for that.
   */
  private changeInitSegment(buffer: MediaSourceBuffer, chunk: MediaChunk): boolean {
    const { manifest } = this.loader;
    const bringsItsOwn =
      manifest.isManifestless || chunk.mayCarryInit || (manifest.isLive && chunk.carriesNewInitSegment());
    if (!bringsItsOwn) return this.appendInitSegment(buffer, chunk);
    buffer.setLastInitSegment(null);
    return false;
  }

  /**
   * Appends the init segment of this chunk's stream, unless the buffer has it already. Returns true if nothing else can
   * be appended in this pass.
   */
  appendInitSegment(buffer: MediaSourceBuffer, { info }: MediaChunk): boolean {
    const { initData } = info.stream;
    if (!initData || buffer.getLastInitSegment() === initData) return false;
    const place = { formatId: info.stream.info.id, position: 0 };
    const outcome = this.appendToSourceBuffer(buffer, initData, true, place);
    if (outcome !== AppendOutcome.Appended) {
      this.reportAppendError('sepInit', outcome, info);
      return true;
    }
    this.recordInitSegment(buffer, initData);
    return buffer.isUpdating();
  }

  private recordInitSegment(buffer: MediaSourceBuffer, initData: Uint8Array): void {
    buffer.setLastInitSegment(initData as Uint8Array<ArrayBuffer>);
    this.loader.publish('initsegment', initData);
  }

  private findSpan(track: StreamTrack, timeLimit: number): AppendSpan | null {
    const { output } = track.processor;
    const [first] = output;
    const lastTime = this.getTimeLimit(track, timeLimit);
    const lastByte = this.getByteLimit(track);
    // If the first chunk came with an init segment, that lies before it in the same block, and is appended with it.
    const start = first.mayCarryInit ? 0 : first.range.start;
    if (first.info.pieceStart >= lastTime || start > lastByte) return null;

    // Live segments are short, so they are appended as a whole.
    const isWhole = !first.info.range || this.loader.policy.segmentAlignedAppends;
    const farthestByte = isWhole ? lastByte : Math.min(lastByte, start + this.fullBuffers.getMostBytes(track) - 1);
    let count = 1;
    const continues = ({ info, range, buffer }: MediaChunk) =>
      info.pieceStart <= lastTime && range.start <= farthestByte && buffer === first.buffer;
    if (!this.loader.policy.segmentAlignedAppends) {
      while (count < output.length && continues(output[count])) count++;
    }
    const last = output[count - 1];
    const end = Math.min(last.range.end, farthestByte, this.getLastByteBefore(timeLimit, last));
    if (end < start) return null;
    return { chunks: output.slice(0, count), range: new ByteRange(start, end) };
  }

  /**
   * Estimates the last byte that is played before `time`. That works for audio, whose byte rate is nearly constant.
   * Returns Infinity if the chunk needn't be cut.
   */
  private getLastByteBefore(time: number, { info, range }: MediaChunk): number {
    const isCut = time < info.pieceEnd - ROUNDING && info.range && !this.loader.policy.segmentAlignedAppends;
    if (!isCut) return Number.POSITIVE_INFINITY;
    return range.start + Math.floor((range.length * (time - info.pieceStart)) / info.pieceDuration) - 1;
  }

  private getTimeLimit(track: StreamTrack, timeLimit: number): number {
    const limit = this.loader.currentTime + this.scheduler.getTrackReadaheadSeconds(track);
    return timeLimit >= 0 ? Math.min(limit, timeLimit) : limit;
  }

  /**
   * The last byte that may be appended now. While the player decides where to play within the newest live segment, its
   * audio is appended only up to the metadata box. At all other times there is no limit.
   */
  private getByteLimit(track: StreamTrack): number {
    const { subsegmentController, audioTrack } = this.loader;
    if (track !== audioTrack || !subsegmentController?.isTracking()) return Number.POSITIVE_INFINITY;
    return (track.processor.output[0].liveMetadata?.emsgOffset ?? 0) - 1;
  }

  private needsZeroStart(track: StreamTrack, { type, offset, startTime, stream }: FragmentInfo): boolean {
    return (
      this.loader.policy.zeroFirstFragmentTime &&
      !track.hasAppended &&
      type === FragmentType.Media &&
      offset === 0 &&
      startTime > 0 &&
      isMp4Format(stream.info)
    );
  }

  private appendToSourceBuffer(
    buffer: MediaSourceBuffer,
    bytes: Uint8Array,
    isInitSegment = false,
    place?: FilePlace,
  ): AppendOutcome {
    try {
      buffer.append(bytes as Uint8Array<ArrayBuffer>, isInitSegment, place);
    } catch (error) {
      const outcome = classifyException(error as DOMException);
      if (outcome === AppendOutcome.OtherError) logError(error);
      if (outcome === AppendOutcome.QuotaExceeded && this.loader.policy.logQuotaExceeded) {
        this.loader.publishDiagnostic('quex', `br.${formatTimeRanges(buffer.getBuffered(), '_')}`);
      }
      return outcome;
    }
    return this.loader.mediaSource?.isMediaSourceClosed() ? AppendOutcome.SourceClosed : AppendOutcome.Appended;
  }

  private handleFailedAppend(
    track: StreamTrack,
    buffer: MediaSourceBuffer,
    { info }: MediaChunk,
    outcome: AppendOutcome,
    byteCount: number,
  ): void {
    if (outcome === AppendOutcome.QuotaExceeded && this.fullBuffers.relieve(track, buffer, info, byteCount)) return;
    const isSourceToBlame = outcome === AppendOutcome.OtherError || outcome === AppendOutcome.SourceClosed;
    if (isSourceToBlame) this.loader.publish('reattachrequired');
    else this.reportAppendError('checked', outcome, info);
  }

  /**
   * Reports an append that failed. `origin`: "sepInit" for an init segment that was appended by itself, "checked" for
   * media.
   */
  private reportAppendError(origin: string, outcome: AppendOutcome, fragment: FragmentInfo): void {
    const { formatSelector, mediaSource } = this.loader;
    const errorCode = ERROR_CODES[outcome] ?? 'fmt.unplayable';
    if (errorCode === 'fmt.unparseable') {
      const representation = getRepresentation(fragment);
      representation.errorCode = errorCode;
      if (representation.info.video && !formatSelector.hasRecentFormatFailure()) {
        formatSelector.markFormatFailed(representation);
      }
    }
    const details = fragment.getFragmentDebugInfo();
    details.mrs = mediaSource?.mediaSource.readyState ?? '';
    details.origin = origin;
    details.reason = outcome;
    this.loader.raiseLoaderError(outcome !== AppendOutcome.InvalidState, errorCode, details);
  }
}

function classifyException({ code, message }: DOMException): AppendOutcome {
  if (message?.startsWith('Not enough storage')) return AppendOutcome.QuotaExceeded;
  return OUTCOME_BY_EXCEPTION_CODE[code] ?? AppendOutcome.OtherError;
}

/** Removes appended chunks from the queue. If a chunk was appended in part, its rest stays. */
function takeAppendedChunks(track: StreamTrack, { chunks, range }: AppendSpan): void {
  const { output } = track.processor;
  for (const chunk of chunks) {
    if (chunk.range.end <= range.end) {
      output.shift();
      track.recordAppended(chunk);
      const { buffer } = chunk.buffer;
      if (!track.processor.needsMemory(buffer)) returnMemory(buffer);
    } else if (chunk.range.start <= range.end) {
      const [appended, rest] = chunk.splitMediaChunk(range.end + 1 - chunk.range.start);
      output[0] = rest;
      track.recordAppended(appended);
    }
  }
}
