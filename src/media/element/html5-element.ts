/*
 * Carries out the operations of `MediaElement` on a real audio or video element. Most methods read
 * or write one property of the element, and fill in a neutral value where a browser lacks the
 * member or throws. Two things need more care. Changes that load media go through
 * `keepPlaybackRate`, so that the rate survives them. Events of the element reach the listeners
 * only after `listenToElementEvent` has connected their type, which the inherited `listen` does
 * for each listener.
 */
import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { exitFullscreen } from '../../base/page/fullscreen-interface';
import { isMediaSourceManaged } from '../mime-support';
import { createTimeRanges } from '../time-ranges';
import { type ElementPosition, type ElementSize, MediaElement } from './media-element';

/** Members that only some browsers have. */
type PlatformElement = HTMLMediaElement &
  Partial<Pick<HTMLVideoElement, 'getVideoPlaybackQuality'>> & {
    getStartDate?(): Date;
    webkitDecodedFrameCount?: number;
    webkitDroppedFrameCount?: number;
    webkitCurrentPlaybackTargetIsWireless?: boolean;
    webkitShowPlaybackTargetPicker?(): unknown;
    webkitPresentationMode?: string;
    webkitSetPresentationMode?(mode: string): void;
  };

/**
 * Stands in for ranges that a browser doesn't provide, so that callers can always read `length`.
 */
const noRanges = () => createTimeRanges([], []);

/** An audio or video element of the page. */
export class Html5MediaElement extends MediaElement {
  private readonly element: PlatformElement;
  private readonly pageListeners = this.registerDisposable(new DomListenerGroup(this));
  /**
   * The event types that are already connected. Nothing is taken out, so a type stays connected
   * after its last listener has gone.
   */
  private readonly listenedTypes = new Set<string>();

  constructor(element: HTMLMediaElement) {
    super();
    this.element = element;
  }

  isHtml5(): boolean {
    return true;
  }

  getElement(): HTMLMediaElement {
    return this.element;
  }

  getSrc(): string {
    return this.element.src;
  }

  setSrc(url: string): void {
    // Must come before the new address is set, since a managed source doesn't open while AirPlay
    // is allowed. A `blob:` address switches AirPlay off, and any other switches it on again.
    if (isMediaSourceManaged()) this.allowAirPlay(!url.startsWith('blob:'));
    this.keepPlaybackRate(() => {
      this.element.src = url;
    });
  }

  /** Switches AirPlay on or off. It must be off for a `ManagedMediaSource`, which otherwise doesn't open. */
  private allowAirPlay(isAllowed: boolean): void {
    this.element.toggleAttribute('disableremoteplayback', !isAllowed);
    this.element.setAttribute('x-webkit-airplay', isAllowed ? 'allow' : 'deny');
  }

  removeSrc(): void {
    // Browsers keep the loaded media when the attribute goes. Only the `load` that `stopAndUnload`
    // calls next releases it.
    this.element.removeAttribute('src');
  }

  getPlaybackRate(): number {
    try {
      // A missing, NaN or negative rate fails the comparison and counts as 1. A rate of 0 is kept.
      return this.element.playbackRate >= 0 ? this.element.playbackRate : 1;
    } catch {
      return 1;
    }
  }

  setPlaybackRate(rate: number): number {
    // An equal rate isn't written again. The result is the rate asked for, not one read back from
    // the element.
    if (this.getPlaybackRate() !== rate) this.element.playbackRate = rate;
    return rate;
  }

  getLoop(): boolean {
    return this.element.loop;
  }

  setLoop(loop: boolean): void {
    this.element.loop = loop;
  }

  isPaused(): boolean {
    return this.element.paused;
  }

  isSeeking(): boolean {
    return this.element.seeking;
  }

  isEnded(): boolean {
    return this.element.ended;
  }

  isMuted(): boolean {
    return this.element.muted;
  }

  setMuted(muted: boolean): void {
    this.element.muted = muted;
  }

  getPlayed(): TimeRanges {
    return this.element.played || noRanges();
  }

  getBuffered(): TimeRanges {
    // Some browsers throw when `buffered` is read in an unsuitable state. That counts as nothing
    // buffered.
    try {
      return this.element.buffered || noRanges();
    } catch {
      return noRanges();
    }
  }

  getSeekable(): TimeRanges {
    return this.element.seekable || noRanges();
  }

  getStartDate(): Date | null {
    return this.element.getStartDate?.() ?? null;
  }

  getCurrentTime(): number {
    return this.element.currentTime;
  }

  setCurrentTime(seconds: number): void {
    this.element.currentTime = seconds;
  }

