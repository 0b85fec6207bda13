import { DomListenerGroup } from '../base/dom/dom-listener-group';
import { EventPublisher } from '../base/events/event-publisher';
import { formatErrorDetails } from '../base/logging/error-with-details';
import { isStellinAppleTv } from '../base/page/user-agent';
import { OneShotTimer } from '../base/timing/timers';
import type { MediaElement } from '../media/element/media-element';
import { isClockTime, type MediaTime, type PlayerTime } from '../media/time-lines';
import { findTimeRangeIndex } from '../media/time-ranges';
import type { LiveReadahead } from './live/live-readahead';
import { ROUNDING_SECONDS } from './loader-context';
import { ResolvablePromise } from './resolvable-promise';
import type { StreamingPlayerConfig, StreamingVideoData } from './streaming-host';

const SEEK_TIMEOUT_MS = 10_000;
/** A seek to less than this many seconds before the end counts as a seek to the end. */
const END_MARGIN_SECONDS = 0.1;
const NUDGE_SECONDS = 0.1;
/**
 * On Apple TVs, live streams play in a player of the device, which must stay this many seconds behind the broadcast.
 */
const NATIVE_LIVE_DELAY_SECONDS = 30;

interface TimelineVideoData extends StreamingVideoData {
  subscribe(topic: 'dataupdated' | 'dataloaded', callback: () => void): number;
  unsubscribeByKey(key: number): boolean;
}

/** The members of the streaming loader that the timeline uses. */
interface TimelineLoader {
  /** The loader resolves this with the start of the live stream's newest segment, once that is known. */
  pendingHeadSeek: ResolvablePromise<number> | null;
  /** Seconds subtracted from the stream's own timestamps. */
  readonly timestampOffset: number;
  seek(time: MediaTime): PromiseLike<unknown>;
  seekToLiveHead(): MediaTime;
  getLoaderDebugInfo(): Record<string, unknown>;
  subscribe(topic: 'timestamp' | 'seekelementrequired', callback: () => void): number;
  subscribe(topic: 'seekplayerrequired', callback: (time: MediaTime, upToLiveHead?: boolean) => void): number;
  unsubscribeByKey(key: number): boolean;
}

type PlaybackTimelineEvents = {
  seekto: [target: PlayerTime, now: boolean];
  seekstart: [];
  seekend: [];
  ended: [];
  ctmp: [key: string, details: string];
};

/**
 * Returns the current time and the seekable range, and carries out seeks: first in the loader, then in the element.
 * Converts between the player's time and that of loader and element.
 */
export class PlaybackTimeline extends EventPublisher<PlaybackTimelineEvents> {
  /** Knows how far playback stays behind a live stream. Set by the player for live video. */
  liveReadahead: LiveReadahead | null = null;
  /** The target of the current seek; NaN if there is none. */
  targetTime: PlayerTime = Number.NaN;
  /** Seconds that are added to the time of element and loader to get the player's time. */
  elementOffset = 0;
  private loader: TimelineLoader | null = null;
  private loaderSubscriptions: number[] = [];
  private element: MediaElement | null = null;
  private readonly elementListeners = this.registerDisposable(new DomListenerGroup(this));
  /** Returned as the current time while the element has none. */
  lastKnownTime: PlayerTime = 0;
  private lastElementSeekTime: MediaTime = Number.NaN;
  /** Settles when the current seek has ended. A seek has two steps: `loaderSeek` and `pendingElementSeek`. */
  private pendingSeek: ResolvablePromise<number> | null = null;
  private loaderSeek: PromiseLike<unknown> | null = null;
  private pendingElementSeek: ResolvablePromise<number> | null = null;
  /** Whether the loader and the element are being moved. False while a seek is only announced. */
  private seekInProgress = false;
  private elementInitiatedSeek = false;
  private readonly seekTimeoutTimer = this.registerDisposable(
    new OneShotTimer(() => this.onSeekTimeout(), SEEK_TIMEOUT_MS),
  );
  private readonly delayedSeekTimer = this.registerDisposable(new OneShotTimer(() => this.performSeek()));

