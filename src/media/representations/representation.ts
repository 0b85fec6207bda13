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

/** One stream of a manifest: its format, its segment index, and the requests that fetch it piece by piece. */
export abstract class Representation implements FragmentStream {
  abstract readonly index: SegmentIndex;
  initData: Uint8Array | null = null;
  /** Whether the headers have been requested. The loader sets and clears this. */
  headersRequested = false;
  readonly urlFallback: MediaUrlFallback;
  meshProjection: SphericalMetadata | null = null;

  // Set by the loader and the player, and read when a format is chosen.
  errorCode = '';
  /** In milliseconds, as returned by `nowMs`. */
  lastFailureTime = 0;
  restartCount = 0;

  constructor(
    mediaUrl: MediaUrl,
    readonly info: MediaFormat,
    readonly initRange: ByteRange | null = null,
  ) {
    this.urlFallback = new MediaUrlFallback(mediaUrl);
  }

  /** Whether the segments are byte ranges of one file. */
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

  /** Called when the server has no bytes from `_offset` on. */
  noteFileEnd(_offset: number): void {}

  hasNoInitSegment(): boolean {
    return false;
  }

  /** The requests for the headers. Where possible, they also fetch the first `extraBytes` of media. */
  abstract getHeaderRequests(extraBytes: number): SegmentRequestInfo[];

  /** Requests the next `byteCount` bytes after a piece; null for streams that are fetched by segment. */
  abstract getContinuationRequest(fragment: FragmentInfo, byteCount: number): SegmentRequestInfo | null;

  /** Requests the rest of a piece's segment, or the next segment; null for streams that are fetched by bytes. */
  abstract getNextRequest(fragment: FragmentInfo): SegmentRequestInfo | null;

  /** Marks the start of the segment at `time`, or with `next` of the one after it, by a request of length 0. */
  abstract getRequestForTime(time: MediaTime, next?: boolean): SegmentRequestInfo;

  processHeaderChunk(_chunk: MediaChunk): void {}

  /** Splits media into its segments, if it was requested before the index was known. */
  splitChunk(chunk: MediaChunk): MediaChunk[] {
    return [chunk];
  }

  getFragmentsInRange(fragment: FragmentInfo): readonly FragmentInfo[] {
    return [fragment];
  }

  /** Whether one byte range can fetch both init segment and index. */
  abstract areHeaderRangesAdjacent(): boolean;
  abstract getHeaderByteCount(): number;

  /** Reads the projection mesh from the init segment, if the video has one. */
  setMeshProjection(initView: DataView): void {
    if (this.meshProjection || this.info.video?.projectionType !== ProjectionType.MESH) return;
    if (this.info.containerType === ContainerType.MP4) this.meshProjection = readMp4SphericalMetadata(initView);
    else if (this.info.containerType === ContainerType.WEBM) this.meshProjection = readWebmSphericalMetadata(initView);
  }
}

/** The representation that a piece belongs to. The type of `stream` shows only some of its members. */
export function getRepresentation(fragment: FragmentInfo): Representation {
  return fragment.stream as Representation;
}
