import { metadataNamespace } from '../../base/page/service-settings';
import { findSiblingBox } from '../mp4/box-reader';
import { Mp4BoxType } from '../mp4/box-types';
import type { MediaTime } from '../time-lines';
import { bytesToText, readUntrusted, toBytes } from '../untrusted-data';
import { EbmlReader, WebmId } from '../webm/ebml-reader';

const SEGMENT_METADATA_URI = `${metadataNamespace}/streaming/metadata/segment/102015`;
/** A metadata block with this id lists the durations of all segments. */
export const SEGMENT_DURATIONS_URI = `${metadataNamespace}/streaming/otf/durations/112015`;

export type CuepointEvent = 'predictStart' | 'start' | 'continue' | 'stop' | 'unknown';

/** A time in the stream at which, for example, an ad break begins or ends. The stream itself announces it. */
export class Cuepoint {
  constructor(
    /** In seconds, on the time line of the media. */
    readonly start: MediaTime,
    readonly durationSecs: number,
    readonly context: string | undefined,
    readonly identifier: string,
    readonly event: CuepointEvent,
  ) {}
}

const CUEPOINT_EVENTS = new Map<string | undefined, CuepointEvent>([
  ['EVENT_PREDICT_START', 'predictStart'],
  ['EVENT_START', 'start'],
  ['EVENT_PREDICT_CONTINUE', 'continue'],
  ['EVENT_PREDICT_STOP', 'stop'],
]);

/** Matches "key: value". The key may also begin after an earlier colon in the line. */
const ENTRY = /(?:^|:)([^:]+):\s+([\s\S]+)/;

/**
 * Reads lines such as "key: value", up to the first empty line. Returns null if there is no empty line, because the
 * block is incomplete then.
 */
export function parseHeaderBlock(text: string): Map<string, string> | null {
  const lines = text.split('\r\n');
  const end = lines.indexOf('');
  if (end < 0) return null;
  const entries = new Map<string, string>();
  for (const line of lines.slice(0, end)) {
    const match = ENTRY.exec(line);
    if (match) entries.set(match[1], match[2]);
  }
  return entries;
}

/**
 * The metadata block in the segments of live streams, and of streams whose segments the server makes on request. Times
 * are seconds.
 */
export class LiveSegmentMetadata {
  readonly uri: string;
  sequenceNumber: number;
  readonly segmentCount: number;
  /** Durations in milliseconds, such as "5000(r=2),4000" for three of 5000 and one of 4000. */
  readonly segmentDurations: string;
  /** When the segment reached the service, in seconds since 1970. */
  readonly ingestionTime: number;
  /** The time of the segment's first frame, in seconds since 1970. */
  readonly firstFrameTime: number;
  readonly targetDuration: number;
  readonly isSlate: boolean;
  readonly streamFinished: boolean;
  readonly streamable: boolean;

  constructor(
    /** The values of all lines in the block, by key. */
    readonly entries: Map<string, string>,
    uri = '',
    /** Where the block's box starts in the chunk. Null in WebM, which has no such box. */
    readonly emsgOffset: number | null = null,
  ) {
    this.uri = uri || SEGMENT_METADATA_URI;
    this.sequenceNumber = this.getMetadataInt('Sequence-Number');
    this.segmentCount = this.getMetadataInt('Segment-Count');
    this.segmentDurations = entries.get('Segment-Durations-Ms') ?? '';
    this.ingestionTime = this.getMetadataInt('Ingestion-Walltime-Us') / 1e6;
    this.firstFrameTime =
      (this.getMetadataInt('First-Frame-Time-Us') + this.getMetadataInt('First-Frame-Uncertainty-Us')) / 1e6;
    this.targetDuration = this.getMetadataInt('Target-Duration-Us') / 1e6;
    this.isSlate = entries.get('Overlayed-With-Slate') === 'T';
    this.streamFinished = entries.get('Stream-Finished') === 'T';
    this.streamable = entries.get('Streamable') === 'T';
  }

  getMetadataInt(key: string): number {
    return Number.parseInt(this.entries.get(key) ?? '', 10) || 0;
  }

  /** Returns the cue point that the block announces, or null. */
  getCuepoint(segmentStartTime: number): Cuepoint | null {
    if (!this.entries.get('Cuepoint-Type')) return null;
    return new Cuepoint(
      segmentStartTime + this.getDecimal('Cuepoint-Playhead-Time-Sec'),
      this.getDecimal('Cuepoint-Total-Duration-Sec'),
      this.entries.get('Cuepoint-Context'),
      this.entries.get('Cuepoint-Identifier') ?? '',
      CUEPOINT_EVENTS.get(this.entries.get('Cuepoint-Event')) ?? 'unknown',
    );
  }

  private getDecimal(key: string): number {
    return Number.parseFloat(this.entries.get(key) ?? '') || 0;
  }
}

export function readMp4LiveMetadata(view: DataView): LiveSegmentMetadata | null {
  return readUntrusted(() => {
    const emsg = findSiblingBox(view, 0, Mp4BoxType.emsg);
    if (!emsg) return null;
    emsg.skip(4);
    const uri = emsg.readCString();
    emsg.readCString();
    // Skips the event's timescale, presentation time, duration and id, which aren't needed.
    emsg.skip(16);
    if (emsg.cursor > emsg.size) return null;
    const message = toBytes(view).subarray(emsg.offset + emsg.cursor, emsg.offset + emsg.size);
    const entries = parseHeaderBlock(bytesToText(message));
    return entries && new LiveSegmentMetadata(entries, uri, emsg.offset);
  }, null);
}

export function readWebmLiveMetadata(view: DataView): LiveSegmentMetadata | null {
  return readUntrusted(() => {
    const reader = new EbmlReader(view);
    const { Segment, Tags, Tag, SimpleTag, TagString } = WebmId;
    if (!reader.findElementPath(Segment, Tags, Tag, SimpleTag, TagString)) return null;
    const entries = parseHeaderBlock(bytesToText(toBytes(reader.enterElement().view)));
    return entries && new LiveSegmentMetadata(entries);
  }, null);
}
