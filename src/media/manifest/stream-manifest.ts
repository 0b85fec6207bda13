import { EventPublisher } from '../../base/events/event-publisher';
import { addUrlParams } from '../../base/net/query-strings';
import type { RequestOptions } from '../../base/net/requests';
import { nowMs, runningMs } from '../../base/page/page-clock';
import { MAX_TIMER_DELAY, OneShotTimer } from '../../base/timing/timers';
import { isTextMimeType, ProjectionType, StereoLayout, type VideoInfo } from '../media-format';
import type { Representation } from '../representations/representation';
import { SegmentListRepresentation } from '../representations/segment-list';
import type { Cuepoint } from '../segments/live-metadata';
import { MAX_LISTED_SEGMENTS, type SegmentIndex, type SegmentRecord } from '../segments/segment-index';
import { SegmentListIndex } from '../segments/segment-list-index';
import type { MediaTime } from '../time-lines';
import { getManifestReaders, requestManifestReaders, waitForManifestReaders } from './manifest-readers';
import { sendManifestRequest } from './mpd-request';
import type { SegmentTimelineSet } from './segment-timeline';

/** The methods of the player's experiments that this file uses. */
export interface ManifestExperiments {
  isEnabled(name: string): boolean;
}

export enum ManifestLoadState {
  NotFetched = 0,
  Loading = 1,
  Loaded = 2,
  Failed = 3,
}

/** If a stream has more segments than this, their average duration is cached. */
const DURATION_CACHE_THRESHOLD = 10;

const REQUEST_TIME_LIMIT = 10_000;
/** Shortest and longest pause after a failed refresh, in milliseconds. */
const MIN_RETRY_DELAY = 1000;
const MAX_RETRY_DELAY = 10_000;
/** Refreshes may fail for this many milliseconds. After that, playback ends as soon as no media is left to play. */
const PATIENCE = 30_000;
/** If playback is within this many seconds of the end of the listed media, no media counts as left to play. */
const END_MARGIN = 1;

type ManifestTopics = { refresh: []; loaded: []; loaderror: []; cuepointsadded: [] };

/**
 * The streams of one video, with the segments of each. For a live video, refreshes the lists of segments. Times are
 * seconds.
 */
export class StreamManifest extends EventPublisher<ManifestTopics> {
  /**
   * The streams by format id. The order of the keys is that of any object: whole numbers first, ascending, then all
   * others as they were added.
   */
  readonly streams: Record<string, Representation> = Object.create(null);
  duration = 0;
  isLive = false;
  /** Whether segments may be added to the streams' lists. */
  isDynamic = false;
  /** Whether segments are requested by number, without a manifest file that lists them. */
  isManifestless = false;
  loadState = ManifestLoadState.NotFetched;
  responseStatus = 0;
  /** When the latest request for the manifest was sent, in milliseconds, as returned by `nowMs`. */
  fetchTime = nowMs();
  /** When refreshes began to fail, as returned by `runningMs`. Undefined if the latest one succeeded. */
  private failingSince: number | undefined;
  minimumUpdatePeriodMs = Number.POSITIVE_INFINITY;
  /** The lowest segment number that the server still has. */
  earliestMediaSequence = 0;
  /** By how many seconds the local clock is ahead of the server's. */
  clockOffset = 0;
  /**
   * How many seconds lower the times are than the media's own, so that an old live stream plays near 0. Null until its
   * first media has arrived.
   */
  timestampOffset: number | null = null;
  /**
   * Segments at which the encoder of a broadcast restarted its times. From each of them on, `seconds` is added to all
   * times.
   */
  timeBreaks: { sequenceNumber: number; seconds: number }[] = [];
  /** Prefix of the service's own attributes in the manifest file. */
  namespacePrefix = '';
  timelineSet: SegmentTimelineSet | null = null;
  /** Cue points that the loader has read from segments. Cue points of a manifest file are in `timelineSet`. */
  cuepoints: Cuepoint[] = [];
  refreshTimer: OneShotTimer | null = null;
  /**
   * Returns the playback position. The player sets this function. If refreshes fail, playback goes on until it has
   * reached the end of the listed media.
   */
  getPlaybackTime = (): MediaTime => Number.POSITIVE_INFINITY;
  withCredentials: boolean;
  averageSegmentDuration = Number.NaN;
  durationCacheThreshold: number;
  nonzeroFirstSegmentStart: boolean;
  selfInitSegments: boolean;
  fixedNamespacePrefix: boolean;

