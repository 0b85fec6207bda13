import { ContainerType, isVp9Format, isVp9HdrFormat } from '../../media/media-format';
import { renameBoxesToSkip } from '../../media/mp4/box-reader';
import { Mp4BoxType } from '../../media/mp4/box-types';
import { getRepresentation } from '../../media/representations/representation';
import type { MediaChunk } from '../../media/segments/media-chunk';
import { readUntrusted } from '../../media/untrusted-data';
import { EbmlReader, WebmId } from '../../media/webm/ebml-reader';
import { voidProjectionElements, voidVideoTrackElement } from '../../media/webm/video-track-edits';
import type { LoaderPolicy } from '../loader-policy';

/** Values of the WebM element `MatrixCoefficients`. */
const MATRIX_BT709 = 1;
const MATRIX_BT2020 = 9;

/**
 * Edits the metadata at the start of a stream, in place, so that browsers show the picture in the right colours and
 * shape.
 */
export function fixInitSegment(chunk: MediaChunk, policy: LoaderPolicy): void {
  const { info } = chunk.info.stream;
  const view = chunk.getChunkDataView();
  if (isVp9HdrFormat(info)) {
    if (!policy.rec2020MatrixCorrectionKillswitch && info.video?.primaries === 'bt2020') correctMatrix(view);
  } else if (isVp9Format(info)) {
    voidVideoTrackElement(WebmId.Colour, view);
  }
  if (info.video) {
    getRepresentation(chunk.info).setMeshProjection(view);
    if (info.containerType === ContainerType.WEBM) voidProjectionElements(view);
  }
  if (isSequencedSegmentStart(chunk)) readSegmentMetadata(chunk);
}

/**
 * Corrects the colour matrix of HDR video: some encoders combine the primaries of BT.2020 with the matrix of BT.709.
 */
function correctMatrix(view: DataView): void {
  readUntrusted(() => {
    const reader = new EbmlReader(view);
    const { Segment, Tracks, TrackEntry, Video, Colour, MatrixCoefficients } = WebmId;
    if (!reader.findElementPath(Segment, Tracks, TrackEntry, Video, Colour, MatrixCoefficients)) return;
    const isOneByte = reader.readVint(true) === 1;
    if (isOneByte && view.getUint8(reader.position) === MATRIX_BT709) view.setUint8(reader.position, MATRIX_BT2020);
  }, undefined);
}

/** Whether this is the first piece of a segment that was requested by its number. Such segments begin with metadata. */
export function isSequencedSegmentStart({ info }: MediaChunk): boolean {
  const { containerType } = info.stream.info;
  const hasMetadata = containerType === ContainerType.MP4 || containerType === ContainerType.WEBM;
  return !getRepresentation(info).isRangeIndexed() && info.offset === 0 && hasMetadata;
}

/**
 * Reads the metadata at the start of a segment. Then hides the box that contains the metadata, since some browsers
 * can't handle that.
 */
export function readSegmentMetadata(chunk: MediaChunk): void {
  chunk.readChunkLiveMetadata();
  const isMp4 = chunk.info.stream.info.containerType === ContainerType.MP4;
  if (isMp4) renameBoxesToSkip(chunk.getChunkDataView(), Mp4BoxType.emsg);
}
