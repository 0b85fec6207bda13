import { DEFAULT_TIMECODE_SCALE, EbmlReader, WebmId } from './ebml-reader';

const DEFAULT_SCALE_DIVISOR = 1_000_000_000;

/** Where the segment data of a WebM file is, in bytes, and how its times are counted. */
export interface WebmSegmentInfo {
  dataStart: number;
  /** Infinity when unknown. */
  dataSize: number;
  /** Ticks per second. */
  timescale: number;
  /** Ticks; 0 when unknown. */
  duration: number;
}

/** Null when the data isn't the header of a WebM file. */
export function readWebmSegmentInfo(initView: DataView): WebmSegmentInfo | null {
  const reader = new EbmlReader(initView);
  if (!reader.findElement(WebmId.EbmlHeader)) return null;
  reader.skipElement();
  if (!reader.findElement(WebmId.Segment)) return null;
  const sizeStart = reader.position;
  const size = reader.readVint(true);
  const dataStart = reader.position;
  // A size with all bits set means "unknown": the file was written as a stream.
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
  /** Relative to the start of the segment data. */
  clusterPosition: number;
}

/** Cue points without a time or a track are left out. */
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
