import { MAX_MANIFEST_SEGMENTS } from '../../base/values/list-limits';
import { Cuepoint, type CuepointEvent } from '../segments/live-metadata';
import { MAX_LISTED_SEGMENTS, type SegmentRecord } from '../segments/segment-index';
import type { SegmentListIndex } from '../segments/segment-list-index';
import { fillTemplate, type TimelineEntry } from './listed-segments';
import { findAttribute, listChildren, listScopes, parseTimestamp, readInteger } from './mpd-values';

const CUEPOINT_EVENTS: readonly string[] = ['predictStart', 'start', 'continue', 'stop'];

/** To write a segment down takes about as long as to add it to the lists of this many streams. */
const RECORD_COST = 10;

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
  /** The new segments, as the latest stream has got them, and what they were written down for. */
  records: readonly SegmentRecord[] = [];
  recordsKey: readonly unknown[] = [];

  /** Reads the timeline's new segments. Stops when `entries` has as many as `limit`. */
  update(timeline: Element, nonzeroFirstStart: boolean, limit = MAX_LISTED_SEGMENTS): void {
    const segments = listChildren(timeline, 'S');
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
      for (let i = known; i < count && this.entries.length < limit; i++) {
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

  fillMediaTemplate(
    representationId: string,
    bandwidth: number,
    number: number,
    time: number,
    template = this.mediaTemplate,
  ): string {
    return fillTemplate(template, representationId, bandwidth, number, time);
  }

  /** Forgets the new segments of the latest manifest. */
  clearEntries(): void {
    this.entries = [];
    this.records = [];
    this.recordsKey = [];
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
function getAdaptationSetKey(set: Element | undefined): string {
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
  /** The timelines that have new segments. */
  private readonly updated = new Set<SegmentTimelineState>();
  /** How many more segments of the current manifest are read. */
  private unread = MAX_MANIFEST_SEGMENTS;
  /** How many more segments the streams can list. */
  private unlisted = RECORD_COST * MAX_MANIFEST_SEGMENTS;

  /** Called before each manifest is read. */
  startManifest(): void {
    this.unread = MAX_MANIFEST_SEGMENTS;
    this.unlisted = RECORD_COST * MAX_MANIFEST_SEGMENTS;
  }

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
      const { length } = state.entries;
      this.updated.add(state);
      state.update(timeline, nonzeroFirstStart, Math.min(length + this.unread, MAX_LISTED_SEGMENTS));
      this.unread -= state.entries.length - length;
      cuepoints.push(...state.takeCuepoints());
    }
    this.cuepoints.push(...cuepoints.sort((a, b) => a.start - b.start));
  }

  /**
   * Returns the list of segments for a Representation: its own or, if it has none, that of its AdaptationSet or Period.
   */
  findTimeline(representation: Element): SegmentTimelineState | undefined {
    const set = listScopes(representation).find(({ tagName }) => tagName === 'AdaptationSet');
    return (
      this.representationTimelines.get(representation.getAttribute('id') ?? '') ??
      this.adaptationSetTimelines.get(getAdaptationSetKey(set)) ??
      this.periodTimeline
    );
  }

  /**
   * Adds the timeline's new segments to a stream. `write` writes them down. Streams with the same `source` share them if
   * their lists end alike, because each segment's time continues the list.
   */
  addNewSegments(
    index: SegmentListIndex,
    timeline: SegmentTimelineState,
    source: readonly unknown[],
    write: (entries: readonly TimelineEntry[]) => SegmentRecord[],
  ): void {
    const key = [...source, index.getEndTime(), index.getLastSegmentNumber()];
    if (!key.every((part, i) => Object.is(part, timeline.recordsKey[i]))) {
      timeline.recordsKey = key;
      timeline.records = write(timeline.entries.slice(0, this.unlisted / RECORD_COST));
      this.unlisted -= (RECORD_COST - 1) * timeline.records.length;
    }
    const { records } = timeline;
    if (records.length > this.unlisted) return;
    this.unlisted -= records.length;
    index.appendSegments(records);
  }

  /** Removes the new segments of the latest manifest. Called once the streams have them. */
  clearTimelineEntries(): void {
    for (const state of Array.from(this.updated)) state.clearEntries();
    this.updated.clear();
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
