import { ContainerType } from '../media-format';
import { findSiblingBox } from '../mp4/box-reader';
import { Mp4BoxType } from '../mp4/box-types';
import { EbmlReader, WebmId } from '../webm/ebml-reader';
import { ByteRange, byteRangeFromLength } from './byte-range';
import { type FragmentInfo, FragmentType } from './fragment-info';
import { type LiveSegmentMetadata, readMp4LiveMetadata, readWebmLiveMetadata } from './live-metadata';

const FIRST_MEDIA_BOXES: readonly number[] = [
  Mp4BoxType.moof,
  Mp4BoxType.sidx,
  Mp4BoxType.styp,
  Mp4BoxType.ftyp,
  Mp4BoxType.emsg,
  Mp4BoxType.skip,
  Mp4BoxType.free,
  Mp4BoxType.prft,
  Mp4BoxType.uuid,
];

/** The bytes that have arrived of one piece of a segment. */
export class MediaChunk {
  liveMetadata: LiveSegmentMetadata | null = null;

  constructor(
    readonly info: FragmentInfo,
    /** A block of bytes as it has arrived. It may also have other data of the same answer. */
    readonly buffer: Uint8Array,
    /** Where the chunk's own bytes are in the buffer. */
    readonly range: ByteRange = byteRangeFromLength(0, buffer.length),
    /** Where the whole block that has arrived is in the buffer. */
    readonly receivedRange: ByteRange | null = null,
    /** Whether the buffer may also have the stream's init segment. */
    readonly mayCarryInit = false,
  ) {}

  /** Returns a view of the chunk's own bytes, without copying them. */
  getChunkDataView(): DataView {
    return new DataView(this.buffer.buffer, this.buffer.byteOffset + this.range.start, this.range.length);
  }

  /** Returns a view of the whole buffer. */
  getBufferView(): DataView {
    return new DataView(this.buffer.buffer, this.buffer.byteOffset, this.buffer.length);
  }

  copyChunkBytes(): Uint8Array {
    return this.buffer.slice(this.range.start, this.range.start + this.range.length);
  }

  /** Whether the bytes look like the piece that was requested. */
  verify(): boolean {
    const { type, length, offset, stream } = this.info;
    if (this.range.length !== length) return false;
    if (type === FragmentType.Data) return true;
    const isFirstMedia = type === FragmentType.Media && offset === 0;
    if (stream.info.containerType === ContainerType.MP4 && length >= 8) {
      const view = this.getChunkDataView();
      const boxType = view.getUint32(4);
      if (type === FragmentType.Index) return view.getUint32(0) === length && boxType === Mp4BoxType.sidx;
      return !isFirstMedia || FIRST_MEDIA_BOXES.includes(boxType);
    }
    if (stream.info.containerType === ContainerType.WEBM && length >= 4 && isFirstMedia) {
      const id = this.getChunkDataView().getUint32(0);
      return id === WebmId.Cluster || id === WebmId.EbmlHeader;
    }
    return true;
  }

  /** Splits the chunk after `byteCount` bytes. Both parts share the buffer. */
  splitMediaChunk(byteCount: number): [MediaChunk, MediaChunk] {
    const { info, buffer, range, receivedRange } = this;
    const count = Math.min(byteCount, info.length);
    const first = info.sliceFragmentInfo(info.offset, count, false);
    const rest = info.sliceFragmentInfo(info.offset + count, info.length - count, info.endsSegment);
    rest.endOfStream = info.endOfStream;
    return [
      new MediaChunk(first, buffer, byteRangeFromLength(range.start, count), receivedRange, this.mayCarryInit),
      new MediaChunk(rest, buffer, new ByteRange(range.start + count, range.end), receivedRange),
    ];
  }

  /** Whether the chunk has an init segment of its own. The pictures ("slates") in pauses of live streams have one. */
  carriesNewInitSegment(): boolean {
    const view = this.getBufferView();
    if (this.info.stream.info.containerType === ContainerType.WEBM) return new EbmlReader(view).isWebmHeaderStart();
    return !!this.liveMetadata?.isSlate && !!findSiblingBox(view, 0, Mp4BoxType.ftyp);
  }

  /**
   * Reads the metadata block of the segment. Live streams have one, and streams whose segments the server makes on
   * request.
   */
  readChunkLiveMetadata(): void {
    const isWebm = this.info.stream.info.containerType === ContainerType.WEBM;
    this.liveMetadata = (isWebm ? readWebmLiveMetadata : readMp4LiveMetadata)(this.getChunkDataView());
  }
}
