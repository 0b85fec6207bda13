import { ListenerGroup } from '../../../base/events/listener-group';
import {
  dravonVersion,
  getIosVersion,
  isBrisaBrowser,
  isHandheldIos,
  isIos,
  isPlayStation3,
  isSafari,
  isWiiU,
  userAgentContains,
} from '../../../base/page/user-agent';
import { PatienceTimer } from '../../../base/timing/patience-timer';
import { setGuardedInterval, type TimerHandle } from '../../../base/timing/timers';
import type { AdError } from '../core/ad-errors';
import { isElementFullscreen } from '../core/element-measures';
import type { AdPlaybackOptions } from '../display/ad-playback-options';
import {
  AdVideoPlayer,
  type AdVideoPlayerEvent,
  adVideoMimeTypes,
  forwardedMediaEvents,
} from '../display/ad-video-player';
import { selectAdMediaFile } from '../display/media-file-selection';
import { getVideoIdFromAdUrl } from '../model/ad-urls';
import type { MediaFile } from '../model/creatives';
import { sendAdsSdkLogPing } from '../tracking/log-ping';
import { ClickCapture } from '../ui/click-capture';
import { isPlayableType } from './playable-types';

const LOAD_TIMEOUT_LOG_ID = 16;
const DEFAULT_LOAD_TIMEOUT = 10_000;
const FULLSCREEN_CHECK_MS = 1000;
const RESUME_CHECK_MS = 250;
/**
 * If playback jumps ahead by more than this many seconds, the viewer has caused the jump, which is undone on some
 * devices.
 */
const MAX_JUMP = 1.5;
/** After iOS has run out of data, playback resumes when this many seconds are buffered. */
const ENOUGH_BUFFERED = 2;
const SAMPLES = 4;

/** On these devices, an ad counts as started at its first "timeupdate", because they fire "playing" too early. */
const startsWithFirstUpdate = () => isIos() || isPlayStation3();
/**
 * Whether jumps ahead are undone: these devices play ads in their own player, where viewers can drag the progress bar.
 */
const mustSeekBack = () => isIos() || isWiiU();

/** Plays ads in a media element, and corrects wrong events and states of some devices. */
export class AdVideoElement extends AdVideoPlayer {
  private readonly sources = this.registerDisposable(new ListenerGroup(this));
  private clickCapture: ClickCapture | undefined;
  private loadTimeout = DEFAULT_LOAD_TIMEOUT;
  private readonly loadTimer = this.registerDisposable(new PatienceTimer(() => this.onLoadTimeout()));
  private fullscreenTimer: TimerHandle | undefined;
  private resumeTimer: TimerHandle | undefined;
  private isPausedByCall = false;
  private lastLook = this.look();
  // State of the current file
  private isPlayCalled = false;
  private hasStarted = false;
  private isLoaded = false;
  private isNudged = false;
  private isSeekingBack = false;
  private furthestTime = 0;
  /** The last playback positions, newest first. */
  private recentTimes: readonly number[] = [];

  constructor(readonly element: HTMLVideoElement) {
    super();
  }

  private raise(event: AdVideoPlayerEvent): void {
    this.dispatchEvent(event);
  }

  // Playing a file

  selectMediaFile(
    files: readonly MediaFile[],
    bitrate: number,
    mimeTypes: readonly string[],
    prefersServiceVideo: boolean,
  ): MediaFile | undefined {
    const serviceVideo = prefersServiceVideo && files.find(({ url }) => getVideoIdFromAdUrl(url));
    if (serviceVideo) return serviceVideo;
    const playable = files.filter(({ mimeType, url }) => url.trim() && isPlayableType(mimeType, this.element));
    return selectAdMediaFile(playable, bitrate, mimeTypes);
  }

  getSupportedMimeTypes(): readonly string[] {
    return adVideoMimeTypes.filter((type) => this.element.canPlayType(type));
  }

  setPlaybackOptions({ timeout }: AdPlaybackOptions): void {
    this.loadTimeout = timeout > 0 ? timeout : DEFAULT_LOAD_TIMEOUT;
  }

  load(url: string): void {
    this.resetAdVideoState();
    if (url) this.element.src = url;
    this.element.load();
  }