  constructor(
    private readonly videoData: TimelineVideoData,
    private readonly config: StreamingPlayerConfig,
  ) {
    super();
    const takeStart = () => {
      const { startSeconds: start } = videoData;
      if (start && !isClockTime(start)) this.lastKnownTime = start;
    };
    takeStart();
    const keys = [videoData.subscribe('dataupdated', takeStart), videoData.subscribe('dataloaded', takeStart)];
    this.addDisposeCallback(() => {
      for (const key of keys) videoData.unsubscribeByKey(key);
    });
  }

  toPlayerTime(time: MediaTime): PlayerTime {
    return time + this.elementOffset;
  }

  toMediaTime(time: PlayerTime): MediaTime {
    return time - this.elementOffset;
  }

  getCurrentTime(): PlayerTime {
    if (Number.isFinite(this.targetTime)) return this.targetTime;
    return this.canSeekElement() ? this.toPlayerTime(this.element!.getCurrentTime()) : this.lastKnownTime;
  }

  getSeekableStart(): PlayerTime {
    return this.toPlayerTime(this.videoData.getSeekableStart());
  }

  /**
   * End of the seekable range. For live video, that is where live playback starts. With `useManifestEdge`, it is the
   * end of the newest media, which may not play smoothly.
   */
  getSeekableEnd(useManifestEdge = false): PlayerTime {
    const { videoData, liveReadahead } = this;
    if (this.isLiveByUrl()) return this.getElementLiveEnd();
    if (videoData.isLivePlayback && liveReadahead && !useManifestEdge) return liveReadahead.getPlayableLiveEdge();
    return this.toPlayerTime(videoData.getDuration());
  }

  private getElementLiveEnd(): PlayerTime {
    const { element } = this;
    if (element && isStellinAppleTv()) {
      const startDate = element.getStartDate()?.getTime() ?? Number.NaN;
      return Math.max((Date.now() - startDate) / 1000 - NATIVE_LIVE_DELAY_SECONDS, 0) || 0;
    }
    return this.toPlayerTime(element?.getElementSeekableEnd() || 0);
  }

  /** Whether the platform itself plays the live stream, without a loader. */
  private isLiveByUrl(): boolean {
    return this.videoData.isLivePlayback && !this.videoData.formatSet?.isAdaptive();
  }

  /**
   * Seeks to `time`. Without `now`, the seek is only announced, and carried out after `delayMs`, or by a later call.
   */
  startSeek(time: PlayerTime, now = true, useManifestEdge = false, delayMs = 0): void {
    if (this.seekInProgress) {
      if (time === this.targetTime) return;
      this.resetSeek();
    }
    this.pendingSeek ??= new ResolvablePromise();
    this.targetTime = this.keepsTarget(time) ? time : this.clampTime(time, useManifestEdge);
    this.publish('seekto', this.targetTime, now);
    if (now) this.performSeek();
    else if (delayMs) this.delayedSeekTimer.start(delayMs);
  }

  /**
   * Whether `time` is infinite and can stay so. Infinity stands for the newest part of a live stream, whose exact time
   * may be found later, during the seek.
   */
  private keepsTarget(time: PlayerTime): boolean {
    const awaitsMetadata = this.isLiveByUrl() && !this.element?.getReadyState();
    return !Number.isFinite(time) && (this.videoData.isManifestless() || awaitsMetadata);
  }

  private clampTime(time: PlayerTime, useManifestEdge: boolean): PlayerTime {
    const end = this.getSeekableEnd(useManifestEdge);
    // Playback may be a little past the end of a live stream. A seek forward must not move it back from there.
    const last = this.videoData.isLivePlayback ? Math.max(end, this.getCurrentTime()) : end;
    return Math.max(Math.min(time, last), this.getSeekableStart());
  }