  /** `liveAllowed`: whether the manifest file may say that the video is live. */
  constructor(
    public sourceUrl = '',
    experiments: ManifestExperiments | null = null,
    public liveAllowed = false,
  ) {
    super();
    const isEnabled = (name: string) => !!experiments?.isEnabled(name);
    this.withCredentials = !isEnabled('html5_manifest_without_credentials');
    this.durationCacheThreshold = isEnabled('disable_html5_duration_caching')
      ? Number.POSITIVE_INFINITY
      : DURATION_CACHE_THRESHOLD;
    this.nonzeroFirstSegmentStart = isEnabled('html5_live_nonzero_first_segment_start_time');
    this.selfInitSegments = isEnabled('html5_live_self_init_segments');
    this.fixedNamespacePrefix = isEnabled('disable_html5_manifest_namespace_redux');
  }

  getStreamList(): Representation[] {
    return Object.keys(this.streams).map((id) => this.streams[id]);
  }

  addStream(stream: Representation): void {
    this.streams[stream.info.id] = stream;
  }

  hasEquirectangularStream(): boolean {
    return this.hasVideo((video) => video.projectionType === ProjectionType.EQUIRECTANGULAR);
  }

  hasEquirectangular3dStream(): boolean {
    return this.hasVideo((video) => video.projectionType === ProjectionType.EQUIRECTANGULAR_3D_TOP_BOTTOM);
  }

  hasMeshStream(): boolean {
    return this.hasVideo((video) => video.projectionType === ProjectionType.MESH);
  }

  hasLeftRightStereoStream(): boolean {
    return this.hasVideo((video) => video.stereoLayout === StereoLayout.LEFT_RIGHT);
  }

  hasCaptionStreams(): boolean {
    return this.getStreamList().some(({ info }) => isTextMimeType(info.mimeType));
  }

  allVideoHeaderRangesAdjacent(): boolean {
    return this.getStreamList().every((stream) => !stream.info.video || stream.areHeaderRangesAdjacent());
  }

  /** Returns the cue points from `position` on. The caller already has those before it. */
  getCuepoints(position: number): Cuepoint[] {
    return (this.timelineSet ?? this).cuepoints.slice(position);
  }

  async fetchManifest(url = '', attempts?: number): Promise<StreamManifest> {
    this.loadState = ManifestLoadState.Loading;
    this.fetchTime = nowMs();
    let request: XMLHttpRequest;
    // Loads the script that reads the manifest at the same time as the manifest, so that it causes no delay.
    requestManifestReaders();
    try {
      const { withCredentials } = this;
      const options: RequestOptions = { method: 'GET', format: 'RAW', withCredentials, timeout: REQUEST_TIME_LIMIT };
      const address = url || this.sourceUrl;
      request = await sendManifestRequest(address, options, attempts);
      // Some networks answer with a page of their own, or with only a part of the file. In that case, requests it once
      // more. A refresh, which has only one attempt, is repeated anyway.
      if (attempts !== 1 && !/<\/(\w+:)?MPD>/.test(request.responseText)) {
        request = await sendManifestRequest(address, options, 1);
      }
      if (!getManifestReaders()) await waitForManifestReaders();
    } catch (error) {
      return this.onManifestLoadError(error as { request?: XMLHttpRequest });
    }
    return this.parseManifestResponse(request);
  }

  /** Reads the manifest file in an answer. If the text is something else, the request counts as failed. */
  parseManifestResponse(request: XMLHttpRequest): StreamManifest | Promise<never> {
    if (this.isDisposed()) return this;
    this.responseStatus = request.status;
    try {
      getManifestReaders()!.readMpd(this, request.responseText);
    } catch {
      return this.onManifestLoadError({ request });
    }
    this.loadState = ManifestLoadState.Loaded;
    this.failingSince = undefined;
    this.publish('loaded');
    this.scheduleManifestRefresh();
    return this;
  }

  /** Notes and publishes the failure. Returns a promise that rejects with the failed request. */
  onManifestLoadError({ request }: { request?: XMLHttpRequest }): Promise<never> {
    this.responseStatus = request?.status ?? 0;
    this.loadState = ManifestLoadState.Failed;
    this.publish('loaderror');
    return Promise.reject(request);
  }

  parsePeriod(period: Element): boolean {
    getManifestReaders()!.readPeriod(this, period);
    return true;
  }

