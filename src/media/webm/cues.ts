import { DEFAULT_TIMECODE_SCALE, EbmlReader, WebmId } from './ebml-reader';

const DEFAULT_SCALE_DIVISOR = 1_000_000_000;

/** Where the media data of a WebM file is, in bytes, and the unit of its times. */
export interface WebmSegmentInfo {
  dataStart: number;
  /** In bytes. Infinity if unknown. */
  dataSize: number;
  /** How many ticks a second has. */
  timescale: number;
  /** In ticks. 0 if unknown. */
  duration: number;
}

/** Reads the header of a WebM file. Returns null if the data is something else. */
export function readWebmSegmentInfo(initView: DataView): WebmSegmentInfo | null {
  const reader = new EbmlReader(initView);
  if (!reader.findElement(WebmId.EbmlHeader)) return null;
  reader.skipElement();
  if (!reader.findElement(WebmId.Segment)) return null;
  const sizeStart = reader.position;
  const size = reader.readVint(true);
  const dataStart = reader.position;
  // If all bits of the size are set, it is unknown: the file was written while it was sent.
  const dataSize = size < 2 ** (7 * (dataStart - sizeStart)) - 1 ? size : Number.POSITIVE_INFINITY;
  if (!reader.findElement(WebmId.Info)) return null;

  const info = reader.enterElement();
  let timecodeScale = DEFAULT_TIMECODE_SCALE;
  let scaleDivisor = DEFAULT_SCALE_DIVISOR;
  let duration = 0;
  while (!info.isAtEnd()) {
    const id = info.readVint(false);
    if (id === WebmId.TimecodeScale) timecodeScale = info.readUintElement();
    else if (id === WebmId.ScaleDivisor) scaleDivisor = info.readUintElement();
    else if (id === WebmId.Duration) duration = info.readFloatElement();
    else info.skipElement();
  }
  if (!timecodeScale || !scaleDivisor) throw new RangeError('Bad timecode scale');
  return { dataStart, dataSize, timescale: scaleDivisor / timecodeScale, duration };
}

export interface WebmCue {
  time: number;
  /** Where the media begins, in bytes from the start of the file's media data. */
  clusterPosition: number;
}

/** Reads the file's index ("Cues"). Leaves out entries without a time or a track. */
export function readWebmCues(cuesView: DataView): WebmCue[] {
  const reader = new EbmlReader(cuesView);
  const found: WebmCue[] = [];
  if (!reader.findElement(WebmId.Cues)) return found;
  const cues = reader.enterElement();
  while (cues.findElement(WebmId.CuePoint)) {
    const point = cues.enterElement();
    const time = readLastUint(point, WebmId.CueTime);
    point.position = 0;
    if (time === null || !point.findElement(WebmId.CueTrackPositions)) continue;
    const clusterPosition = readLastUint(point.enterElement(), WebmId.CueClusterPosition) ?? 0;
    found.push({ time, clusterPosition });
  }
  return found;
}

function readLastUint(reader: EbmlReader, id: WebmId): number | null {
  let value: number | null = null;
  while (reader.findElement(id)) value = reader.readUintElement();
  return value;
}
