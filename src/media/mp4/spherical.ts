import { SphericalMetadata } from '../spherical-metadata';
import { readUntrusted } from '../untrusted-data';
import { findChildBox, findMp4Box, type Mp4Box } from './box-reader';
import { Mp4BoxType } from './box-types';

/** How many bytes come before the first sample entry: version, flags and entry count. */
const SAMPLE_ENTRIES_OFFSET = 8;
/** How many bytes of fixed fields a visual sample entry has before its boxes. */
const VISUAL_ENTRY_FIELDS = 78;
/** Converts the stereo modes of the "st3d" box into those of `SphericalMetadata`. */
const STEREO_MODES: Record<number, number> = { 1: 2, 2: 1, 3: 255 };

export function readMp4SphericalMetadata(view: DataView): SphericalMetadata | null {
  return readUntrusted(() => readMesh(view), null);
}

function readMesh(view: DataView): SphericalMetadata | null {
  const stsd = findMp4Box(view, Mp4BoxType.stsd);
  const avc1 = stsd && findChildBox(stsd, Mp4BoxType.avc1, SAMPLE_ENTRIES_OFFSET);
  const sv3d = avc1 && findChildBox(avc1, Mp4BoxType.sv3d, VISUAL_ENTRY_FIELDS);
  const proj = sv3d && findChildBox(sv3d, Mp4BoxType.proj);
  const mesh = proj && (findChildBox(proj, Mp4BoxType.zvmp) ?? findChildBox(proj, Mp4BoxType.mshp));
  if (!mesh) return null;
  const [yaw, pitch, roll] = readPose(findChildBox(proj, Mp4BoxType.prhd));
  const projectionData = new DataView(view.buffer, view.byteOffset + mesh.dataOffset, mesh.size - 8);
  const stereoMode = readStereoMode(findChildBox(avc1, Mp4BoxType.st3d, VISUAL_ENTRY_FIELDS));
  return new SphericalMetadata(stereoMode, pitch, yaw, roll, projectionData);
}

function readStereoMode(st3d: Mp4Box | null): number {
  st3d?.skip(4);
  return (st3d && STEREO_MODES[st3d.readUint8()]) || 0;
}

function readPose(prhd: Mp4Box | null): number[] {
  if (!prhd) return [0, 0, 0];
  prhd.skip(4);
  return [prhd.readInt32() / 65536, prhd.readInt32() / 65536, prhd.readInt32() / 65536];
}