  isManifestRefreshDue(): boolean {
    return this.isLive && nowMs() - this.fetchTime >= this.minimumUpdatePeriodMs;
  }

  scheduleManifestRefresh(): void {
    if (!Number.isFinite(this.minimumUpdatePeriodMs)) return;
    if (this.isManifestRefreshDue()) {
      this.refreshManifest();
      return;
    }
    this.startRefreshTimer(Math.max(0, this.fetchTime + this.minimumUpdatePeriodMs - nowMs()));
  }

  private startRefreshTimer(delay: number): void {
    this.refreshTimer ??= this.registerDisposable(new OneShotTimer(() => this.refreshManifest()));
    this.refreshTimer.start(Math.min(delay, MAX_TIMER_DELAY));
  }

  /** Requests the segments after the last known one. */
  refreshManifest(): void {
    if (this.loadState === ManifestLoadState.Loading || this.isDisposed()) return;
    const url = addUrlParams(this.sourceUrl, { start_seq: String(this.getNextSequenceNumber()) });
    this.fetchManifest(url, 1).catch(() => this.onRefreshError());
  }

  /**
   * Schedules another refresh. The state changes to `Failed`, which ends playback, only if no media is left and the
   * refreshes have failed for a while, or if the address has expired. Time in which the device is offline doesn't count.
   */
  private onRefreshError(): void {
    if (this.isDisposed()) return;
    const now = nowMs();
    // If a refresh gets status 403 after another failure, the manifest's address has expired. Only loading the video
    // again brings a new one.
    const isExpired = this.responseStatus === 403 && this.failingSince !== undefined;
    if (navigator.onLine === false) this.failingSince = runningMs();
    this.failingSince ??= runningMs() - Math.min(now - this.fetchTime, REQUEST_TIME_LIMIT);
    const isPatient = runningMs() - this.failingSince < PATIENCE;
    const mayWait = isPatient || this.getPlaybackTime() < this.getEndTime() - END_MARGIN;
    if (mayWait && !isExpired) this.loadState = ManifestLoadState.Loaded;
    const pause = this.fetchTime + Math.min(this.minimumUpdatePeriodMs, MAX_RETRY_DELAY) - now;
    this.startRefreshTimer(Math.max(pause, MIN_RETRY_DELAY));
  }

  resume(): void {
    this.scheduleManifestRefresh();
  }

  getStartTime(): MediaTime {
    return this.getFirstIndex()?.getStartTime() ?? 0;
  }

  /** Returns the end of the stream that ends first. NaN if no end is known. */
  getEndTime(): MediaTime {
    const ends = this.getFilledIndexes()
      .map((index) => index.getEndTime())
      .filter((end) => !Number.isNaN(end));
    return ends.length ? Math.min(...ends) : Number.NaN;
  }

  getClockOffset(): number {
    return this.clockOffset;
  }

  getNextSequenceNumber(): number {
    const index = this.getFirstIndex();
    return index ? index.getLastSegmentNumber() + 1 : 0;
  }

  /** Returns the average in seconds, rounded to the nearest half. NaN if unknown. */
  getAverageSegmentDuration(): number {
    if (!Number.isNaN(this.averageSegmentDuration)) return this.averageSegmentDuration;
    for (const stream of this.getStreamList()) {
      if (stream.index.hasSegments()) return this.measureSegmentDuration(stream.index);
      if (this.isLive && stream instanceof SegmentListRepresentation && stream.targetDuration) {
        return stream.targetDuration;
      }
    }
    return Number.NaN;
  }

  /** Returns when the media at `time` reached the service, in seconds since 1970. NaN if unknown. */
  getIngestionTimeAt(time: MediaTime): number {
    for (const index of this.getFilledIndexes()) {
      const n = index.getSegmentNumberAt(time);
      const ingestionTime = index.getIngestionTime(n);
      if (ingestionTime) return ingestionTime + time - index.getSegmentStartTime(n);
    }
    return Number.NaN;
  }

  setStreamUrlParams(params: Readonly<Record<string, string>>): void {
    for (const { urlFallback } of this.getStreamList()) {
      for (const url of [urlFallback.primary, urlFallback.pristine, urlFallback.fallback]) {
        for (const name of Object.keys(params)) url?.set(name, params[name]);
      }
    }
  }

