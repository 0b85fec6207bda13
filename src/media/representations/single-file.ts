import { isMp4Format, type MediaFormat } from '../media-format';
import type { MediaUrl } from '../media-url';
import { findSiblingBox, isValidBoxAt, parseSidx } from '../mp4/box-reader';
import { Mp4BoxType } from '../mp4/box-types';
import { SegmentRequestInfo } from '../segment-request-info';
import { type ByteRange, byteRangeFromLength } from '../segments/byte-range';
import { FragmentInfo, FragmentType } from '../segments/fragment-info';
import { MediaChunk } from '../segments/media-chunk';
import { findLastAtMost } from '../segments/segment-list-index';
import { SidxSegmentIndex } from '../segments/sidx-index';
import { readUntrusted, toDataView } from '../untrusted-data';
import { readWebmCues, readWebmSegmentInfo } from '../webm/cues';
import { Representation } from './representation';

/** An index that covers a smaller part of the file than this, both by bytes and by time, counts as incomplete. */
const MIN_COVERED = 0.9;

/** A stream in one file, which is requested by byte ranges. The file's own index tells where the segments begin. */
export class SegmentBaseRepresentation extends Representation {
  readonly index = new SidxSegmentIndex();
  /** The index of a WebM file ("Cues"), if it has arrived before the init segment, without which it can't be read. */
  private pendingCues: DataView | null = null;
  /** Whether the end of the file is unknown. */
  private isEndOpen = false;

  /** `contentLength` and `lastModified` are NaN if unknown. */
  constructor(
    mediaUrl: MediaUrl,
    info: MediaFormat,
    override readonly initRange: ByteRange,
    readonly indexRange: ByteRange,
    readonly contentLength: number,
    readonly lastModified: number,
  ) {
    super(mediaUrl, info, initRange);
  }

  isRangeIndexed(): boolean {
    return true;
  }

  isManifestless(): boolean {
    return false;
  }

  override isIndexIncomplete(): boolean {
    const { contentLength, index, info } = this;
    const end = index.getEndOffset();
    // The index is complete if it covers enough of the file, either by bytes or by time. It may cover less in one of
    // the two: other data may follow the media, and sound or picture may end early.
    const covered = Math.max(end, index.getEndTime() * info.averageByteRate);
    return this.isInitialized() && (end > contentLength || covered < MIN_COVERED * contentLength);
  }

  canContinueAfter(fragment: FragmentInfo): boolean {
    return this.isInitialized() || fragment.range!.end + 1 < this.contentLength;
  }

  /**
   * If the end of the file is unknown, sets it to `offset`. Answers may arrive in any order, so the lowest offset
   * counts.
   */
  override noteFileEnd(offset: number): void {
    const { index } = this;
    const isPossible = offset > index.getByteOffset(index.getLastSegmentNumber()) && offset < index.getEndOffset();
    if (this.isEndOpen && isPossible) index.cap(offset, index.times[index.count]);
  }

  override isEndOfStream(fragment: FragmentInfo): boolean {
    const { range, offset, length } = fragment;
    return super.isEndOfStream(fragment) || range!.start + offset + length === this.index.getEndOffset();
  }

  /**
   * Returns the requests for the headers. If init segment and index are adjacent, one request loads both, with
   * `extraBytes` of media. If not, there are two, first that for the index.
   */
  getHeaderRequests(extraBytes: number): SegmentRequestInfo[] {
    const init = new FragmentInfo(FragmentType.Init, this, this.initRange);
    const index = new FragmentInfo(FragmentType.Index, this, this.indexRange);
    if (!init.isContiguousFragment(index)) return [new SegmentRequestInfo([index]), new SegmentRequestInfo([init])];
    const fragments = [init, index];
    const mediaBytes = Math.min(extraBytes, this.contentLength - this.getHeaderByteCount());
    if (mediaBytes > 0) fragments.push(this.makeDataFragment(this.indexRange.end + 1, mediaBytes));
    return [new SegmentRequestInfo(fragments)];
  }

  getContinuationRequest(fragment: FragmentInfo, byteCount: number): SegmentRequestInfo {
    if (!this.isInitialized()) {
      const start = fragment.range!.end + 1;
      const available = Number.isNaN(this.contentLength) ? byteCount : this.contentLength - start;
      return new SegmentRequestInfo([this.makeDataFragment(start, Math.min(byteCount, available))]);
    }
    const covered = fragment.type === FragmentType.Data ? this.getFragmentsInRange(fragment) : [fragment];
    const last = covered[covered.length - 1];
    const position = last.range!.start + last.offset + last.length;
    const isPastSegment = position > last.range!.end;
    const n = last.type === FragmentType.Media ? last.sequenceNumber + (isPastSegment ? 1 : 0) : 0;
    return this.buildRangeRequest(n, position, byteCount);
  }

  getNextRequest(): null {
    return null;
  }

  getRequestForTime(time: number, next = false): SegmentRequestInfo {
    const found = this.index.getSegmentNumberAt(time);
    const n = next ? Math.min(this.index.getLastSegmentNumber(), found + 1) : found;
    return this.buildRangeRequest(n, this.index.getByteOffset(n), 0);
  }