  unload(): void {
    this.resetAdVideoState();
    this.element.src = '';
    this.element.load();
  }

  private resetAdVideoState(): void {
    this.isPlayCalled = this.hasStarted = this.isLoaded = this.isNudged = this.isSeekingBack = false;
    this.furthestTime = 0;
    this.recentTimes = [];
    this.loadTimer.stop();
    clearInterval(this.resumeTimer);
  }

  getVideoUrl(): string {
    return this.element.src;
  }

  play(): void {
    this.isPausedByCall = false;
    this.isPlayCalled = true;
    // Ignores the error if the browser blocks autoplay: the ad then ends by the time limit for loading.
    this.element.play()?.catch(() => {});
    if (!this.hasStarted) this.loadTimer.startTimerIfIdle(this.loadTimeout);
  }

  pause(): void {
    this.isPausedByCall = true;
    this.element.pause();
    this.loadTimer.stop();
  }

  private onLoadTimeout(): void {
    sendAdsSdkLogPing(LOAD_TIMEOUT_LOG_ID);
    this.resetAdVideoState();
    this.raise('mediaLoadTimeout');
  }

  // State of the element

  isPlaying(): boolean {
    return this.hasStarted && !this.element.paused && !this.isEnded();
  }

  /** Whether the ad is paused. iOS and Brisa also pause a video when it ends, which doesn't count. */
  isPaused(): boolean {
    const { currentTime, duration, paused } = this.element;
    return paused && (!(isIos() || isBrisaBrowser()) || currentTime < duration);
  }

  isEnded(): boolean {
    return this.element.ended;
  }

  isSeeking(): boolean {
    return this.element.seeking;
  }

  isMuted(): boolean {
    return this.element.muted;
  }

  setVolume(volume: number): void {
    this.element.volume = volume;
    this.element.muted = volume === 0;
  }

  getVolume(): number {
    return this.element.volume;
  }

  setCurrentTime(time: number): void {
    this.element.currentTime = time;
  }

  getCurrentTime(): number {
    return this.element.currentTime;
  }

  /**
   * Whether playback has reached this time. Ignores positions of 0, because some elements return to the start at their
   * end.
   */
  hasPlayedTo(time: number): boolean {
    return (this.recentTimes.find((sample) => sample > 0) ?? -1) >= time;
  }

  getBufferedTime(): number {
    const { buffered, currentTime } = this.element;
    for (let i = buffered.length - 1; i >= 0; i--) if (buffered.start(i) <= currentTime) return buffered.end(i);
    return 0;
  }

  getDuration(): number {
    const { duration } = this.element;
    return Number.isNaN(duration) ? -1 : duration;
  }

  getSize(): { width: number; height: number } {
    const { offsetHeight: height, offsetWidth: width } = this.element;
    return { width, height };
  }

  isFullscreen(): boolean {
    return isElementFullscreen(this.element);
  }

  leaveFullscreen(): void {
    const element = this.element as { webkitDisplayingFullscreen?: boolean; webkitExitFullscreen?(): void };
    if (isHandheldIos() && element.webkitDisplayingFullscreen) element.webkitExitFullscreen?.();
  }

  getError(): AdError | undefined {
    return undefined;
  }

  // Events of the element

  startTracking(): void {
    this.stopTracking();
    const { element, sources } = this;
    const tellsData = isPlayStation3() || getIosVersion() < 8;
    sources.listen(element, forwardedMediaEvents, ({ type }: Event) => this.dispatchEvent(type));
    sources.listen(element, 'canplay', this.nudge);
    sources.listen(element, 'ended', this.onEnded);
    sources.listen(element, 'webkitbeginfullscreen', () => this.raise('beginFullscreen'));
    sources.listen(element, 'webkitendfullscreen', () => this.raise('endFullscreen'));
    sources.listen(element, 'pause', this.onPause);
    sources.listen(element, 'playing', this.onPlaying);
    sources.listen(element, 'timeupdate', this.onTimeUpdate);
    sources.listen(element, 'volumechange', () => this.raise('volumeChange'));
    sources.listen(element, 'error', this.fail);
    sources.listen(element, tellsData ? 'loadeddata' : 'canplay', this.onLoaded);
    this.clickCapture = new ClickCapture();
    this.clickCapture.attach(element);
    sources.listen(this.clickCapture, 'click', () => this.raise('click'));
    this.fullscreenTimer = setGuardedInterval(() => this.checkFullscreen(), FULLSCREEN_CHECK_MS);
  }

