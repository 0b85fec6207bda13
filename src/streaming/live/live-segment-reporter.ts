import type { SegmentRequestInfo } from '../../media/segment-request-info';
import { getChunkDuration, getChunkStartTime } from '../../media/segments/chunk-timing';
import type { FragmentInfo } from '../../media/segments/fragment-info';
import type { Cuepoint, LiveSegmentMetadata } from '../../media/segments/live-metadata';
import { LiveSegmentIndex } from '../../media/segments/live-segment-index';
import type { MediaChunk } from '../../media/segments/media-chunk';
import { SegmentRecord } from '../../media/segments/segment-index';
import type { Fmp4TimestampProcessor } from '../buffers/fmp4-timestamp-processor';
import { isSequencedSegmentStart, readSegmentMetadata } from '../buffers/init-segment-fixes';
import type { LoaderPolicy } from '../loader-policy';

export interface LiveSegmentListener {
  onSegment(segment: SegmentRecord): void;
  /** Called while the segment is still arriving. Its duration is a guess. */
  onPlaceholder(segment: SegmentRecord): void;
  onPlaceholderRollback(segment: SegmentRecord): void;
  onCuepoint(cuepoint: Cuepoint, sequenceNumber: number): void;
}

/** Reads the metadata in the segments of a live stream, and reports each segment to a listener. */
export class LiveSegmentReporter {
  /** Metadata of the segment that is being received. */
  private metadata: LiveSegmentMetadata | null = null;
  /** Whether the segment that is arriving still has to be reported to `onPlaceholder`. */
  private placeholderPending = false;
  private placeholder: SegmentRecord | null = null;
  /**
   * Number of a segment that was requested, but never made: the server has sent a later one instead. -1 if there is
   * none.
   */
  private missingNumber = -1;

  constructor(
    private readonly policy: LoaderPolicy,
    private readonly timestampProcessor: Fmp4TimestampProcessor | null,
    private readonly listener: LiveSegmentListener,
  ) {}

  applyMetadata(info: FragmentInfo): void {
    if (this.metadata) info.applyLiveMetadataToFragment(this.metadata);
  }

  /**
   * Reads the metadata in a chunk, and reports the segment to the listener. `received` describes the chunk before its
   * timestamps were rewritten.
   */
  followChunk(chunk: MediaChunk, received: FragmentInfo, request: SegmentRequestInfo): void {
    if (isSequencedSegmentStart(chunk)) this.startSegment(chunk, received, request);
    const segment = this.metadata && this.reportSegment(chunk, this.metadata);
    if (this.policy.accurateSliceInfo) this.correctTiming(chunk.info, segment, request);
    if (chunk.info.endsSegment) this.metadata = null;
  }

  private startSegment(chunk: MediaChunk, received: FragmentInfo, request: SegmentRequestInfo): void {
    readSegmentMetadata(chunk);
    if (!chunk.liveMetadata) return;
    this.metadata = chunk.liveMetadata;
    correctNumber(this.metadata, received, request);
    this.placeholderPending = !!this.timestampProcessor;
    this.missingNumber = received.sequenceNumber < this.metadata.sequenceNumber ? received.sequenceNumber : -1;
    this.applyMetadata(chunk.info);
    this.applyMetadata(received);
  }

  private reportSegment(chunk: MediaChunk, metadata: LiveSegmentMetadata): SegmentRecord | null {
    if (chunk.info.endsSegment) return this.finishSegment(chunk, metadata);
    const start = this.timestampProcessor?.getFragmentTiming().startTime ?? Number.NaN;
    if (!this.placeholderPending || Number.isNaN(start)) return null;
    this.placeholderPending = false;
    this.placeholder = makeRecord(metadata, start, metadata.targetDuration, true);
    this.listener.onPlaceholder(this.placeholder);
    return this.placeholder;
  }

  private finishSegment(chunk: MediaChunk, metadata: LiveSegmentMetadata): SegmentRecord {
    this.placeholderPending = false;
    this.placeholder = null;
    const { startTime, duration } = this.takeTiming(chunk);
    const { missingNumber } = this;
    // A segment that was never made is listed with duration 0. That tells the player that the hole stays empty and must
    // be jumped over.
    if (missingNumber >= 0) {
      this.listener.onSegment(
        new SegmentRecord(missingNumber, startTime, 0, metadata.ingestionTime, `sq/${missingNumber}`),
      );
    }
    const segment = makeRecord(metadata, startTime, duration, false);
    this.listener.onSegment(segment);
    const cuepoint = metadata.getCuepoint(startTime);
    if (cuepoint) this.listener.onCuepoint(cuepoint, metadata.sequenceNumber);
    return segment;
  }

  private takeTiming(chunk: MediaChunk): { startTime: number; duration: number } {
    const processor = this.timestampProcessor;
    if (!processor) return { startTime: getChunkStartTime(chunk), duration: getChunkDuration(chunk) };
    const timing = processor.getFragmentTiming();
    processor.resetFragmentTiming();
    return timing;
  }

  private correctTiming(info: FragmentInfo, segment: SegmentRecord | null, request: SegmentRequestInfo): void {
    if (segment) {
      for (const fragment of [info, ...request.fragments]) fragment.copyFragmentTiming(segment);
    } else if (this.placeholder) {
      info.copyFragmentTiming(this.placeholder);
    }
  }

  /** Forgets the current segment, because its request was dropped. Takes back what was reported to `onPlaceholder`. */
  reset(): void {
    this.placeholderPending = false;
    if (this.placeholder && !this.policy.noPlaceholderRollbacks) this.listener.onPlaceholderRollback(this.placeholder);
    this.placeholder = null;
    this.metadata = null;
  }
}

/** Replaces a number that is far too high, as in a damaged answer: it would move the end of the stream. */
function correctNumber(
  metadata: LiveSegmentMetadata,
  { sequenceNumber, stream: { index } }: FragmentInfo,
  { headm }: SegmentRequestInfo,
): void {
  if (!(index instanceof LiveSegmentIndex) || index.mayExist(metadata.sequenceNumber)) return;
  // The newest segment is requested without a number.
  metadata.sequenceNumber = sequenceNumber < 0 ? index.headSequenceNumber - (headm || 0) : sequenceNumber;
}

function makeRecord(
  { sequenceNumber, ingestionTime, streamFinished }: LiveSegmentMetadata,
  startTime: number,
  duration: number,
  isPlaceholder: boolean,
): SegmentRecord {
  const url = `sq/${sequenceNumber}`;
  const segment = new SegmentRecord(sequenceNumber, startTime, duration, ingestionTime, url, null, 0, isPlaceholder);
  segment.endsStream = streamFinished;
  return segment;
}