  override processHeaderChunk(chunk: MediaChunk): void {
    if (chunk.info.type === FragmentType.Index) this.processIndexChunk(chunk);
    // A damaged init segment is left out, so that it is requested again. For WebM, the index shows whether it is damaged.
    else if (!isMp4Format(this.info) || isValidBoxAt(chunk.getChunkDataView(), 0)) {
      this.initData ??= chunk.copyChunkBytes();
    }
    if (!this.pendingCues || !this.initData) return;
    const cues = this.pendingCues;
    this.pendingCues = null;
    readUntrusted(() => this.fillFromCues(toDataView(this.initData!), cues), undefined);
  }

  override splitChunk(chunk: MediaChunk): MediaChunk[] {
    const { info, buffer, range, receivedRange, mayCarryInit } = chunk;
    const bufferStart = range.start - (info.range!.start + info.offset);
    return this.getFragmentsInRange(info).map((fragment, i) => {
      const start = fragment.range!.start + fragment.offset + bufferStart;
      const pieceRange = byteRangeFromLength(start, fragment.length);
      return new MediaChunk(fragment, buffer, pieceRange, receivedRange, i === 0 && mayCarryInit);
    });
  }

  override getFragmentsInRange(fragment: FragmentInfo): readonly FragmentInfo[] {
    const start = fragment.range!.start + fragment.offset;
    const n = findLastAtMost(this.index.count, start, (i) => this.index.getByteOffset(i));
    return this.buildRangeRequest(Math.max(n, 0), start, fragment.length).fragments;
  }

  areHeaderRangesAdjacent(): boolean {
    return this.initRange.end + 1 === this.indexRange.start;
  }

  getHeaderByteCount(): number {
    return this.indexRange.length + this.initRange.length;
  }

  /**
   * Returns a request for `byteCount` bytes from `position` on, which is in segment `firstNumber`. The request has one
   * piece for each segment.
   */
  buildRangeRequest(firstNumber: number, position: number, byteCount: number): SegmentRequestInfo {
    const end = position + byteCount;
    const lastNumber = this.index.getLastSegmentNumber();
    const fragments: FragmentInfo[] = [];
    // If `position` is after the last segment, the result is an empty piece at its end.
    let n = Math.max(Math.min(firstNumber, lastNumber), 0);
    let pieceEnd: number;
    do {
      const fragment = this.makeSegmentPiece(n, position, end);
      pieceEnd = fragment.range!.start + fragment.offset + fragment.length;
      fragments.push(fragment);
      n++;
    } while (pieceEnd < end && n <= lastNumber);
    return new SegmentRequestInfo(fragments);
  }

  private makeSegmentPiece(n: number, position: number, end: number): FragmentInfo {
    const { index } = this;
    const range = byteRangeFromLength(index.getByteOffset(n), index.getByteLength(n));
    const offset = Math.max(0, position - range.start);
    const length = Math.max(0, Math.min(range.end + 1, end) - (range.start + offset));
    const isLast = n === index.getLastSegmentNumber() && offset + length === range.length;
    const start = index.getSegmentStartTime(n);
    return new FragmentInfo(FragmentType.Media, this, range, n, start, index.getDuration(n), offset, length, isLast);
  }

  private makeDataFragment(start: number, byteCount: number): FragmentInfo {
    return new FragmentInfo(FragmentType.Data, this, byteRangeFromLength(start, byteCount));
  }

  private processIndexChunk(chunk: MediaChunk): void {
    if (this.pendingCues || this.index.hasSegments()) return;
    const view = chunk.getChunkDataView();
    if (isMp4Format(this.info)) readUntrusted(() => this.fillFromSidx(view), undefined);
    else this.pendingCues = view;
  }

  private fillFromSidx(view: DataView): void {
    const box = findSiblingBox(view, 0, Mp4BoxType.sidx);
    if (!box) return;
    const sidx = parseSidx(box);
    if (!sidx.timescale) throw new RangeError('Segment index without a timescale');
    const { index } = this;
    let offset = this.indexRange.start + box.offset + box.size + sidx.firstOffset;
    let ticks = sidx.earliestPresentationTime;
    index.timescale = sidx.timescale;
    index.cap(offset, ticks);
    sidx.referencedSizes.forEach((size, i) => {
      offset += size;
      ticks += sidx.subsegmentDurations[i];
      index.count++;
      index.cap(offset, ticks);
    });
  }

  private fillFromCues(initView: DataView, cuesView: DataView): void {
    const segment = readWebmSegmentInfo(initView);
    const cues = readWebmCues(cuesView);
    if (!segment || !cues.length) return;
    const { index } = this;
    // Some files give the last byte of their index ("Cues") as the start of the first media. That is one byte too low.
    const isOffByOne = segment.dataStart + cues[0].clusterPosition === this.indexRange.end;
    const base = segment.dataStart + (isOffByOne ? 1 : 0);
    let previousOffset = -1;
    index.timescale = segment.timescale;
    for (const { time, clusterPosition } of cues) {
      const offset = base + clusterPosition;
      if (offset <= previousOffset) continue;
      index.setNextEntry(offset, time);
      index.count++;
      previousOffset = offset;
    }
    let end = segment.dataStart + segment.dataSize;
    // A segment of unknown size ends where the file ends, but not before the last cluster that the index lists: the
    // file may be cut short.
    if (end === Number.POSITIVE_INFINITY && this.contentLength) end = Math.max(this.contentLength, previousOffset + 1);
    this.isEndOpen = end === Number.POSITIVE_INFINITY;
    index.cap(end, segment.duration);
  }
}
