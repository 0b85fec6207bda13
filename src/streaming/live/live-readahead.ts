import { EventPublisher } from '../../base/events/event-publisher';
import { nowMs } from '../../base/page/page-clock';
import type { PlayerTime } from '../../media/time-lines';
import type { StreamingExperiments, StreamingVideoData } from '../streaming-host';
import {
  buildLiveReadaheadSettings,
  JUMBO_CONTENT_ID,
  LiveMode,
  type LiveReadaheadSettings,
  SECOND_JUMBO_CONTENT_ID,
} from './live-readahead-settings';

const DEFAULT_SEGMENT_SECONDS = 5;
const DEFAULT_READAHEAD_SEGMENTS = 3;
const MAX_READAHEAD_SEGMENTS = 8;
const MAX_BUFFER_SAMPLES = 50;
/** After a change of `readaheadSegments`, this many time updates are ignored: they say nothing about the change yet. */
const IGNORED_TICKS = 2;
const HEALTHY_BUFFER_SECONDS = 1;

interface LoadingRatioSample {
  readonly time: number;
  readonly ratio: number;
}

/** The part of the live stream to which viewers can seek. With `useDataEnd`, it reaches to the newest media. */
interface SeekableRange {
  getSeekableStart(): PlayerTime;
  getSeekableEnd(useDataEnd: boolean): PlayerTime;
}

interface ReadaheadReceiver {
  setLiveReadahead(segments: number, allowableDriftSeconds: number, mffaMs: number): void;
}

type LiveReadaheadEvents = {
  livestatusshift: [within: boolean];
  /** How many seconds playback now stays behind the live stream, for the playback statistics. */
  readaheadchange: [seconds: number];
  ctmp: [key: string, value: string];
};

/**
 * Decides how many segments playback stays behind the newest part of a live stream, called the live head. The slower
 * the network, the more segments.
 */
export class LiveReadahead extends EventPublisher<LiveReadaheadEvents> {
  readonly settings: LiveReadaheadSettings;
  readaheadSegments: number;
  /** Whether playback follows the newest part of the live stream. */
  peggedToLive: boolean;
  withinLiveWindow = false;
  /** How many seconds were buffered ahead of playback, at different times. */
  private bufferSamples: number[] = [];
  private loadingRatios: LoadingRatioSample[] = [];
  private tickCount = 0;
  private lastSampleTime = 0;

  constructor(
    private readonly videoData: StreamingVideoData,
    private readonly experiments: StreamingExperiments,
    private readonly seekable: SeekableRange,
  ) {
    super();
    this.settings = buildLiveReadaheadSettings(videoData, experiments);
    this.peggedToLive = this.settings.liveMode !== LiveMode.WithDvr;
    this.readaheadSegments = this.clampReadaheadSegments(this.getInitialSegments());
  }

  private getInitialSegments(): number {
    const { liveChunkReadahead, liveExperimentalContentId, isLowLatencyLiveStream, latencyClass } = this.videoData;
    const { liveMode, impedanceMismatch } = this.settings;
    let segments = Number.isNaN(liveChunkReadahead) ? DEFAULT_READAHEAD_SEGMENTS : liveChunkReadahead;
    if (liveMode === LiveMode.Monitor) segments--;
    if (!isLowLatencyLiveStream || latencyClass === 'NORMAL') segments++;
    if (liveExperimentalContentId === JUMBO_CONTENT_ID) segments = 1;
    if (liveExperimentalContentId === SECOND_JUMBO_CONTENT_ID) segments = 2;
    return impedanceMismatch ? segments + 1 : segments;
  }

  /**
   * Returns the number of segments, limited by the settings. If the lower limit is above the upper one, the upper one
   * counts.
   */
  clampReadaheadSegments(segments: number): number {
    const { minReadaheadSegments, minReadaheadSeconds, maxReadaheadSeconds } = this.settings;
    const segmentSeconds = this.getSegmentDuration();
    const least = Math.max(minReadaheadSegments, Math.ceil(minReadaheadSeconds / segmentSeconds));
    const most = Math.min(MAX_READAHEAD_SEGMENTS, Math.floor(maxReadaheadSeconds / segmentSeconds));
    return Math.min(Math.max(segments, least), most);
  }

  getSegmentDuration(): number {
    return this.videoData.manifest?.getAverageSegmentDuration() || DEFAULT_SEGMENT_SECONDS;
  }

  getReadaheadSeconds(): number {
    return this.getSegmentDuration() * this.readaheadSegments;
  }

  getPlayableLiveEdge(): PlayerTime {
    const { seekable } = this;
    return Math.max(seekable.getSeekableEnd(true) - this.getReadaheadSeconds(), seekable.getSeekableStart());
  }

  /**
   * Whether playback at `time` counts as live. If it didn't count as live until now, it must be one segment closer to
   * the newest part of the stream, so that the result doesn't change back and forth.
   */
  isWithinLiveWindow(time: PlayerTime): boolean {
    const { allowableDriftSegments } = this.settings;
    const drift = this.withinLiveWindow ? allowableDriftSegments : Math.max(0, allowableDriftSegments - 1);
    return time >= this.getPlayableLiveEdge() - drift * this.getSegmentDuration();
  }

  getAllowableDriftSeconds(): number {
    return (this.readaheadSegments - 1 + this.settings.allowableDriftSegments) * this.getSegmentDuration();
  }

