import type { SegmentRecord } from '../../media/segments/segment-index';
import type { LoaderPolicy } from '../loader-policy';

/** The members of a live stream's index that the predictor uses. */
interface LiveIndex {
  readonly targetDuration: number;
  readonly segments: readonly SegmentRecord[];
  getLastSegmentNumber(): number;
}

export enum SegmentState {
  Unpublished = 0,
  /** The server offers the segment already, but is still writing it. */
  Growing = 1,
  Complete = 2,
}

/** The server publishes a segment this many seconds after its first part was made. */
const PUBLISHING_SECONDS = 0.2;

/** Predicts when a live segment arrives, so that waiting for the encoder doesn't count as a slow network. */
export class HeadArrivalPredictor {
  constructor(
    private readonly policy: LoaderPolicy,
    private readonly index: LiveIndex,
  ) {}

  isSegmentPublished(sequenceNumber: number): boolean {
    const last = this.index.getLastSegmentNumber();
    if (sequenceNumber < 0 || sequenceNumber < last) return true;
    return (
      sequenceNumber === last &&
      (!this.policy.defraggedFromSubfragments || this.getLastRecord()?.sequenceNumber === sequenceNumber)
    );
  }

  getSegmentState(sequenceNumber: number, headm: number): SegmentState {
    if (!this.isSegmentPublished(sequenceNumber)) return SegmentState.Unpublished;
    if (!this.policy.subfragmentedFmp4 || headm > 0) return SegmentState.Complete;
    if (sequenceNumber < 0) return SegmentState.Growing;
    if (sequenceNumber < this.index.getLastSegmentNumber()) return SegmentState.Complete;
    const last = this.getLastRecord();
    return last?.sequenceNumber === sequenceNumber && !last.isInterpolated
      ? SegmentState.Complete
      : SegmentState.Growing;
  }

  /**
   * Time of `nowMs()` at which the server offers the segment; `now` if the server already offers it. `start` is when
   * the segment was requested.
   */
  getAvailableTime(sequenceNumber: number, start: number, now: number): number {
    if (this.isSegmentPublished(sequenceNumber)) return now;
    return start + 1000 * (this.index.targetDuration + (this.policy.subfragmentedFmp4 ? PUBLISHING_SECONDS : 0));
  }

  /** Time of `nowMs()` by which the server has probably made the whole segment. */
  getExpectedArrivalTime(sequenceNumber: number, start: number, now: number, headm: number): number {
    const state = this.getSegmentState(sequenceNumber, headm);
    if (state === SegmentState.Complete) return now;
    const segmentsToWait = (state === SegmentState.Unpublished ? 1 : 0) + (this.policy.subfragmentedFmp4 ? 1 : 0);
    return start + 1000 * this.index.targetDuration * segmentsToWait;
  }

  private getLastRecord(): SegmentRecord | undefined {
    return this.index.segments[this.index.segments.length - 1];
  }
}