  stopTracking(): void {
    this.clickCapture?.dispose();
    clearInterval(this.fullscreenTimer);
    this.sources.removeAll();
    this.resetAdVideoState();
  }

  private onLoaded(): void {
    if (this.isLoaded) return;
    this.isLoaded = true;
    this.raise('loaded');
  }

  /** Seeks by a tiny step, because Safari shows the first video frame only after a seek. */
  private nudge(): void {
    if (this.isNudged || !isSafari() || userAgentContains('smart-tv') || userAgentContains('smarttv')) return;
    this.isNudged = true;
    this.element.currentTime = 0.001;
  }

  private onPlaying(): void {
    this.raise('play');
    if (!startsWithFirstUpdate()) this.markAdVideoStarted();
  }

  private markAdVideoStarted(): void {
    if (this.hasStarted) return;
    this.hasStarted = true;
    this.loadTimer.stop();
    this.raise('start');
    // Before version 3 of Dravon, each video starts in fullscreen.
    if (dravonVersion() < 3) this.raise('beginFullscreen');
  }

  private fail(): void {
    this.loadTimer.stop();
    this.raise('error');
  }

  private onTimeUpdate(): void {
    const { currentTime, duration, ended, paused } = this.element;
    if (!this.hasStarted && startsWithFirstUpdate()) {
      if (currentTime <= 0) return;
      if (isPlayStation3() && ended && duration === 1) {
        this.fail();
        return;
      }
      // If the ad was loaded early, the seek in `nudge` fires a "timeupdate" before the ad plays.
      if (paused && !this.isPlayCalled) return;
      this.markAdVideoStarted();
    }
    if (mustSeekBack()) {
      this.isSeekingBack = currentTime > this.furthestTime + MAX_JUMP;
      if (this.isSeekingBack) {
        this.element.currentTime = this.furthestTime;
        return;
      }
      this.furthestTime = Math.max(this.furthestTime, currentTime);
    }
    this.recentTimes = [currentTime, ...this.recentTimes].slice(0, SAMPLES);
    this.raise('timeUpdate');
  }

  private onEnded(): void {
    const isWhole = !mustSeekBack() || this.furthestTime >= this.element.duration - MAX_JUMP;
    if (isWhole && !this.isSeekingBack) this.raise('end');
  }

  /** Reports the pause. If iOS has only run out of data, resumes playback once enough is buffered. */
  private onPause(): void {
    const isShort = this.isSeekingBack || this.getBufferedTime() - this.getCurrentTime() < ENOUGH_BUFFERED;
    if (!this.hasStarted || !isIos() || this.isPausedByCall || !isShort) {
      this.raise('pause');
      return;
    }
    clearInterval(this.resumeTimer);
    this.resumeTimer = setGuardedInterval(() => this.resumeWhenBuffered(), RESUME_CHECK_MS);
  }

  private resumeWhenBuffered(): void {
    const { currentTime, duration, ended, paused } = this.element;
    const buffered = this.getBufferedTime() - currentTime;
    const isEnough = buffered > 0 && (buffered >= ENOUGH_BUFFERED || duration - currentTime < ENOUGH_BUFFERED);
    if (!ended && paused && !isEnough) return;
    clearInterval(this.resumeTimer);
    if (!ended && paused) this.play();
  }

  /** Reports when fullscreen begins or ends. Called by a timer, because not every browser fires events for that. */
  private checkFullscreen(): void {
    const last = this.lastLook;
    const look = this.look();
    this.lastLook = look;
    const isResized = look.width !== last.width || look.height !== last.height;
    if (isResized && look.isFullscreen !== last.isFullscreen) {
      this.raise(look.isFullscreen ? 'beginFullscreen' : 'endFullscreen');
    }
  }

  private look() {
    return { ...this.getSize(), isFullscreen: this.isFullscreen() };
  }

  protected override releaseResources(): void {
    this.stopTracking();
    super.releaseResources();
  }
}