  /**
   * NaN until the metadata has loaded, and Infinity for a stream without an end. Callers must
   * expect both.
   */
  getDuration(): number {
    return this.element.duration;
  }

  load(): void {
    this.keepPlaybackRate(() => this.element.load?.());
  }

  pause(): void {
    this.element.pause();
  }

  play(): Promise<void> | null {
    const result: unknown = this.element.play();
    // Old browsers return nothing from `play`. The null tells `startElementPlayback` that no
    // promise will report a failure, and on iOS it then watches for playback that stands still.
    return result instanceof Promise ? result : null;
  }

  getReadyState(): number {
    return this.element.readyState;
  }

  getNetworkState(): number {
    return this.element.networkState;
  }

  getErrorCode(): number | null {
    return this.element.error?.code ?? null;
  }

  getErrorMessage(): string {
    return this.element.error?.message ?? '';
  }

  getVideoPlaybackQuality(): Partial<VideoPlaybackQuality> {
    const { element } = this;
    if (element.getVideoPlaybackQuality) return element.getVideoPlaybackQuality();
    // Without the standard method, the prefixed counters are used. If no frame was decoded yet, or
    // the counters don't exist, the result is empty, so callers must expect missing fields.
    return element.webkitDecodedFrameCount
      ? { totalVideoFrames: element.webkitDecodedFrameCount, droppedVideoFrames: element.webkitDroppedFrameCount }
      : {};
  }

  isWirelessPlaybackActive(): boolean {
    return Boolean(this.element.webkitCurrentPlaybackTargetIsWireless);
  }

  showPlaybackTargetPicker(): boolean {
    return Boolean(this.element.webkitShowPlaybackTargetPicker?.());
  }

  togglePictureInPicture(): void {
    // Any mode other than picture-in-picture, fullscreen included, switches to picture-in-picture.
    // Browsers without the prefixed method do nothing.
    const isActive = this.element.webkitPresentationMode === 'picture-in-picture';
    this.element.webkitSetPresentationMode?.(isActive ? 'inline' : 'picture-in-picture');
  }

  getElementPosition(): ElementPosition {
    return { x: this.element.offsetLeft, y: this.element.offsetTop };
  }

  getElementSize(): ElementSize {
    return { width: this.element.offsetWidth, height: this.element.offsetHeight };
  }

  setSize({ width, height }: ElementSize): void {
    this.element.style.width = `${width}px`;
    this.element.style.height = `${height}px`;
  }

  getVolume(): number {
    return this.element.volume;
  }

  setVolume(volume: number): void {
    // Browsers throw if the volume lies outside 0 to 1.
    this.element.volume = volume;
  }

  listenToElementEvent(type: string): void {
    // `listen` calls this for each new listener. Connecting a type twice would deliver each event
    // twice to all its listeners.
    if (this.listenedTypes.has(type)) return;
    this.listenedTypes.add(type);
    // The method is passed unbound, so it depends on the group calling it on this wrapper. It
    // turns the page's event into a `MediaEvent`.
    this.pageListeners.listen(this.element, type, this.dispatchEvent);
  }

  setAttribute(name: string, value: string): void {
    this.element.setAttribute(name, value);
  }

  removeAttribute(name: string): void {
    this.element.removeAttribute(name);
  }

  hasAttribute(name: string): boolean {
    return this.element.hasAttribute(name);
  }

  addTextTracks(tracks: readonly HTMLElement[]): void {
    for (const track of tracks) this.element.appendChild(track);
  }

  hasTextTracks(): boolean {
    // Tells whether the browser supports text tracks: the list exists, and counts as true, even
    // when it is empty.
    return Boolean(this.element.textTracks);
  }

  removeTextTracks(): void {
    for (const track of Array.from(this.element.querySelectorAll('track'))) track.remove();
  }

  exitElementFullscreen(): void {
    exitFullscreen(this.element);
  }

  setStyle(name: string, value: string): void {
    // `name` is a property of the style object, such as `objectFit`. Custom properties, which
    // begin with `--`, can't be set this way.
    Object.assign(this.element.style, { [name]: value });
  }

  getStyle(name: string): string {
    // Reads only the inline style. What a style sheet sets isn't seen.
    return (this.element.style as unknown as Record<string, string>)[name];
  }

  /** Runs `change`, and then restores the playback rate: browsers reset it when an element loads. */
  private keepPlaybackRate(change: () => void): void {
    // The rate must be read before `change` runs, because afterwards the element may already
    // report the reset one.
    const rate = this.getPlaybackRate();
    change();
    this.setPlaybackRate(rate);
  }
}
