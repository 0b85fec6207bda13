/*
 * Fills one shared segment index from a stream's headers, then builds each media request from that
 * index. With an init path, the metadata that comes with the init segment gives the durations, and
 * segments are addressed by number. Without one, a `sidx` box gives sizes and durations, and
 * segments are addressed by byte range. Until one of these has filled the index, the stream
 * doesn't count as initialized.
 */
import { isMp4Format, type MediaFormat } from '../media-format';
import type { MediaUrl } from '../media-url';
import { findSiblingBox, parseSidx } from '../mp4/box-reader';
import { Mp4BoxType } from '../mp4/box-types';
import { SegmentRequestInfo } from '../segment-request-info';
import { type ByteRange, byteRangeFromLength } from '../segments/byte-range';
import { FragmentInfo, FragmentType } from '../segments/fragment-info';
import { type LiveSegmentMetadata, SEGMENT_DURATIONS_URI } from '../segments/live-metadata';
import type { MediaChunk } from '../segments/media-chunk';
import { MAX_LISTED_SEGMENTS, SegmentRecord } from '../segments/segment-index';
import { SegmentListIndex } from '../segments/segment-list-index';
import { readUntrusted } from '../untrusted-data';
import { NumberedRepresentation } from './segment-list';

/** A recorded stream whose segments the server makes on request. */
export class OtfRepresentation extends NumberedRepresentation {
  readonly index = new SegmentListIndex();

  /**
   * The headers are in the segment `initPath`. If that is empty, they are in the ranges `initRange` and `indexRange`.
   */
  constructor(
    mediaUrl: MediaUrl,
    info: MediaFormat,
    readonly initPath: string,
    initRange: ByteRange | null = null,
    readonly indexRange: ByteRange | null = null,
  ) {
    super(mediaUrl, info, initRange);
  }

  getHeaderRequests(): SegmentRequestInfo[] {
    if (this.initPath) return [new SegmentRequestInfo([new FragmentInfo(FragmentType.Init, this)], this.initPath)];
    const init = new FragmentInfo(FragmentType.Init, this, this.initRange);
    return [new SegmentRequestInfo([init, new FragmentInfo(FragmentType.Index, this, this.indexRange)])];
  }

  getHeaderByteCount(): number {
    return this.initRange && this.indexRange ? this.initRange.length + this.indexRange.length : 0;
  }

  override processHeaderChunk(chunk: MediaChunk): void {
    // Only the first init chunk counts. `rejectHeaders` sets `initData` back to null, so headers
    // that are loaded again are accepted.
    if (chunk.info.type === FragmentType.Init && !this.initData) {
      const metadata = chunk.liveMetadata;
      if (metadata?.uri === SEGMENT_DURATIONS_URI) this.buildOtfIndex(metadata);
      this.initData = chunk.copyChunkBytes();
    } else if (chunk.info.type === FragmentType.Index && isMp4Format(this.info) && !this.index.hasSegments()) {
      // The check for existing segments keeps a repeated index chunk from listing them twice. If
      // the box can't be used, the empty list leaves the stream uninitialized.
      this.index.appendSegments(readUntrusted(() => this.readSidx(chunk.getChunkDataView()), []));
    }
  }

  buildSegmentRequest(n: number, asMarker = false): SegmentRequestInfo {
    if (asMarker) return this.buildListedRequest(n, 0, 0, false);
    const duration = this.index.getDuration(n);
    // The length is only an estimate: 200 bytes per second and 5 s give 1000. Without a byte rate
    // it is NaN, and as NaN > 0 is false, the last segment isn't marked as the end then.
    const length = this.info.byteRate > 0 ? this.info.byteRate * duration : Number.NaN;
    return this.buildListedRequest(n, length, duration, n === this.index.getLastSegmentNumber() && length > 0);
  }

  /**
   * Builds the list of segments from their durations. If these are fewer than the announced number, the list stays
   * empty.
   */
  private buildOtfIndex({ segmentCount, segmentDurations }: LiveSegmentMetadata): void {
    if (this.index.hasSegments() || segmentCount > MAX_LISTED_SEGMENTS) return;
    const items = segmentDurations.split(',').filter((item) => item);
    const records: SegmentRecord[] = [];
    let start = 0;
    for (const item of items) {
      const duration = Number.parseInt(item, 10) / 1000;
      // Written this way round, the test also stops at NaN, which `parseInt` returns for text
      // without a number.
      if (!(duration > 0)) break;
      // `r` counts the repeats after the first segment: "5000(r=2)" gives three segments of 5 s.
      // The announced count bounds the loop, however large `r` is.
      const repeats = Number(/r=(\d+)/.exec(item)?.[1] ?? 0);
      for (let i = 0; i <= repeats && records.length < segmentCount; i++) {
        const n = records.length;
        // The first segment is "sq/1", because "sq/0" is the init segment.
        records.push(new SegmentRecord(n, start, duration, Number.NaN, `sq/${n + 1}`));
        start += duration;
      }
    }
    if (records.length === segmentCount) this.index.appendSegments(records);
  }

  private readSidx(view: DataView): SegmentRecord[] {
    const box = findSiblingBox(view, 0, Mp4BoxType.sidx);
    if (!box || !this.indexRange) return [];
    const sidx = parseSidx(box);
    if (!sidx.timescale) throw new RangeError('Segment index without a timescale');
    // The end of a range is inclusive, hence the 1: an index at 900-1000 with a first offset of 0
    // puts the first segment at byte 1001.
    let offset = this.indexRange.end + sidx.firstOffset + 1;
    let start = 0;
    return sidx.referencedSizes.map((size, n) => {
      const duration = sidx.subsegmentDurations[n] / sidx.timescale;
      const range = byteRangeFromLength(offset, size);
      const record = new SegmentRecord(n, start, duration, Number.NaN, `range/${range}`);
      offset += size;
      start += duration;
      return record;
    });
  }
}
