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

/** What a manifest reads of the player's experiments. */
export interface ManifestExperiments {
  isEnabled(name: string): boolean;
}

export enum ManifestLoadState {
  NotFetched = 0,
  Loading = 1,
  Loaded = 2,
  Failed = 3,
}

/** Segments above which their average duration is kept. */
const DURATION_CACHE_THRESHOLD = 10;

const REQUEST_TIME_LIMIT = 10_000;
/** Bounds of the pause after a failed refresh. */
const MIN_RETRY_DELAY = 1000;
const MAX_RETRY_DELAY = 10_000;
/** So long a playback that has run dry waits for a refresh. */
const PATIENCE = 30_000;
/** Seconds before the end of the last listed segment at which a playback may have run dry. */
const END_MARGIN = 1;

type ManifestTopics = { refresh: []; loaded: []; loaderror: []; cuepointsadded: [] };

/** The adaptive streams of one video, and for a live one the refreshes of their lists. Times are seconds. */
export class StreamManifest extends EventPublisher<ManifestTopics> {
  /** By format id. Ids that are whole numbers come first, in ascending order, then the others as they were added. */
  readonly streams: Record<string, Representation> = Object.create(null);
  duration = 0;
  isLive = false;
  /** The streams' indexes grow. */
  isDynamic = false;
  /** Segments are fetched by number, without any MPD. */
  isManifestless = false;
  loadState = ManifestLoadState.NotFetched;
  responseStatus = 0;
  /** When the last fetch started, in milliseconds. */
  fetchTime = nowMs();
  /** When the first of the failed refreshes in a row started, as the page runs. */
  private failingSince: number | undefined;
  minimumUpdatePeriodMs = Number.POSITIVE_INFINITY;
  /** The lowest segment number that is still served. */
  earliestMediaSequence = 0;
  /** How far the local clock is ahead of the server's. */
  clockOffset = 0;
  /** How much lower than its own times a stream's segments are listed; null until its first media has come. */
  timestampOffset: number | null = null;
  /** From which segment on a broadcast counted its times anew, and by how many seconds they are too low since. */
  timeBreaks: { sequenceNumber: number; seconds: number }[] = [];
  /** Prefix of the service's own attributes in the MPD. */
  namespacePrefix = '';
  timelineSet: SegmentTimelineSet | null = null;
  /** Those that the loader read from segments. */
  cuepoints: Cuepoint[] = [];
  refreshTimer: OneShotTimer | null = null;
  /** Where playback stands. The player sets it, so that a failed refresh ends nothing while media is left. */
  getPlaybackTime = (): MediaTime => Number.POSITIVE_INFINITY;
  withCredentials: boolean;
  averageSegmentDuration = Number.NaN;
  durationCacheThreshold: number;
  nonzeroFirstSegmentStart: boolean;
  selfInitSegments: boolean;
  fixedNamespacePrefix: boolean;

  /** Only with `liveAllowed` can an MPD make the manifest live. */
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

  /** The cue points from a position on, so that a caller takes only what it doesn't hold yet. */
  getCuepoints(position: number): Cuepoint[] {
    return (this.timelineSet ?? this).cuepoints.slice(position);
  }

  async fetchManifest(url = '', attempts?: number): Promise<StreamManifest> {
    this.loadState = ManifestLoadState.Loading;
    this.fetchTime = nowMs();
    let request: XMLHttpRequest;
    // Side by side: a live stream begins no later.
    requestManifestReaders();
    try {
      const { withCredentials } = this;
      const options: RequestOptions = { method: 'GET', format: 'RAW', withCredentials, timeout: REQUEST_TIME_LIMIT };
      request = await sendManifestRequest(url || this.sourceUrl, options, attempts);
      if (!getManifestReaders()) await waitForManifestReaders();
    } catch (error) {
      return this.onManifestLoadError(error as { request?: XMLHttpRequest });
    }
    return this.parseManifestResponse(request);
  }

  /** Takes a fetched MPD. Anything else is a failed load, like a request that fails. */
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

  /** Rejects with the failed request. */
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

  /** Asks for the segments after those that are known. */
  refreshManifest(): void {
    if (this.loadState === ManifestLoadState.Loading || this.isDisposed()) return;
    const url = addUrlParams(this.sourceUrl, { start_seq: String(this.getNextSequenceNumber()) });
    this.fetchManifest(url, 1).catch(() => this.onRefreshError());
  }

  /** Playback goes on while media is left, and waits a little after that. Then the failed state tells the loader. */
  private onRefreshError(): void {
    if (this.isDisposed()) return;
    const now = nowMs();
    // Only a reload brings another address in place of one that has expired, which a second refusal tells.
    const isExpired = this.responseStatus === 403 && this.failingSince !== undefined;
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

  /** The end of the shortest stream; NaN while none is known. */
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

  /** To the nearest half second; NaN while unknown. */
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

  /** The wall clock at which a moment of the media reached the service; NaN when unknown. */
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

  /** Lists a live segment in the streams of one side that don't know it. True when any took it. */
  addSegmentToStreams(segment: SegmentRecord, isVideo: boolean): boolean {
    const indexes = this.getSegmentLists(isVideo).filter((index) => !index.hasSegment(segment.sequenceNumber));
    for (const index of indexes) index.addSegment(segment);
    return indexes.length > 0;
  }

  removeSegmentFromStreams(sequenceNumber: number, isVideo: boolean): void {
    for (const index of this.getSegmentLists(isVideo)) index.removeSegment(sequenceNumber);
  }

  /** The broadcast is over, whatever its last segments say. */
  endBroadcast(): void {
    for (const stream of this.getStreamList()) if (stream instanceof SegmentListRepresentation) stream.end();
  }

  /** A copy in which the streams that `rewrite` answers take the place of the old; null when it answers none. */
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

  /** All but what belongs to this object alone: its streams, subscribers and timer. */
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
    // The server tells the last number of a live stream, and a damaged one must not keep the player busy.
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

  /** Caption streams go with the video. */
  private getSegmentLists(isVideo: boolean): SegmentListIndex[] {
    return this.getStreamList()
      .filter(({ info }) => (!!info.video || isTextMimeType(info.mimeType)) === isVideo)
      .map((stream) => stream.index)
      .filter((index) => index instanceof SegmentListIndex);
  }
}
