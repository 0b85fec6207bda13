import { EventDispatcher, type EventHandler, Event as RaisedEvent } from '../../base/events/event-dispatcher';
import { logError } from '../../base/logging/error-log';
import { getIosVersion, offersAirPlay } from '../../base/page/user-agent';
import { setGuardedTimeout } from '../../base/timing/timers';
import { takeEarlyMediaSource } from '../early-picture';
import { createPlatformMediaSource, MediaSourceWrapper, type SourceUrlHandle } from '../media-source';
import type { MediaTime } from '../time-lines';
import { formatTimeRanges, getBufferedAhead, getLastRangeEnd, getRangeEndAt } from '../time-ranges';

/** Values of `readyState`. From 2 on, an element shows a picture. From 3 on, it can play on. */
export const HAVE_CURRENT_DATA = 2;
export const HAVE_FUTURE_DATA = 3;
/** The value of `networkState` while an element loads its media. */
export const NETWORK_LOADING = 2;

const PLAY_RETRY_MS = 500;
const MAX_PLAY_RETRIES = 10;

export interface ElementSize {
  width: number;
  height: number;
}

export interface ElementPosition {
  x: number;
  y: number;
}

/** The event that listeners of a `MediaElement` get. Its `target` is the `MediaElement`, not the page's element. */
export class MediaEvent extends RaisedEvent {
  constructor(
    type: string,
    readonly domEvent: Event | null = null,
  ) {
    super(type);
  }

  override preventDefault(): void {
    super.preventDefault();
    this.domEvent?.preventDefault();
  }

  override stopPropagation(): void {
    super.stopPropagation();
    this.domEvent?.stopPropagation();
  }
}

/**
 * Wraps the page's audio or video element. The player uses the element only through this class. Times are seconds. The
 * class has the methods of an `EventTarget`, so that listener groups accept it.
 */
export abstract class MediaElement extends EventDispatcher implements EventTarget {
  private source: SourceUrlHandle | null = null;
  /** A media source that was created for this element, but that no loader has taken yet. */
  private pendingMediaSource: MediaSourceWrapper | null = null;
  private volumeListenerInstalled = false;
  private forcedMute = false;

  /**
   * Whether this is a real element of the page. Only such an element can belong to the pool of prepared elements, and
   * be connected to Web Audio.
   */
  abstract isHtml5(): boolean;
  abstract getElement(): HTMLMediaElement;
  abstract getSrc(): string;
  abstract setSrc(url: string): void;
  abstract removeSrc(): void;
  abstract getPlaybackRate(): number;
  abstract setPlaybackRate(rate: number): number;
  abstract getLoop(): boolean;
  abstract setLoop(loop: boolean): void;
  abstract isPaused(): boolean;
  abstract isSeeking(): boolean;
  abstract isEnded(): boolean;
  abstract isMuted(): boolean;
  abstract setMuted(muted: boolean): void;
  abstract getPlayed(): TimeRanges;
  abstract getBuffered(): TimeRanges;
  abstract getSeekable(): TimeRanges;
  /** The date and time at which the media begins. Null if unknown. */
  abstract getStartDate(): Date | null;
  abstract getCurrentTime(): MediaTime;
  abstract setCurrentTime(time: MediaTime): void;
  abstract getDuration(): MediaTime;
  abstract load(): void;
  abstract pause(): void;
  abstract play(): Promise<void> | null;
  abstract getReadyState(): number;
  abstract getNetworkState(): number;
  abstract getErrorCode(): number | null;
  abstract getErrorMessage(): string;
  abstract getVideoPlaybackQuality(): Partial<VideoPlaybackQuality>;
  abstract isWirelessPlaybackActive(): boolean;
  abstract showPlaybackTargetPicker(): boolean;
  abstract togglePictureInPicture(): void;
  abstract getElementPosition(): ElementPosition;
  abstract getElementSize(): ElementSize;
  abstract setSize(size: ElementSize): void;
  /** The volume, from 0 to 1. */
  abstract getVolume(): number;
  abstract setVolume(volume: number): void;
  /** Passes the page element's events of this type on to the listeners. */
  abstract listenToElementEvent(type: string): void;
  abstract setAttribute(name: string, value: string): void;
  abstract removeAttribute(name: string): void;
  abstract hasAttribute(name: string): boolean;
  abstract addTextTracks(tracks: readonly HTMLElement[]): void;
  abstract hasTextTracks(): boolean;
  abstract removeTextTracks(): void;
  abstract exitElementFullscreen(): void;
  abstract setStyle(name: string, value: string): void;
  abstract getStyle(name: string): string;

  override listen(type: string, handler: EventHandler, capture?: boolean, context?: unknown): void {
    super.listen(type, handler, capture, context);
    this.listenToElementEvent(type);
  }

  addEventListener(type: string, listener: EventHandler): void {
    this.listen(type, listener);
  }

  removeEventListener(type: string, listener: EventHandler): void {
    this.unlisten(type, listener);
  }

  /** Calls the listeners. An event of the page's element reaches them as a `MediaEvent`. */
  override dispatchEvent(event: RaisedEvent | Event | string): boolean {
    return super.dispatchEvent(event instanceof Event ? new MediaEvent(event.type, event) : event);
  }

  getSource(): SourceUrlHandle | null {
    return this.source;
  }

  /** Stores the new handle, and disposes the old one. If both have the same address, the old one stays. */
  replaceSource(handle: SourceUrlHandle | null): void {
    if (this.source && handle && this.source.url === handle.url) return;
    this.source?.dispose();
    this.source = handle;
  }

