import { EventDispatcher, type EventHandler, Event as RaisedEvent } from '../../base/events/event-dispatcher';
import { logError } from '../../base/logging/error-log';
import { getIosVersion, offersAirPlay } from '../../base/page/user-agent';
import { setGuardedTimeout } from '../../base/timing/timers';
import { takeEarlyMediaSource } from '../early-picture';
import { createPlatformMediaSource, MediaSourceWrapper, type SourceUrlHandle } from '../media-source';
import type { MediaTime } from '../time-lines';
import { formatTimeRanges, getBufferedAhead, getLastRangeEnd, getRangeEndAt } from '../time-ranges';

/** Ready states from which an element shows a picture, and from which it plays on. */
export const HAVE_CURRENT_DATA = 2;
export const HAVE_FUTURE_DATA = 3;
/** The network state of an element that is fetching its media. */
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

/** An event of a media element, as its listeners get it. The element itself is the target. */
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
 * The player's handle on what decodes and shows media; nothing else touches the page element. Times are seconds.
 * Can stand wherever a listener group takes an event target.
 */
export abstract class MediaElement extends EventDispatcher implements EventTarget {
  private source: SourceUrlHandle | null = null;
  /** Made for this element, but not taken by a loader yet. */
  private pendingMediaSource: MediaSourceWrapper | null = null;
  private volumeListenerInstalled = false;
  private forcedMute = false;

  /** Whether a real page element stands behind it, which can be pooled and wired to an audio graph. */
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
  /** Wall-clock date of media time 0. */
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
  /** From 0 to 1. */
  abstract getVolume(): number;
  abstract setVolume(volume: number): void;
  /** Makes sure that page events of this type reach the listeners. */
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

  /** Events of the page element are passed on as a `MediaEvent`. */
  override dispatchEvent(event: RaisedEvent | Event | string): boolean {
    return super.dispatchEvent(event instanceof Event ? new MediaEvent(event.type, event) : event);
  }

  getSource(): SourceUrlHandle | null {
    return this.source;
  }

  /** The same address keeps its handle. */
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

  /** Opening a media source takes time, so it may be made before the loader asks. */
  ensureMediaSource(): void {
    if (this.pendingMediaSource && !this.pendingMediaSource.isDisposed()) return;
    const element = this.getElement();
    const mediaSource = takeEarlyMediaSource(element) ?? new MediaSourceWrapper(createPlatformMediaSource(element));
    this.setSource(mediaSource.sourceUrl);
    this.pendingMediaSource = mediaSource;
  }

  /** The caller owns the media source from then on. */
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

  /** These devices report that they play, but may stand still. */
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

  /** Before the element knows its media, a seek is dropped. */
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

  /** The element stays muted until somebody unmutes it. */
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

  /** NaN in a gap, 0 when nothing is buffered at all. */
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

/** The first iOS versions ignore a seek to the very start. */
export function toSeekTarget(seconds: number): number {
  return getIosVersion() < 4 ? Math.max(seconds, 0.1) : seconds;
}
