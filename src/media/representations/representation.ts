import { ContainerType, type MediaFormat, ProjectionType } from '../media-format';
import type { MediaUrl } from '../media-url';
import { MediaUrlFallback } from '../media-url-fallback';
import { readMp4SphericalMetadata } from '../mp4/spherical';
import type { SegmentRequestInfo } from '../segment-request-info';
import type { ByteRange } from '../segments/byte-range';
import type { FragmentInfo, FragmentStream } from '../segments/fragment-info';
import type { MediaChunk } from '../segments/media-chunk';
import type { SegmentIndex } from '../segments/segment-index';
import type { SphericalMetadata } from '../spherical-metadata';
import type { MediaTime } from '../time-lines';
import { readWebmSphericalMetadata } from '../webm/video-track-edits';

/** One stream of a video: its format, its index of segments, and the requests that load it piece by piece. */
export abstract class Representation implements FragmentStream {
  abstract readonly index: SegmentIndex;
  initData: Uint8Array | null = null;
  /** Whether the headers have been requested. The loader sets this and resets it. */
  headersRequested = false;
  readonly urlFallback: MediaUrlFallback;
  meshProjection: SphericalMetadata | null = null;

  // The next three fields are set by the loader and the player, and read when a format is chosen.
  errorCode = '';
  /** When a request for this stream last failed, in milliseconds, as returned by `nowMs`. */
  lastFailureTime = 0;
  restartCount = 0;

  constructor(
    mediaUrl: MediaUrl,
    readonly info: MediaFormat,
    readonly initRange: ByteRange | null = null,
  ) {
    this.urlFallback = new MediaUrlFallback(mediaUrl);
  }

  /** Whether the segments are parts of one file, which are requested by their byte range. */
  abstract isRangeIndexed(): boolean;
  abstract isManifestless(): boolean;

  /** Whether the file or its index is cut short. */
  isIndexIncomplete(): boolean {
    return false;
  }

  isInitialized(): boolean {
    return !!this.initData && this.index.hasSegments();
  }

  abstract canContinueAfter(fragment: FragmentInfo): boolean;

  /** Whether the stream ends with this piece. */
  isEndOfStream(fragment: FragmentInfo): boolean {
    return fragment.endOfStream;
  }

  /** Called when the server has no bytes from `_offset` on. Only files of unknown size use this. */
  noteFileEnd(_offset: number): void {}

  hasNoInitSegment(): boolean {
    return false;
  }

  /** Returns the requests for the headers. Where possible, they also load the first `extraBytes` of media. */
  abstract getHeaderRequests(extraBytes: number): SegmentRequestInfo[];

  /** Returns a request for the next `byteCount` bytes after a piece. Null if the stream is requested by segment. */
  abstract getContinuationRequest(fragment: FragmentInfo, byteCount: number): SegmentRequestInfo | null;

  /**
   * Returns a request for the rest of a piece's segment or, if the piece is complete, for the next segment. Null if the
   * stream is requested by bytes.
   */
  abstract getNextRequest(fragment: FragmentInfo): SegmentRequestInfo | null;

  /**
   * Returns a request of length 0, which only marks the start of the segment at `time`. With `next`, marks the segment
   * after that.
   */
  abstract getRequestForTime(time: MediaTime, next?: boolean): SegmentRequestInfo;

  processHeaderChunk(_chunk: MediaChunk): void {}

  /** Call if the headers from `url` can't be read. They are requested again, unless that has failed too often. */
  rejectHeaders(url: MediaUrl | undefined): void {
    this.initData = null;
    this.headersRequested = !this.urlFallback.countDamage(url);
    if (this.headersRequested) this.errorCode = 'fmt.unparseable';
  }

  /** Splits media into pieces of its segments. Only needed if it was requested before the index was known. */
  splitChunk(chunk: MediaChunk): MediaChunk[] {
    return [chunk];
  }

  getFragmentsInRange(fragment: FragmentInfo): readonly FragmentInfo[] {
    return [fragment];
  }

  /** Whether one byte range can load both the init segment and the index. */
  abstract areHeaderRangesAdjacent(): boolean;
  abstract getHeaderByteCount(): number;

  /** Reads the projection mesh from the init segment, if the video has one. */
  setMeshProjection(initView: DataView): void {
    if (this.meshProjection || this.info.video?.projectionType !== ProjectionType.MESH) return;
    if (this.info.containerType === ContainerType.MP4) this.meshProjection = readMp4SphericalMetadata(initView);
    else if (this.info.containerType === ContainerType.WEBM) this.meshProjection = readWebmSphericalMetadata(initView);
  }
}

/**
 * Returns the stream that a piece belongs to. `fragment.stream` is the same object, but its type has only some of the
 * members.
 */
export function getRepresentation(fragment: FragmentInfo): Representation {
  return fragment.stream as Representation;
}
