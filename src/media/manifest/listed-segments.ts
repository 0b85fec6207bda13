import type { MediaFormat } from '../media-format';
import { parseByteRange } from '../segments/byte-range';
import { SegmentRecord } from '../segments/segment-index';
import { SegmentListIndex } from '../segments/segment-list-index';

/** A segment in a manifest's list of segments ("timeline"). Times are seconds. */
export interface TimelineEntry {
  sequenceNumber: number;
  start: number;
  durationSecs: number;
  /** When the segment reached the service, in seconds since 1970. NaN if unknown. */
  ingestionTime: number;
  /** The segment's start time as it stands in the manifest. NaN if it is 0. */
  timelineTime: number;
}

/** Returns a segment's address: fills its values into the template. "$$" stands for a dollar sign. */
export function fillTemplate(template: string, id: string, bandwidth: number, number: number, time: number): string {
  const values: [string, string | number][] = [
    ['$RepresentationID$', id],
    ['$Number$', number],
    ['$Bandwidth$', bandwidth],
    ['$Time$', time],
  ];
  return template
    .split('$$')
    .map((part) => values.reduce((text, [name, value]) => text.replace(name, () => String(value)), part))
    .join('$');
}

/** A segment that streams can share: its `sourceURL` is a template, from which each stream makes its own address. */
class TemplateSegment extends SegmentRecord {
  /** `startTime` may change later, but the template is filled with this time. */
  private readonly listedStart = this.startTime;

  makeUrl({ id, byteRate }: MediaFormat): string {
    return fillTemplate(this.sourceURL, id, 8 * byteRate, this.sequenceNumber, this.listedStart);
  }
}

/** The segments of one stream in a manifest. */
export class ManifestSegmentIndex extends SegmentListIndex {
  constructor(private readonly format: MediaFormat) {
    super();
  }

  override getSourceUrl(n: number): string {
    const segment = this.getSegment(n);
    return segment instanceof TemplateSegment ? segment.makeUrl(this.format) : super.getSourceUrl(n);
  }
}

export function segmentFromTemplate(template: string, entry: TimelineEntry): SegmentRecord {
  return makeSegmentRecord(entry, template, null, TemplateSegment);
}

/**
 * Creates the record of a listed segment. With `selfInit`, ignores the byte range: the whole segment is needed, because
 * it begins with its headers.
 */
export function segmentFromSegmentUrl(segmentUrl: Element, entry: TimelineEntry, selfInit: boolean): SegmentRecord {
  const mediaRange = (!selfInit && segmentUrl.getAttribute('mediaRange')) || '';
  const isClosed = Number.parseInt(mediaRange.split('-')[1], 10) >= 0;
  let url = segmentUrl.getAttribute('media') ?? '';
  if (mediaRange && !isClosed) {
    url = url ? `${url}${url.includes('?') ? '&' : '?'}range=${mediaRange}` : `range/${mediaRange}`;
  }
  return makeSegmentRecord(entry, url, isClosed ? parseByteRange(mediaRange) : null);
}

function makeSegmentRecord(
  entry: TimelineEntry,
  url: string,
  range: ReturnType<typeof parseByteRange>,
  recordClass = SegmentRecord,
): SegmentRecord {
  const { sequenceNumber, start, durationSecs, ingestionTime, timelineTime } = entry;
  return new recordClass(sequenceNumber, start, durationSecs, ingestionTime, url, range, timelineTime || 0);
}