  isPeggedToLive(): boolean {
    return this.peggedToLive;
  }

  /**
   * In the `Monitor` mode, playback stops following the live stream when it is paused too far behind, and follows it
   * again once it is near. In all other modes, this method does nothing.
   */
  updatePeggedToLive(time: PlayerTime, isPlaying: boolean): void {
    if (this.settings.liveMode !== LiveMode.Monitor) return;
    const isWithin = this.isWithinLiveWindow(time);
    if (isWithin) this.peggedToLive = true;
    else if (!isPlaying) this.peggedToLive = false;
  }

  updateLiveStatus(time: PlayerTime): void {
    const isWithin = this.isWithinLiveWindow(time);
    if (isWithin === this.withinLiveWindow) return;
    this.withinLiveWindow = isWithin;
    this.publish('livestatusshift', isWithin);
  }

  /**
   * Call at every time update while playback is near the newest part of the live stream. `secondsAhead` is how much is
   * buffered ahead of playback.
   */
  recordBufferSample(secondsAhead: number): void {
    const now = nowMs();
    this.tickCount++;
    if (this.tickCount <= IGNORED_TICKS || now - this.lastSampleTime < this.settings.sampleIntervalMs) return;
    this.lastSampleTime = now;
    this.bufferSamples = [...this.bufferSamples, secondsAhead].slice(-MAX_BUFFER_SAMPLES);
  }

  getBufferAdjustedReadahead(): number {
    const { bufferSamples, readaheadSegments } = this;
    if (!bufferSamples.length) return readaheadSegments;
    const isHealthy = bufferSamples.every((seconds) => seconds > HEALTHY_BUFFER_SECONDS);
    if (isHealthy) return this.clampReadaheadSegments(readaheadSegments - 1);
    return this.settings.adaptiveReadahead ? this.clampReadaheadSegments(readaheadSegments + 1) : readaheadSegments;
  }

  /** Call at every time update. `ratio` is above 1 if media arrives faster than it plays. */
  recordLoadingRatio(ratio: number): void {
    const now = nowMs();
    this.pruneLoadingRatioSamples(now);
    this.loadingRatios.push({ time: now, ratio });
  }

  pruneLoadingRatioSamples(now: number): void {
    const oldest = now - this.settings.loadingRatioTimespanMs;
    this.loadingRatios = this.loadingRatios.filter(({ time }) => time >= oldest);
  }

  /** Changes `readaheadSegments` by at most 1. Returns whether it has changed. */
  adjustAdaptiveReadahead(): boolean {
    this.pruneLoadingRatioSamples(nowMs());
    if (this.loadingRatios.length < this.settings.minLoadingRatioSamples) return false;
    const distance = this.getTargetSegments() - this.readaheadSegments;
    this.readaheadSegments += Math.sign(distance);
    return distance !== 0;
  }

  private getTargetSegments(): number {
    const { averagedLoadingRatioSamples, loadingRatioAdjustFactor, baseReadaheadSegments, extendDelta, shortenDelta } =
      this.settings;
    const slowest = this.loadingRatios
      .map(({ ratio }) => ratio * loadingRatioAdjustFactor)
      .sort((a, b) => a - b)
      .slice(0, averagedLoadingRatioSamples);
    const sum = slowest.reduce((total, ratio) => total + (ratio >= 1 ? 1 - ratio : 1 / ratio - 1), 0);
    const need = sum / slowest.length;
    const change = need >= 0 ? Math.floor(need * extendDelta) : Math.ceil(need * shortenDelta);
    return this.clampReadaheadSegments(baseReadaheadSegments + change);
  }

  /**
   * Adapts `readaheadSegments` to the network. Call at every seek to the newest part of the live stream, because
   * viewers don't notice the change then.
   */
  refreshLiveReadahead(loader: ReadaheadReceiver): void {
    if (this.settings.newReadaheadMethod) {
      if (this.adjustAdaptiveReadahead()) this.publish('readaheadchange', this.getReadaheadSeconds());
    } else if (this.isLowLatency()) {
      this.adjustToBuffer();
    }
    this.sendToLoader(loader);
  }

  /**
   * Tells the loader how many segments to stay behind the newest part of the live stream. Also call this for each new
   * loader.
   */
  sendToLoader(loader: ReadaheadReceiver): void {
    const { nonStreamingMffaMs } = this.settings;
    loader.setLiveReadahead(this.readaheadSegments, this.getAllowableDriftSeconds(), nonStreamingMffaMs ?? Number.NaN);
  }

  private isLowLatency(): boolean {
    const { isLowLatencyLiveStream, latencyClass } = this.videoData;
    return isLowLatencyLiveStream || latencyClass === 'LOW' || latencyClass === 'ULTRALOW';
  }

  private adjustToBuffer(): void {
    const segments = this.getBufferAdjustedReadahead();
    if (segments === this.readaheadSegments) return;
    if (this.experiments.isEnabled('html5_readahead_holdback')) {
      this.publish('ctmp', 'adaptiveReadaheadHoldback', String(segments * this.getSegmentDuration()));
      return;
    }
    this.readaheadSegments = segments;
    this.bufferSamples = [];
    this.tickCount = 0;
    this.publish('readaheadchange', this.getReadaheadSeconds());
  }
}