  private performSeek(): void {
    this.delayedSeekTimer.stop();
    this.seekInProgress = true;
    this.seekLoaderToTarget();
    this.waitForElementSeek();
    this.seekTimeoutTimer.start();
    this.publish('seekstart');
  }

  private seekLoaderToTarget(): void {
    if (this.loaderSeek) return;
    const seek = this.startLoaderSeek();
    this.loaderSeek = seek;
    seek.then(undefined, () => {
      if (this.loaderSeek === seek) this.resetSeek();
    });
  }

  private startLoaderSeek(): PromiseLike<unknown> {
    const { loader } = this;
    const target = this.toMediaTime(this.targetTime);
    if (!loader) return Promise.resolve(target);
    if (Number.isFinite(target)) return loader.seek(target);
    // The loader returns a time a little past the start of the new media: the start itself may be in the old buffer,
    // where the element would stay.
    this.targetTime = this.toPlayerTime(loader.seekToLiveHead());
    loader.pendingHeadSeek = new ResolvablePromise();
    return loader.pendingHeadSeek.promise;
  }

  private waitForElementSeek(): void {
    this.pendingElementSeek ??= new ResolvablePromise();
    const seek = this.pendingElementSeek;
    seek.then((elementTime) => {
      // A newer seek may have replaced this one. Only the newest one reports its end.
      if (this.pendingElementSeek !== seek) return;
      this.pendingSeek?.resolve(elementTime);
      this.publish('seekend');
      this.resetSeek();
    });
    this.seekElementToTarget();
  }

  /**
   * Moves the element to the target of the seek. Does nothing while the element can't seek there, so this method is
   * called again whenever data arrives.
   */
  private seekElementToTarget(): void {
    const { pendingElementSeek, element } = this;
    const isTaken = this.toMediaTime(this.targetTime) === this.lastElementSeekTime;
    if (!pendingElementSeek || !element || !Number.isFinite(this.targetTime) || isTaken || !this.canSeekElement()) {
      return;
    }
    const end = this.getSeekableEnd();
    // `end` is 0 while the length of the video is unknown.
    if (!this.videoData.isLivePlayback && end > 0 && this.targetTime >= end - END_MARGIN_SECONDS) {
      this.targetTime = end;
      this.publish('ended');
    }
    this.setElementTime(element);
  }

  private setElementTime(element: MediaElement): void {
    const time = this.toMediaTime(this.targetTime);
    try {
      element.setCurrentTime(time);
    } catch {
      return;
    }
    this.lastElementSeekTime = time;
    this.lastKnownTime = this.targetTime;
  }

  private canSeekElement(): boolean {
    const { element, targetTime } = this;
    if (!element?.getReadyState()) return false;
    const hasPosition = element.getCurrentTime() > 0;
    const seekable = element.getSeekable();
    if (hasPosition && !(targetTime >= 0 && seekable.length)) return true;
    return findTimeRangeIndex(seekable, this.toMediaTime(targetTime)) >= 0;
  }

  private resetSeek(): void {
    this.targetTime = this.lastElementSeekTime = Number.NaN;
    this.pendingElementSeek = this.pendingSeek = this.loaderSeek = null;
    this.seekInProgress = this.elementInitiatedSeek = false;
    this.seekTimeoutTimer.stop();
    this.delayedSeekTimer.stop();
  }

  private onSeekTimeout(): void {
    const { element, targetTime } = this;
    const details: Record<string, unknown> = {
      target: targetTime,
      ...this.loader?.getLoaderDebugInfo(),
      ...element?.getDebugInfo(),
    };
    const mayReseek = !this.config.experiments.isEnabled('html5_reseek_element_killswitch');
    const isStuckAtStart = targetTime > 0 && this.canSeekElement() && element!.getCurrentTime() === 0;
    if (mayReseek && Number.isFinite(targetTime) && isStuckAtStart) {
      element!.setCurrentTime(this.toMediaTime(targetTime));
      details.elem = '1';
    }
    this.publish('ctmp', 'seektimeout', formatErrorDetails(details));
  }

