import type { SegmentIndex } from '../../media/segments/segment-index';
import type { MediaTime } from '../../media/time-lines';
import { RingBuffer } from '../stats/stats-sampler';

const SAMPLE_COUNT = 50;

/** Measures once per segment how long ago the service received the media that plays now. */
export class LiveLatencySampler {
  /** The measured latencies, in seconds. */
  readonly samples = new RingBuffer(SAMPLE_COUNT);
  /** The segments of the audio that plays, with their times. */
  segmentIndex: SegmentIndex | null = null;
  private segmentStart = 0;
  private segmentEnd = 0;

  update(time: MediaTime, clockOffset: number): void {
    const index = this.segmentIndex;
    if (!index?.hasSegments() || (time >= this.segmentStart && time < this.segmentEnd)) return;
    const n = index.getSegmentNumberAt(time);
    const start = index.getSegmentStartTime(n);
    const end = start + index.getDuration(n);
    if (time < start || time >= end) return;
    this.segmentStart = start;
    this.segmentEnd = end;
    const ingestionTime = index.getIngestionTime(n);
    if (ingestionTime) this.samples.add(Date.now() / 1000 - ingestionTime - clockOffset);
  }
}
