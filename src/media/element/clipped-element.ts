/*
 * Presents a section of another media element as if it were a whole one. Methods about time
 * convert between the two time lines: `start` is subtracted from what `inner` reports and added to
 * what it is told. The other calls are handed on, including those for listeners, sources and the
 * forced mute, so that state of this kind is kept in `inner` alone. Methods inherited from
 * `MediaElement`, such as `seekTo` or `getMediaLoadedFraction`, work on the section's time line,
 * because they are built on the getters and setters here.
 */
import type { EventHandler } from '../../base/events/event-dispatcher';
import type { MediaSourceWrapper, SourceUrlHandle } from '../media-source';
import { clipTimeRanges } from '../time-ranges';
import { type ElementPosition, type ElementSize, MediaElement } from './media-element';

/**
 * A media element that shows only a part of `inner`, from `start` to `end`. Its times count from `start`. Calls that
 * aren't about time go to `inner` unchanged. Start playback by this object, because its `play` first seeks to `start`
 * if necessary.
 */
export class ClippedMediaElement extends MediaElement {
  /**
   * `start` and `end` are seconds on the time line of `inner`. With the defaults nothing is cut or
   * moved. Each method reads `start` when it is called, so a subclass that changes it moves the
   * section from the next call on.
   */
  constructor(
    private readonly inner: MediaElement,
    protected start = 0,
    private readonly end = Infinity,
  ) {
    super();
  }

  getPlayed(): TimeRanges {
    return clipTimeRanges(this.inner.getPlayed(), this.start, this.end);
  }

  /**
   * With a section from 10 to 30, an inner range 5-40 becomes 0-20, and one at 35-41 disappears.
   * It must use the same time line as `getCurrentTime`, since the inherited buffer methods compare
   * the two.
   */
  getBuffered(): TimeRanges {
    return clipTimeRanges(this.inner.getBuffered(), this.start, this.end);
  }

  getSeekable(): TimeRanges {
    return clipTimeRanges(this.inner.getSeekable(), this.start, this.end);
  }

  /**
   * Negative while `inner` stands before the section: at 3 with a `start` of 10, this returns -7.
   */
  getCurrentTime(): number {
    return this.inner.getCurrentTime() - this.start;
  }

  setCurrentTime(seconds: number): void {
    this.inner.setCurrentTime(seconds + this.start);
  }

  /**
   * A finite `end` gives a duration even before `inner` knows its own: 30 - 10 = 20. Otherwise an
   * unknown (NaN) or endless (Infinity) duration stays what it is after the subtraction.
   */
  getDuration(): number {
    return (this.end < Infinity ? this.end : this.inner.getDuration()) - this.start;
  }

  play(): Promise<void> | null {
    // Seeks `inner` directly, because `start` is already on its time line. The method of this
    // class would add `start` a second time.
    if (this.inner.getCurrentTime() < this.start) this.inner.setCurrentTime(this.start);
    return this.inner.play();
  }

  /**
   * The inherited values come from the getters of this class, so their times count from `start`.
   * The bounds in `view` are on the time line of `inner`.
   */
  override getDebugInfo(): Record<string, string> {
    return { ...super.getDebugInfo(), view: `${this.start}-${this.end}` };
  }

  isHtml5(): boolean {
    return this.inner.isHtml5();
  }

  getElement(): HTMLMediaElement {
    return this.inner.getElement();
  }

  getSrc(): string {
    return this.inner.getSrc();
  }

  setSrc(url: string): void {
    this.inner.setSrc(url);
  }

  removeSrc(): void {
    this.inner.removeSrc();
  }

  getPlaybackRate(): number {
    return this.inner.getPlaybackRate();
  }

  setPlaybackRate(rate: number): number {
    return this.inner.setPlaybackRate(rate);
  }

  getLoop(): boolean {
    return this.inner.getLoop();
  }

  setLoop(loop: boolean): void {
    this.inner.setLoop(loop);
  }

  isPaused(): boolean {
    return this.inner.isPaused();
  }

  isSeeking(): boolean {
    return this.inner.isSeeking();
  }

