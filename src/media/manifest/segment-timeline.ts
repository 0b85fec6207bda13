import { parseByteRange } from '../segments/byte-range';
import { Cuepoint, type CuepointEvent } from '../segments/live-metadata';
import { MAX_LISTED_SEGMENTS, SegmentRecord } from '../segments/segment-index';
import { findAttribute, parseTimestamp, readInteger } from './mpd-values';

const CUEPOINT_EVENTS: readonly string[] = ['predictStart', 'start', 'continue', 'stop'];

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

/**
 * One list of segments ("timeline") in a manifest, over all refreshes of the manifest. Remembers the last segment, so
 * that each refresh adds only new ones.
 */
export class SegmentTimelineState {
  /** The segments that were new in the latest manifest. */
  entries: TimelineEntry[] = [];
  lastEntry: TimelineEntry | null = null;
  /** How many segments at the start of the latest list were already known. */
  skipCount = 0;
  cuepoints: Cuepoint[] = [];
  /** Whether the manifest has a template for the segments' URLs instead of a list of them. */
  isTemplate = false;
  mediaTemplate = '';

  update(timeline: Element, nonzeroFirstStart: boolean): void {
    const segments = Array.from(timeline.getElementsByTagName('S'));
    this.skipCount = 0;
    this.isTemplate = false;
    this.mediaTemplate = '';
    if (!segments.length) return;

    const previous = this.lastEntry;
    const kind = timeline.parentElement?.tagName ?? '';
    const read = (name: string) => findAttribute(timeline, name) || findAttribute(timeline, name, kind);
    const timescale = Number.parseFloat(read('timescale')) || 1;
    const readTicks = (element: Element, name: string) =>
      (Number.parseFloat(element.getAttribute(name) ?? '') || 0) / timescale;
    let number = readInteger(read('startNumber'));
    let timelineTime = readTicks(segments[0], 't');
    let ingestionTime = parseTimestamp(read('zv:segmentIngestTime')) / 1000;
    let start = 0;
    if (previous) start = previous.start + previous.durationSecs;
    else if (nonzeroFirstStart) {
      const offset = Number.parseFloat(read('presentationTimeOffset')) || 0;
      start = timelineTime - offset / timescale;
    }
    if (kind === 'SegmentTemplate') {
      this.isTemplate = true;
      this.mediaTemplate = read('media');
    }
    if (previous) this.skipCount = Math.max(previous.sequenceNumber - number + 1, 0);

    for (const segment of segments) {
      const duration = readTicks(segment, 'd');
      const ingestionDelay = readTicks(segment, 'zv:sid');
      const count = Math.max(readInteger(segment.getAttribute('r')) + 1, 0);
      const known = previous ? Math.min(Math.max(previous.sequenceNumber - number + 1, 0), count) : 0;
      number += known;
      timelineTime += known * duration;
      ingestionTime += known * (duration + ingestionDelay);
      for (let i = known; i < count && this.entries.length < MAX_LISTED_SEGMENTS; i++) {
        this.addEntry({
          sequenceNumber: number,
          start,
          durationSecs: duration,
          ingestionTime: ingestionTime + ingestionDelay || Number.NaN,
          timelineTime: timelineTime || Number.NaN,
        });
        if (segment.hasAttribute('zv:cuepointTimeOffset') && segment.hasAttribute('zv:cuepointDuration')) {
          const cueStart = start + readTicks(segment, 'zv:cuepointTimeOffset');
          this.cuepoints.push(makeCuepoint(segment, cueStart, readTicks(segment, 'zv:cuepointDuration')));
        }
        number++;
        start += duration;
        timelineTime += duration;
        ingestionTime += duration + ingestionDelay;
      }
    }
  }

  takeCuepoints(): Cuepoint[] {
    const cuepoints = this.cuepoints;
    this.cuepoints = [];
    return cuepoints;
  }

  /** Returns the URL of one segment: fills its values into the template. "$$" stands for a dollar sign. */
  fillMediaTemplate(
    representationId: string,
    bandwidth: number,
    number: number,
    time: number,
    template = this.mediaTemplate,
  ): string {
    const values: [string, string | number][] = [
      ['$RepresentationID$', representationId],
      ['$Number$', number],
      ['$Bandwidth$', bandwidth],
      ['$Time$', time],
    ];
    return template
      .split('$$')
      .map((part) => values.reduce((text, [name, value]) => text.replace(name, () => String(value)), part))
      .join('$');
  }