  setTimelineMediaElement(element: MediaElement | null): void {
    this.elementListeners.removeAllDomListeners();
    this.element = element;
    if (element) this.bindElementSeekEvents(element);
    else this.resetSeek();
  }

  private bindElementSeekEvents(element: MediaElement): void {
    const listeners = this.elementListeners;
    listeners.listen(element, 'loadedmetadata', this.onLoadedMetadata);
    listeners.listen(element, 'progress', this.seekElementToTarget);
    listeners.listen(element, 'seeking', this.onElementSeeking);
    listeners.listen(element, 'seeked', () => this.pendingElementSeek?.resolve(element.getCurrentTime()));
  }

  /** Follows a seek that the element has begun itself, for example by its own controls. */
  private onElementSeeking(): void {
    const time = this.toPlayerTime(this.element!.getCurrentTime());
    const isElsewhere = this.elementInitiatedSeek && Math.abs(time - this.targetTime) > ROUNDING_SECONDS;
    if (this.pendingElementSeek && !isElsewhere) return;
    this.resetSeek();
    this.pendingElementSeek = new ResolvablePromise();
    this.startSeek(time);
    this.elementInitiatedSeek = true;
  }

  private onLoadedMetadata(): void {
    const start = this.getRequestedStart();
    const awaitsHead = this.targetTime === Number.POSITIVE_INFINITY && this.isLiveByUrl();
    if (start) this.startSeek(start);
    else if (awaitsHead) this.targetTime = this.getSeekableEnd();
    this.seekElementToTarget();
  }

  /** The requested start of a live video, if it is known by now; else 0. */
  private getRequestedStart(): PlayerTime {
    const { videoData } = this;
    const { manifest, initialStartSeconds: start } = videoData;
    const isDisabled = this.config.experiments.isEnabled('html5_utc_start_seconds_killswitch');
    // A new element goes on where the last one was, not at the requested start.
    if (!start || videoData.playbackStarted || isDisabled) return 0;
    if (manifest && isClockTime(start) && videoData.isLiveWithDvr()) {
      const end = this.getSeekableEnd();
      return end - manifest.getIngestionTimeAt(this.toMediaTime(end)) + start || 0;
    }
    return videoData.isManifestless() ? start : 0;
  }

  setTimelineLoader(loader: TimelineLoader | null): void {
    for (const key of this.loaderSubscriptions) this.loader?.unsubscribeByKey(key);
    this.loaderSubscriptions = [];
    this.loader = loader;
    if (loader) this.listenToLoader(loader);
    else this.resetSeek();
  }

  private listenToLoader(loader: TimelineLoader): void {
    this.loaderSubscriptions = [
      loader.subscribe('seekelementrequired', () => this.nudgeElementSeek()),
      loader.subscribe('seekplayerrequired', (time, upToLiveHead) =>
        this.startSeek(this.toPlayerTime(time), true, upToLiveHead),
      ),
    ];
    if (!this.config.experiments.isEnabled('html5_unrewrite_timestamps')) return;
    const key = loader.subscribe('timestamp', () => {
      this.elementOffset = loader.timestampOffset;
    });
    this.loaderSubscriptions.push(key);
  }

  /** Moves the element a little, but not the loader: browsers show a replaced picture only after a seek. */
  private nudgeElementSeek(): void {
    const time = this.getCurrentTime() + NUDGE_SECONDS;
    this.resetSeek();
    this.loaderSeek = Promise.resolve(this.toMediaTime(time));
    this.startSeek(time);
  }

  protected override releaseResources(): void {
    this.setTimelineLoader(null);
    super.releaseResources();
  }
}