  /**
   * Tells whether `inner` has reached the end of its own media. Reaching `end` doesn't count.
   */
  isEnded(): boolean {
    return this.inner.isEnded();
  }

  isMuted(): boolean {
    return this.inner.isMuted();
  }

  setMuted(muted: boolean): void {
    this.inner.setMuted(muted);
  }

  getStartDate(): Date | null {
    return this.inner.getStartDate();
  }

  load(): void {
    this.inner.load();
  }

  pause(): void {
    this.inner.pause();
  }

  getReadyState(): number {
    return this.inner.getReadyState();
  }

  getNetworkState(): number {
    return this.inner.getNetworkState();
  }

  getErrorCode(): number | null {
    return this.inner.getErrorCode();
  }

  getErrorMessage(): string {
    return this.inner.getErrorMessage();
  }

  getVideoPlaybackQuality(): Partial<VideoPlaybackQuality> {
    return this.inner.getVideoPlaybackQuality();
  }

  isWirelessPlaybackActive(): boolean {
    return this.inner.isWirelessPlaybackActive();
  }

  showPlaybackTargetPicker(): boolean {
    return this.inner.showPlaybackTargetPicker();
  }

  togglePictureInPicture(): void {
    this.inner.togglePictureInPicture();
  }

  getElementPosition(): ElementPosition {
    return this.inner.getElementPosition();
  }

  getElementSize(): ElementSize {
    return this.inner.getElementSize();
  }

  setSize(size: ElementSize): void {
    this.inner.setSize(size);
  }

  getVolume(): number {
    return this.inner.getVolume();
  }

  setVolume(volume: number): void {
    this.inner.setVolume(volume);
  }

  listenToElementEvent(type: string): void {
    this.inner.listenToElementEvent(type);
  }

  setAttribute(name: string, value: string): void {
    this.inner.setAttribute(name, value);
  }

  removeAttribute(name: string): void {
    this.inner.removeAttribute(name);
  }

  hasAttribute(name: string): boolean {
    return this.inner.hasAttribute(name);
  }

  addTextTracks(tracks: readonly HTMLElement[]): void {
    this.inner.addTextTracks(tracks);
  }

  hasTextTracks(): boolean {
    return this.inner.hasTextTracks();
  }

  removeTextTracks(): void {
    this.inner.removeTextTracks();
  }

  exitElementFullscreen(): void {
    this.inner.exitElementFullscreen();
  }

  setStyle(name: string, value: string): void {
    this.inner.setStyle(name, value);
  }

  getStyle(name: string): string {
    return this.inner.getStyle(name);
  }

  /**
   * Registers the handler with `inner`, so events have `inner` as their target, and the handler
   * stays when this view is disposed. Whoever adds one must remove it.
   */
  override listen(type: string, handler: EventHandler, capture?: boolean, context?: unknown): void {
    this.inner.listen(type, handler, capture, context);
  }

  override unlisten(type: string, handler: EventHandler, capture?: boolean, context?: unknown): void {
    this.inner.unlisten(type, handler, capture, context);
  }

  /**
   * The base class has private fields for the source and the waiting media source. Those of this
   * view stay unused: these overrides let the view and `inner` share one source.
   */
  override getSource(): SourceUrlHandle | null {
    return this.inner.getSource();
  }

  override replaceSource(handle: SourceUrlHandle | null): void {
    this.inner.replaceSource(handle);
  }

  override setSource(handle: SourceUrlHandle | null): void {
    this.inner.setSource(handle);
  }

  override ensureMediaSource(): void {
    this.inner.ensureMediaSource();
  }

  override takeMediaSource(): MediaSourceWrapper {
    return this.inner.takeMediaSource();
  }

  /**
   * The inherited version would look for a waiting media source in this view, find none, and
   * unload the one that waits in `inner`.
   */
  override stopAndUnload(): void {
    this.inner.stopAndUnload();
  }

  /**
   * The flag must be set in `inner`, whose `volumechange` listener reads it to mute the element
   * again.
   */
  override startForcedMute(): void {
    this.inner.startForcedMute();
  }

  override stopForcedMute(): void {
    this.inner.stopForcedMute();
  }
}
