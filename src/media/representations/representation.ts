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
  /** The header requests were handed out. The loader sets and clears this. */
  headersRequested = false;
  readonly urlFallback: MediaUrlFallback;
  meshProjection: SphericalMetadata | null = null;

  // Marks that the loader and the player leave for the choice of formats.
  errorCode = '';
  /** Milliseconds of the clock. */
  lastFailureTime = 0;
  restartCount = 0;

  constructor(
    mediaUrl: MediaUrl,
    readonly info: MediaFormat,
    readonly initRange: ByteRange | null = null,
  ) {
    this.urlFallback = new MediaUrlFallback(mediaUrl);
  }

  /** Segments are byte ranges of one file. */
  abstract isRangeIndexed(): boolean;
  abstract isManifestless(): boolean;

  /** The file or its index is cut short. */
  isIndexIncomplete(): boolean {
    return false;
  }

  isInitialized(): boolean {
    return !!this.initData && this.index.hasSegments();
  }

  abstract canContinueAfter(fragment: FragmentInfo): boolean;

  /** Nothing will follow the piece. */
  isEndOfStream(fragment: FragmentInfo): boolean {
    return fragment.endOfStream;
  }

  /** The server has nothing from this byte on. */
  noteFileEnd(_offset: number): void {}

  hasNoInitSegment(): boolean {
    return false;
  }

  /** `extraBytes` of media are wanted along with the headers. */
  abstract getHeaderRequests(extraBytes: number): SegmentRequestInfo[];

  /** The next `byteCount` bytes after a piece; null for streams that are fetched by segment. */
  abstract getContinuationRequest(fragment: FragmentInfo, byteCount: number): SegmentRequestInfo | null;

  /** The segment after a piece, or the rest of its own; null for streams that are fetched by bytes. */
  abstract getNextRequest(fragment: FragmentInfo): SegmentRequestInfo | null;

  /** A zero-length marker of the segment at a time, or with `next` of the one after it. */
  abstract getRequestForTime(time: MediaTime, next?: boolean): SegmentRequestInfo;

  processHeaderChunk(_chunk: MediaChunk): void {}

  /** Cuts a chunk of media bytes that were asked for without an index into its segments. */
  splitChunk(chunk: MediaChunk): MediaChunk[] {
    return [chunk];
  }

  getFragmentsInRange(fragment: FragmentInfo): readonly FragmentInfo[] {
    return [fragment];
  }

  /** Init segment and index can be fetched in one range. */
  abstract areHeaderRangesAdjacent(): boolean;
  abstract getHeaderByteCount(): number;

  /** Keeps the mesh of a mesh-projected video from its init segment. */
  setMeshProjection(initView: DataView): void {
    if (this.meshProjection || this.info.video?.projectionType !== ProjectionType.MESH) return;
    if (this.info.containerType === ContainerType.MP4) this.meshProjection = readMp4SphericalMetadata(initView);
    else if (this.info.containerType === ContainerType.WEBM) this.meshProjection = readWebmSphericalMetadata(initView);
  }
}

/** The representation that a piece belongs to. Pieces themselves see only the few fields that they use. */
export function getRepresentation(fragment: FragmentInfo): Representation {
  return fragment.stream as Representation;
}
