/*
 * Lets tests of the toolkit run without real media: a div gets the methods and properties of a
 * video element, which lead to the mock object. load settles the duration and fires the loading
 * events, play starts a ticker, and each tick moves the time on until the end is reached. The text
 * and colour in the div follow the events that the mock fires. The owner must dispose of the mock
 * to stop a running ticker.
 */
import { Disposable } from '../../../base/events/disposable';
import { nowMs } from '../../../base/page/page-clock';
import { getPageGlobal } from '../../../base/page/page-globals';
import { setGuardedInterval, type TimerHandle } from '../../../base/timing/timers';

/** Settings that a page for tests of the toolkit can provide. */
interface TestConfig {
  readonly useVideoElementMock?: boolean;
  /** In seconds. */
  readonly videoElementMockDuration?: number;
}

const getTestConfig = () => getPageGlobal<TestConfig>('vak.testConfig') ?? {};

export const isMockWanted = () => Boolean(getTestConfig().useVideoElementMock);

const TICK_MS = 10;
const FILLED = 'position:absolute;width:100%;height:100%;top:0px;left:0px;';
const playableTypes: Readonly<Record<string, string>> = { 'video/mp4': 'probably', 'video/ogg': 'maybe' };

/** Methods of a media element that the mock imitates. */
const methods = ['canPlayType', 'load', 'pause', 'play'] as const;
const properties = [
  ...['autoplay', 'buffered', 'controls', 'currentTime', 'duration', 'loop', 'muted', 'paused', 'playbackRate'],
  ...['src', 'volume'],
] as const;

/** Imitates a media element, but plays nothing: only time passes and events fire. `element` shows the state as text. */
export class MockVideoElement extends Disposable {
  readonly element = document.createElement('div') as unknown as HTMLVideoElement;
  autoplay = false;
  controls = false;
  loop = false;
  muted = false;
  paused = true;
  playbackRate = 0;
  src = '';
  private time = 0;
  /**
   * NaN means that no length is configured, and load then picks one.
   */
  private length = Number(getTestConfig().videoElementMockDuration ?? Number.NaN);
  private loudness = 1;
  private loadCount = 0;
  private hasEnded = false;
  private ticker: TimerHandle | undefined;
  private lastTick = 0;

  constructor() {
    super();
    const { element } = this;
    // Bound to the mock, because callers invoke these methods on the element.
    for (const name of methods) Object.assign(element, { [name]: this[name].bind(this) });
    for (const name of properties) {
      Object.defineProperty(element, name, {
        // Accessors rather than copies: writing element.volume runs the mock's own setter, which
        // fires volumechange.
        get: () => this[name as keyof this],
        set: (value) => Object.assign(this, { [name]: value }),
      });
    }
    element.style.cssText = FILLED;
    this.showState();
  }

  private showState(): void {
    const box = document.createElement('div');
    const text = document.createElement('p');
    box.style.cssText = `${FILLED}background-color:#000`;
    text.style.cssText = 'position:absolute;top:25%;margin-left:10px;font-size:24px;color:#fff;';
    box.append(text);
    this.element.append(box);
    const show = (event: string, state: string, color?: string) =>
      this.element.addEventListener(event, () => {
        text.textContent = state;
        if (color) box.style.backgroundColor = color;
      });
    show('loadeddata', 'Loaded');
    show('playing', 'Playing', '#00f');
    show('pause', 'Paused');
    show('ended', 'Ended', '#000');
  }

  /**
   * Listeners run before this returns, so state that they may read must be set before the call.
   */
  private raise(...types: string[]): void {
    for (const type of types) this.element.dispatchEvent(new Event(type));
  }

  canPlayType(type: string): string {
    return playableTypes[type] ?? '';
  }

  get buffered(): TimeRanges {
    // Empty before the first load. After it, the whole length counts as buffered.
    return { length: this.loadCount, start: () => 0, end: () => this.length };
  }

  get currentTime(): number {
    return this.time;
  }

  set currentTime(seconds: number) {
    this.raise('seeking');
    this.time = seconds;
    this.raise('seeked');
    // Fires timeupdate, and ends the video at once if the new position is exactly its length, even
    // while paused.
    this.advance();
  }

  get duration(): number {
    return this.length;
  }

  set duration(seconds: number) {
    this.length = seconds;
    this.raise('durationchange');
  }

  get volume(): number {
    return this.loudness;
  }

  set volume(volume: number) {
    this.loudness = volume;
    this.raise('volumechange');
  }

  load(): void {
    this.stopTicker();
    this.paused = true;
    this.raise('loadstart');
    // Uses the setter, which fires durationchange. A random length is at least 10 and below 30
    // seconds, and it is kept, so a second load doesn't change it.
    this.duration = Number.isNaN(this.length) ? 10 + 20 * Math.random() : this.length;
    this.loadCount++;
    this.raise('loadedmetadata');
    if (this.time > 0) this.raise('timeupdate');
    this.raise('loadeddata', 'canplay', 'canplaythrough', 'progress');
    this.playbackRate = 1;
  }

  /** Starts playback. After the end of the video, starts from the beginning. */
  play(): void {
    if (this.hasEnded) {
      this.time = 0;
      this.raise('timeupdate');
    }
    if (this.paused) {
      this.paused = false;
      this.raise('play', 'playing');
    }
    this.stopTicker();
    // Measures from now, so that the time before this call doesn't count as played.
    this.lastTick = nowMs();
    this.ticker = setGuardedInterval(() => this.advance(), TICK_MS);
    this.autoplay = false;
  }

  pause(): void {
    this.autoplay = false;
    if (this.paused) return;
    this.stopTicker();
    this.paused = true;
    this.raise('timeupdate', 'pause');
  }

  private advance(): void {
    const elapsed = nowMs() - this.lastTick;
    this.lastTick += elapsed;
    // Adds the time really passed, so a late tick loses nothing. Math.min makes the last step land
    // exactly on the length, which the comparison below needs: 9.995 seconds plus 10 ms gives 10,
    // not 10.005, in a video of 10 seconds.
    if (!this.paused) this.time = Math.min(this.time + elapsed / 1000, this.length);
    this.raise('timeupdate');
    if (this.time !== this.length) return;
    // Set directly rather than through pause, so no pause event fires at the end. Both come before
    // the ended event, so a listener that calls play starts again from 0.
    this.hasEnded = this.paused = true;
    this.stopTicker();
    this.raise('ended');
  }

  private stopTicker(): void {
    clearInterval(this.ticker);
  }

  protected override releaseResources(): void {
    this.stopTicker();
    super.releaseResources();
  }
}