  private addEntry(entry: TimelineEntry): void {
    this.entries.push(entry);
    this.lastEntry = entry;
  }
}

function makeCuepoint(segment: Element, start: number, duration: number): Cuepoint {
  const event = segment.getAttribute('zv:cuepointEvent') ?? '';
  return new Cuepoint(
    start,
    duration,
    segment.getAttribute('zv:cuepointContext') ?? undefined,
    segment.getAttribute('zv:cuepointIdentifier') ?? '',
    CUEPOINT_EVENTS.includes(event) ? (event as CuepointEvent) : 'unknown',
  );
}

/** Returns the id of an AdaptationSet. If it has none, returns its MIME type instead. */
function getAdaptationSetKey(set: Element | null): string {
  return set?.getAttribute('id') || set?.getAttribute('mimetype') || set?.getAttribute('mimeType') || '';
}

/**
 * All lists of segments ("timelines") in a manifest. Each belongs to a Period, an AdaptationSet or a Representation.
 */
export class SegmentTimelineSet {
  /** The cue points of all refreshes, the latest refresh last. Those of one refresh are sorted by time. */
  cuepoints: Cuepoint[] = [];
  private periodTimeline: SegmentTimelineState | undefined;
  private readonly adaptationSetTimelines = new Map<string, SegmentTimelineState>();
  private readonly representationTimelines = new Map<string, SegmentTimelineState>();

  getPeriodTimeline(): SegmentTimelineState {
    this.periodTimeline ??= new SegmentTimelineState();
    return this.periodTimeline;
  }

  getAdaptationSetTimeline(key: string): SegmentTimelineState {
    return getOrCreate(this.adaptationSetTimelines, key);
  }

  getRepresentationTimeline(id: string): SegmentTimelineState {
    return getOrCreate(this.representationTimelines, id);
  }

  parseSegmentTimelines(period: Element, nonzeroFirstStart: boolean): void {
    const cuepoints: Cuepoint[] = [];
    for (const timeline of Array.from(period.getElementsByTagName('SegmentTimeline'))) {
      const state = this.getTimelineOfLevel(timeline.parentElement?.parentElement);
      if (!state) return;
      state.update(timeline, nonzeroFirstStart);
      cuepoints.push(...state.takeCuepoints());
    }
    this.cuepoints.push(...cuepoints.sort((a, b) => a.start - b.start));
  }

  /**
   * Returns the list of segments for a Representation: its own or, if it has none, that of its AdaptationSet or Period.
   */
  findTimeline(representation: Element): SegmentTimelineState | undefined {
    let set = representation.parentElement;
    while (set && set.tagName !== 'AdaptationSet') set = set.parentElement;
    return (
      this.representationTimelines.get(representation.getAttribute('id') ?? '') ??
      this.adaptationSetTimelines.get(getAdaptationSetKey(set)) ??
      this.periodTimeline
    );
  }

  /** Removes the new segments of the latest manifest. Called once the streams have them. */
  clearTimelineEntries(): void {
    const clear = (state: SegmentTimelineState) => {
      state.entries = [];
    };
    if (this.periodTimeline) clear(this.periodTimeline);
    this.adaptationSetTimelines.forEach(clear);
    this.representationTimelines.forEach(clear);
  }

  private getTimelineOfLevel(level: Element | null | undefined): SegmentTimelineState | null {
    switch (level?.tagName) {
      case 'Period':
        return this.getPeriodTimeline();
      case 'AdaptationSet':
        return this.getAdaptationSetTimeline(getAdaptationSetKey(level));
      case 'Representation':
        return this.getRepresentationTimeline(level.getAttribute('id') ?? '');
      default:
        return null;
    }
  }
}

function getOrCreate(states: Map<string, SegmentTimelineState>, key: string): SegmentTimelineState {
  let state = states.get(key);
  if (!state) {
    state = new SegmentTimelineState();
    states.set(key, state);
  }
  return state;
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

export function makeSegmentRecord(
  entry: TimelineEntry,
  url: string,
  range: ReturnType<typeof parseByteRange> = null,
): SegmentRecord {
  const { sequenceNumber, start, durationSecs, ingestionTime, timelineTime } = entry;
  return new SegmentRecord(sequenceNumber, start, durationSecs, ingestionTime, url, range, timelineTime || 0);
}