  /**
   * Adds a live segment to all video streams, or to all audio streams, that don't list it yet. Returns whether there
   * were any.
   */
  addSegmentToStreams(segment: SegmentRecord, isVideo: boolean): boolean {
    const indexes = this.getSegmentLists(isVideo).filter((index) => !index.hasSegment(segment.sequenceNumber));
    for (const index of indexes) index.addSegment(segment);
    return indexes.length > 0;
  }

  removeSegmentFromStreams(sequenceNumber: number, isVideo: boolean): void {
    for (const index of this.getSegmentLists(isVideo)) index.removeSegment(sequenceNumber);
  }

  /** Marks all streams as complete, even if their last segments don't say so. */
  endBroadcast(): void {
    for (const stream of this.getStreamList()) if (stream instanceof SegmentListRepresentation) stream.end();
  }

  /**
   * Returns a copy in which some streams are replaced. `rewrite` returns the new stream, or nothing to keep the old
   * one. Null if none was replaced.
   */
  mapStreams(
    rewrite: (stream: Representation, id: string) => Representation | null | undefined,
  ): StreamManifest | null {
    const copy = new StreamManifest();
    let isChanged = false;
    for (const id of Object.keys(this.streams)) {
      const stream = rewrite(this.streams[id], id);
      copy.streams[id] = stream ?? this.streams[id];
      isChanged ||= !!stream;
    }
    if (!isChanged) return null;
    this.copyStateTo(copy);
    return copy;
  }

  /** Copies everything except the streams, the subscribers and the timer. */
  private copyStateTo(copy: StreamManifest): void {
    copy.sourceUrl = this.sourceUrl;
    copy.duration = this.duration;
    copy.isLive = this.isLive;
    copy.isDynamic = this.isDynamic;
    copy.isManifestless = this.isManifestless;
    copy.loadState = this.loadState;
    copy.responseStatus = this.responseStatus;
    copy.fetchTime = this.fetchTime;
    copy.minimumUpdatePeriodMs = this.minimumUpdatePeriodMs;
    copy.earliestMediaSequence = this.earliestMediaSequence;
    copy.clockOffset = this.clockOffset;
    copy.timestampOffset = this.timestampOffset;
    copy.timeBreaks = this.timeBreaks;
    copy.namespacePrefix = this.namespacePrefix;
    copy.timelineSet = this.timelineSet;
    copy.cuepoints = this.cuepoints.slice();
    copy.liveAllowed = this.liveAllowed;
    copy.getPlaybackTime = this.getPlaybackTime;
    copy.withCredentials = this.withCredentials;
    copy.averageSegmentDuration = this.averageSegmentDuration;
    copy.durationCacheThreshold = this.durationCacheThreshold;
    copy.nonzeroFirstSegmentStart = this.nonzeroFirstSegmentStart;
    copy.selfInitSegments = this.selfInitSegments;
    copy.fixedNamespacePrefix = this.fixedNamespacePrefix;
    if (this.refreshTimer?.isActive()) copy.scheduleManifestRefresh();
  }

  private measureSegmentDuration(index: SegmentIndex): number {
    const count = Math.min(index.getSegmentCount(), MAX_LISTED_SEGMENTS);
    const first = index.getFirstSegmentNumber();
    // Limits the number of segments. For a live stream, the last number comes from the server: a damaged one would make
    // the loop endless.
    const last = Math.min(index.getLastSegmentNumber(), first + MAX_LISTED_SEGMENTS - 1);
    let total = 0;
    for (let n = first; n <= last; n++) total += index.getDuration(n);
    const average = Math.round((2 * total) / count) / 2;
    if (count > this.durationCacheThreshold) this.averageSegmentDuration = average;
    return average;
  }

  private hasVideo(test: (video: VideoInfo) => boolean): boolean {
    return this.getStreamList().some(({ info }) => !!info.video && test(info.video));
  }

  private getFilledIndexes(): SegmentIndex[] {
    return this.getStreamList()
      .map((stream) => stream.index)
      .filter((index) => index.hasSegments());
  }

  private getFirstIndex(): SegmentIndex | undefined {
    return this.getFilledIndexes()[0];
  }

  /** Returns the lists of segments of all video streams, or of all audio streams. Caption streams count as video. */
  private getSegmentLists(isVideo: boolean): SegmentListIndex[] {
    return this.getStreamList()
      .filter(({ info }) => (!!info.video || isTextMimeType(info.mimeType)) === isVideo)
      .map((stream) => stream.index)
      .filter((index) => index instanceof SegmentListIndex);
  }
}