  setSource(handle: SourceUrlHandle | null): void {
    if (handle) this.replaceSource(handle);
    const url = handle ? handle.url : '';
    const currentUrl = this.getSrc();
    if (currentUrl && !url) return;
    if (url && url !== currentUrl) {
      this.setSrc(url);
      this.pendingMediaSource?.dispose();
      this.pendingMediaSource = null;
    }
    if (!handle?.isObjectUrl) this.load();
    if (this.volumeListenerInstalled) return;
    this.volumeListenerInstalled = true;
    this.addEventListener('volumechange', this.keepForcedMute);
  }

  /** Creates the media source before a loader asks for it, because opening one takes time. */
  ensureMediaSource(): void {
    if (this.pendingMediaSource && !this.pendingMediaSource.isDisposed()) return;
    const element = this.getElement();
    const mediaSource = takeEarlyMediaSource(element) ?? new MediaSourceWrapper(createPlatformMediaSource(element));
    this.setSource(mediaSource.sourceUrl);
    this.pendingMediaSource = mediaSource;
  }

  /** Returns the media source. From then on, the caller owns it. */
  takeMediaSource(): MediaSourceWrapper {
    this.ensureMediaSource();
    const mediaSource = this.pendingMediaSource!;
    this.pendingMediaSource = null;
    return mediaSource;
  }

  startElementPlayback(): Promise<void> | null {
    if (this.isEnded()) this.seekTo(0);
    const source = this.getSource();
    if (!this.getSrc() && source) {
      logError(new Error('playVideo without src'));
      this.setSrc(source.url);
      if (!source.isObjectUrl) this.load();
    }
    const result = this.play();
    if (!result && getIosVersion() >= 7) this.retryOncePlaying();
    return result;
  }

  /**
   * Calls `play()` again if the element has reported "playing" but stands still. That happens on iOS versions whose
   * `play()` returns no promise.
   */
  private retryOncePlaying(): void {
    const onPlaying = () => {
      this.removeEventListener('playing', onPlaying);
      this.scheduleRetry(0);
    };
    this.addEventListener('playing', onPlaying);
  }

  private scheduleRetry(attempt: number): void {
    const referenceTime = this.getCurrentTime();
    setGuardedTimeout(() => this.retryPlayUntilProgress(referenceTime, attempt), PLAY_RETRY_MS);
  }

  retryPlayUntilProgress(referenceTime: number, attempt: number): void {
    if (this.isDisposed() || this.isPaused() || this.getCurrentTime() > referenceTime || attempt > MAX_PLAY_RETRIES) {
      return;
    }
    this.play();
    this.scheduleRetry(attempt + 1);
  }

  /** Seeks to a time. Does nothing until the element has its metadata. */
  seekTo(time: MediaTime): void {
    if (this.getReadyState() > 0) this.setCurrentTime(toSeekTarget(time));
  }

  stopAndUnload(): void {
    if (this.pendingMediaSource || !this.getSrc()) return;
    if (offersAirPlay() && this.getCurrentTime() > 0) this.seekTo(0);
    this.removeSrc();
    this.load();
    this.replaceSource(null);
  }

  startForcedMute(): void {
    this.forcedMute = true;
    this.setMuted(true);
  }

  /** Allows the element to be unmuted. It stays muted until somebody unmutes it. */
  stopForcedMute(): void {
    this.forcedMute = false;
  }

  private keepForcedMute(): void {
    if (this.forcedMute && !this.isMuted()) this.setMuted(true);
  }

  getElementSeekableEnd(): MediaTime {
    return getLastRangeEnd(this.getSeekable());
  }

  getBufferedAheadOfCurrentTime(): number {
    return getBufferedAhead(this.getBuffered(), this.getCurrentTime());
  }

  /**
   * Returns the end of the buffered range around the current time. NaN if that time isn't buffered, 0 if nothing is
   * buffered.
   */
  getBufferedEndAtCurrentTime(): MediaTime {
    return this.getLastBufferedEnd() ? getRangeEndAt(this.getBuffered(), this.getCurrentTime()) : 0;
  }

  getLastBufferedEnd(): MediaTime {
    const end = getLastRangeEnd(this.getBuffered());
    return end > 0 && this.getDuration() ? end : 0;
  }

  getMediaLoadedFraction(): number {
    const duration = this.getDuration();
    return duration === Infinity ? 1 : this.getBufferedEndAtCurrentTime() / duration || 0;
  }

  getDebugInfo(): Record<string, string> {
    return {
      vct: this.getCurrentTime().toFixed(3),
      vd: this.getDuration().toFixed(3),
      vpl: formatTimeRanges(this.getPlayed()),
      vbu: formatTimeRanges(this.getBuffered()),
      vpa: formatFlag(this.isPaused()),
      vsk: formatFlag(this.isSeeking()),
      ven: formatFlag(this.isEnded()),
      vpr: String(this.getPlaybackRate()),
      vrs: String(this.getReadyState()),
      vns: String(this.getNetworkState()),
      vec: String(this.getErrorCode()),
      vvol: String(this.getVolume()),
    };
  }
}

const formatFlag = (flag: boolean) => (flag ? '1' : '0');

/** Returns the time to which to seek. iOS before version 4 ignores a seek to 0, so it gets 0.1 instead. */
export function toSeekTarget(seconds: number): number {
  return getIosVersion() < 4 ? Math.max(seconds, 0.1) : seconds;
}
