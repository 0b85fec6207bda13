/*
 * Reads the mesh projection from the first track's video settings, and can hide it by overwriting
 * bytes in place. Both ways start at `enterVideo` and run inside `readUntrusted`, so data that is
 * cut short gives null or false instead of an exception. The metadata must be read before the
 * projection is hidden, because its id can't be found afterwards. Hiding changes only the
 * element's header, so a mesh view taken earlier keeps its bytes.
 */
import { SphericalMetadata } from '../spherical-metadata';
import { readUntrusted } from '../untrusted-data';
import { EbmlReader, WebmId } from './ebml-reader';

const MESH_PROJECTION = 3;
/** Converts the stereo modes of a WebM track into those of `SphericalMetadata`. */
const STEREO_MODES: Record<number, number> = { 1: 1, 3: 2, 15: 255 };

function enterVideo(view: DataView): EbmlReader | null {
  const reader = new EbmlReader(view);
  const isFound = reader.findElementPath(WebmId.Segment, WebmId.Tracks, WebmId.TrackEntry, WebmId.Video);
  return isFound ? reader.enterElement() : null;
}

/**
 * Hides an element in the first track's video settings: overwrites it with an empty ("Void") element. Returns false if
 * that isn't possible.
 */
export function voidVideoTrackElement(id: WebmId, view: DataView): boolean {
  return readUntrusted(() => voidElement(id, view), false);
}

function voidElement(id: WebmId, view: DataView): boolean {
  const video = enterVideo(view);
  if (!video?.findElement(id)) return false;
  const idLength = Math.ceil(id.toString(16).length / 2);
  const sizePosition = video.position;
  // The Void id has one byte, so the rest of the old id counts as content and later elements keep
  // their places. With a two-byte id and size 10, 2 + 1 + 10 bytes become 1 + 1 + 11, which is 13
  // both times.
  const voidSize = video.readVint(true) + idLength - 1;
  const sizeLength = video.position - sizePosition;
  // Gives up if the size would have all its bits set, because that means "unknown size".
  if (voidSize > 2 ** (7 * sizeLength) - 2) return false;
  // `baseOffset` turns a position inside the video element into one in `view`.
  const start = video.baseOffset + sizePosition - idLength;
  view.setUint8(start, WebmId.Void);
  writeSize(view, start + 1, voidSize, sizeLength);
  return true;
}

function writeSize(view: DataView, offset: number, size: number, length: number): void {
  let rest = size;
  for (let i = length - 1; i >= 0; i--) {
    view.setUint8(offset + i, rest % 256);
    rest = Math.floor(rest / 256);
  }
  // The marker bit shows how many bytes the size has: 300 in two bytes is 01 2C, and becomes 41
  // 2C.
  view.setUint8(offset, view.getUint8(offset) | (0x80 >> (length - 1)));
}

/** Hides the projection from browsers, because they would apply it themselves. */
export function voidProjectionElements(view: DataView): void {
  // The stereo mode stays if no projection was hidden.
  if (voidVideoTrackElement(WebmId.Projection, view)) voidVideoTrackElement(WebmId.StereoMode, view);
}

export function readWebmSphericalMetadata(view: DataView): SphericalMetadata | null {
  return readUntrusted(() => readMesh(view), null);
}

function readMesh(view: DataView): SphericalMetadata | null {
  const video = enterVideo(view);
  let stereoMode = 0;
  let projection: EbmlReader | null = null;
  while (video && !video.isAtEnd()) {
    const id = video.readVint(false);
    if (id === WebmId.StereoMode) stereoMode = STEREO_MODES[video.readUintElement()] ?? 0;
    else if (id === WebmId.Projection) projection = video.enterElement();
    else video.skipElement();
  }
  // Waits for the end of the loop, because the stereo mode may come after the projection.
  return projection && readProjection(projection, stereoMode);
}

function readProjection(projection: EbmlReader, stereoMode: number): SphericalMetadata | null {
  const angles: Record<number, number> = {};
  let mesh: DataView | null = null;
  while (!projection.isAtEnd()) {
    const id = projection.readVint(false);
    switch (id) {
      case WebmId.ProjectionType:
        if (projection.readUintElement() !== MESH_PROJECTION) return null;
        break;
      case WebmId.ProjectionPosePitch:
      case WebmId.ProjectionPoseYaw:
      case WebmId.ProjectionPoseRoll:
        angles[id] = projection.readFloatElement();
        break;
      case WebmId.ProjectionPrivate:
        mesh = projection.readBytes(projection.readVint(true));
        break;
      default:
        projection.skipElement();
    }
  }
  if (!mesh) return null;
  const { ProjectionPosePitch: pitch, ProjectionPoseYaw: yaw, ProjectionPoseRoll: roll } = WebmId;
  // Angles that the file lacks are undefined here, and the constructor makes them 0.
  return new SphericalMetadata(stereoMode, angles[pitch], angles[yaw], angles[roll], mesh);
}
