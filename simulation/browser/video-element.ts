/*
 * Plays a media source on the simulated clock, without decoding anything. All progress happens in
 * `look`: it moves the position by the time since the last look, then updates the ready state,
 * then the picture shown. It runs every 50 ms, when a buffer changes and before changes such as a
 * pause, a seek or a new rate, so that elapsed time is counted under the old state. Playback
 * alternates between `moveOn`, which stops when media runs out, and `goOn`, which resumes once
 * enough is buffered.
 */
import type { SimulatedClock } from '../clock';
import { type SimulatedMediaSource, type SourceOwner, toTimeRanges } from './media-source';

/** How often the element looks at its media, in milliseconds. */
const STEP = 50;
const TIMEUPDATE_MS = 250;
const PROGRESS_MS = 350;
/** Browsers take at least this long for a seek, in milliseconds. */
const SEEK_MS = 20;
/** Browsers need this long to prepare their decoders, in milliseconds. */
const PREPARE_MS = 200;
/** Seconds of media that an element needs before it begins. After each stop it needs twice as much, until a seek. */
const LEAST_AHEAD = 0.2;
/**
 * Stops raise the need from 0.2 to 0.4, 0.8, 1.6 and then 3 seconds.
 */
const MOST_AHEAD = 3;
/** An element stops this many seconds before its media ends. */
const STOP_AHEAD = 0.06;
/** If only the picture is missing, the sound goes on for this long, in milliseconds. */
const PICTURE_PATIENCE_MS = 3000;
/**
 * Seconds. Twice this much is tolerated at the start of a span and at the end of the video.
 */
const ROUNDING = 0.01;

/** A `<video>` element. It plays what its media source has, and stops where that ends. */
export class SimulatedVideo extends EventTarget implements SourceOwner {
  paused = true;
  ended = false;
  seeking = false;
  readyState = 0;
  networkState = 0;
  duration = Number.NaN;
  videoWidth = 0;
  videoHeight = 0;
  /** Number of the segment that is on the screen; -1 before the first picture. */
  shownSegment = -1;
  /** Number of the segment whose sound is heard; -1 before the first sound. */
  heardSegment = -1;
  loop = false;
  muted = false;
  volume = 1;
  error = null;
  textTracks = [];
  style = {};
  offsetWidth = 1920;
  offsetHeight = 1080;
  offsetLeft = 0;
  offsetTop = 0;
  private rate = 1;
  private address = '';
  private source: SimulatedMediaSource | undefined;
  private position = 0;
  /**
   * The furthest position reached since the source was set.
   */
  private playedEnd = 0;
  private seekEnd = 0;
  /** When the decoders are ready, in milliseconds. */
  private preparedTime = 0;
  private neededAhead = LEAST_AHEAD;
  /**
   * Whether media is lacking. This is independent of `paused`, so a paused element can become
   * ready too.
   */
  private isWaiting = true;
  /** Whether the picture stands still while the sound goes on. */
  private isFrozen = false;
  /** Since when the buffer has had no picture, in milliseconds. */
  private missingTime = Number.POSITIVE_INFINITY;
  /**
   * Time up to here is already counted in `position`.
   */
  private lastLook = 0;
  private lastTimeupdate = 0;
  private lastProgress = 0;
  private hasProgress = false;
  private timer = 0;
  private hasLoadedData = false;

  constructor(
    private readonly clock: SimulatedClock,
    private readonly findSource: (url: string) => SimulatedMediaSource | undefined,
  ) {
    super();
  }

  // Members that the player uses

  get src(): string {
    return this.address;
  }

  set src(url: string) {
    // Ends the old timer and source first; otherwise two chains of steps would run side by side.
    this.unload();
    this.address = url;
    this.source = this.findSource(url);
    this.networkState = 2;
    this.fire('loadstart');
    this.source?.open(this);
    // Time before the new source must not move its position.
    this.lastLook = this.clock.now;
    this.timer = this.clock.wait(STEP, () => this.step());
  }

  removeAttribute(name: string): void {
    if (name === 'src') this.unload();
  }

  setAttribute(): void {}
  toggleAttribute(): void {}
  hasAttribute = () => false;
  querySelectorAll = () => [];
  canPlayType = (type: string) => (/mp4/.test(type) ? 'probably' : '');

  load(): void {}

  /**
   * Resets what belongs to the source. Whether the element is paused, and its rate, carry over to
   * the next one.
   */
  private unload(): void {
    this.clock.cancel(this.timer);
    this.source?.close();
    this.source = undefined;
    this.address = '';
    this.position = this.playedEnd = this.readyState = this.networkState = 0;
    this.videoWidth = this.videoHeight = 0;
    this.duration = Number.NaN;
    this.ended = this.seeking = this.hasLoadedData = false;
    this.isWaiting = true;
    this.neededAhead = LEAST_AHEAD;
  }

  play(): Promise<void> {
    if (this.paused) {
      this.paused = false;
      this.ended = false;
      this.fire('play');
      if (this.readyState >= 3) this.fire('playing');
      else this.fire('waiting');
      this.isWaiting = this.readyState < 3;
    }
    return Promise.resolve();
  }

  pause(): void {
    if (this.paused) return;
    // Counts the time played until now, which would be lost once `paused` is set.
    this.look();
    this.paused = true;
    this.fire('timeupdate');
    this.fire('pause');
  }

  get playbackRate(): number {
    return this.rate;
  }

  set playbackRate(rate: number) {
    // Elapsed time belongs to the old rate: 40 ms at rate 1 are 0.04 s, even if the new rate is 2.
    this.look();
    this.rate = rate;
    this.fire('ratechange');
  }

  get currentTime(): number {
    return this.position;
  }

  set currentTime(time: number) {
    this.look();
    // Read before the ready state drops below.
    const losesPicture = !this.paused && this.readyState > 1;
    // An unknown duration is NaN, and then the time isn't limited.
    this.position = Math.min(time, this.duration || time);
    this.seeking = true;
    this.ended = false;
    this.isWaiting = true;
    this.neededAhead = LEAST_AHEAD;
    this.source?.sourceBuffers.forEach(({ frames }) => {
      frames.forgetDecoded();
    });
    // Metadata stays known after a seek, but 0 must not become 1 before the headers have been
    // read.
    this.readyState = Math.min(1, this.readyState);
    this.seekEnd = this.clock.now + SEEK_MS;
    // Looks as soon as the seek may end. After seeks at 0 and 15 ms, the look at 20 ms does
    // nothing, since `seekEnd` is then 35.
    this.clock.wait(SEEK_MS, () => this.look());
    this.fire('seeking');
    if (losesPicture) this.fire('waiting');
  }

  get buffered(): TimeRanges {
    return toTimeRanges(this.source?.getCommonSpans() ?? []);
  }

  get seekable(): TimeRanges {
    return toTimeRanges(this.duration > 0 ? [{ start: 0, end: this.duration }] : []);
  }

  get played(): TimeRanges {
    // One range from 0, even if a seek has skipped a part.
    return toTimeRanges(this.playedEnd ? [{ start: 0, end: this.playedEnd }] : []);
  }

  // What happens in it

  /** Whether the picture moves. */
  isMoving(): boolean {
    return this.isPlaying() && !this.isFrozen;
  }

  private isPlaying(): boolean {
    return !this.paused && !this.isWaiting && !this.seeking && !this.ended;
  }

  onMediaChange(): void {
    this.hasProgress = true;
    this.look();
  }

  private fire(type: string): void {
    // Goes through the clock, so that listeners don't run in the middle of the method that fires.
    this.clock.wait(0, () => this.dispatchEvent(new Event(type)));
  }

  private step(): void {
    this.timer = this.clock.wait(STEP, () => this.step());
    this.look();
    const { now } = this.clock;
    if (this.isPlaying() && now - this.lastTimeupdate >= TIMEUPDATE_MS) {
      this.lastTimeupdate = now;
      this.fire('timeupdate');
    }
    if (this.hasProgress && now - this.lastProgress >= PROGRESS_MS) {
      this.lastProgress = now;
      this.hasProgress = false;
      this.fire('progress');
    }
  }

  private look(): void {
    const { now } = this.clock;
    const seconds = (this.rate * (now - this.lastLook)) / 1000;
    // Set even while nothing plays, so that paused or waiting time isn't made up later. At rate 2,
    // 50 ms count as 0.1 s.
    this.lastLook = now;
    if (!this.source) return;
    if (this.isPlaying()) this.moveOn(seconds);
    this.updateReadyState();
    this.showPicture();
  }

  private getSecondsAhead(spans = this.source!.getCommonSpans()): number {
    // A position up to 0.02 s before a span counts as inside: at 4.99, a span of 5–9 gives 4.01 s.
    // Outside all spans the result is 0.
    const span = spans.find(({ start, end }) => start <= this.position + 2 * ROUNDING && this.position <= end);
    return span ? span.end - this.position : 0;
  }

  private moveOn(seconds: number): void {
    const ahead = this.getSecondsAhead();
    const isLast = this.isLastMedia(ahead);
    // The sound decides how far it goes, since the picture may freeze for a while. With 0.1 s of
    // sound ahead, 0.04 s can be played: a step of 0.05 s moves 0.04 and then stops. Only the end
    // of the video is played without this reserve.
    const playable = isLast ? ahead : Math.max(0, this.getSecondsAhead(this.source!.getSoundSpans()) - STOP_AHEAD);
    this.position += Math.min(seconds, playable);
    this.playedEnd = Math.max(this.playedEnd, this.position);
    this.lookForPicture();
    // Goes on while there is sound and the picture hasn't been missing too long. A `missingTime`
    // of infinity passes this check.
    if (seconds < playable && this.clock.now - this.missingTime < PICTURE_PATIENCE_MS) return;
    this.fire('timeupdate');
    if (isLast) {
      this.ended = this.paused = true;
      this.fire('pause');
      this.fire('ended');
      return;
    }
    this.isWaiting = true;
    this.readyState = 2;
    this.neededAhead = Math.min(MOST_AHEAD, 2 * this.neededAhead);
    this.fire('waiting');
  }

  private lookForPicture(): void {
    const frames = this.source!.sourceBuffers.find(({ parser }) => parser.height)?.frames;
    // No picture buffer means sound only, which never counts as frozen.
    this.isFrozen = !!frames && !frames.findShown(this.position);
    // If later frames exist, the picture is only frozen at a gap, and the patience doesn't run
    // out. Otherwise the time when it first went missing is kept.
    const isMissing = this.isFrozen && !frames!.hasAfter(this.position);
    this.missingTime = isMissing ? Math.min(this.missingTime, this.clock.now) : Number.POSITIVE_INFINITY;
  }

  /** Whether the video ends with the media ahead. */
  private isLastMedia(ahead: number): boolean {
    // With a duration of 10, position 9.5 and 0.49 s ahead are enough, since 9.99 is above 9.98.
    return this.source!.readyState === 'ended' && this.position + ahead >= this.duration - 2 * ROUNDING;
  }

  private updateReadyState(): void {
    const { source } = this;
    if (!source || source.readyState === 'closed') return;
    // `Object.is` treats NaN as equal to itself; `!==` would fire the event at every look while
    // the duration is unknown.
    if (!Object.is(source.duration, this.duration)) {
      this.duration = source.duration;
      this.fire('durationchange');
    }
    if (!this.readyState) this.readHeaders(source);
    const isReady = this.readyState > 0 && this.clock.now >= Math.max(this.seekEnd, this.preparedTime);
    if (!isReady || !this.isWaiting) return;
    const ahead = this.getSecondsAhead();
    // Near the end there may be less left than needed, so the last media is enough by itself.
    if (ahead > this.neededAhead || this.isLastMedia(ahead)) this.goOn();
  }

  private readHeaders({ sourceBuffers }: SimulatedMediaSource): void {
    // Every buffer needs its headers, so a source with picture and sound waits for both.
    if (!sourceBuffers.length || !sourceBuffers.every(({ parser }) => parser.hasInit)) return;
    this.readyState = 1;
    this.preparedTime = this.clock.now + PREPARE_MS;
    this.clock.wait(PREPARE_MS, () => this.look());
    // Sound has height 0, so the largest height is that of the picture.
    this.setHeight(Math.max(...sourceBuffers.map(({ parser }) => parser.height)));
    this.fire('loadedmetadata');
  }

  private goOn(): void {
    this.readyState = 4;
    this.isWaiting = this.isFrozen = false;
    this.missingTime = Number.POSITIVE_INFINITY;
    // A seek ends only here, once its target has enough media, and its events come before
    // "canplay".
    if (this.seeking) {
      this.seeking = false;
      this.fire('timeupdate');
      this.fire('seeked');
    }
    if (!this.hasLoadedData) this.fire('loadeddata');
    this.hasLoadedData = true;
    this.fire('canplay');
    if (!this.paused) this.fire('playing');
  }

  private showPicture(): void {
    // Until the element is ready again after a seek, the old picture stays.
    if (this.readyState < 2) return;
    const shown = this.source!.sourceBuffers.map(({ frames }) => frames.findShown(this.position));
    // Groups of height 0 are sound. Without sound at this position, the last number is kept.
    this.heardSegment = shown.find((group) => group?.height === 0)?.segment ?? this.heardSegment;
    const picture = shown.find((group) => group?.height);
    if (!picture) return;
    const { height, segment } = picture;
    this.shownSegment = segment;
    this.setHeight(height);
  }

  /** What the viewer would see from now on, for as long as the buffered media lasts: a picture for each tenth of a second. */
  listNextPictures(): { height: number; segment: number }[] {
    const frames = this.source?.sourceBuffers.find(({ parser }) => parser.height)?.frames;
    // With 3 s ahead at rate 2, there are 15 pictures, 0.2 s of media apart. Those that fall into
    // a gap are dropped, so the list may be shorter.
    const count = frames ? Math.floor((10 * this.getSecondsAhead()) / this.rate) : 0;
    return Array.from({ length: count }, (_, i) => frames!.findShown(this.position + (this.rate * i) / 10)!).filter(
      Boolean,
    );
  }

  private setHeight(height: number): void {
    if (height === this.videoHeight) return;
    this.videoHeight = height;
    // Assumes 16:9: a height of 720 gives 1280, and 480 gives 853.
    this.videoWidth = Math.round((height * 16) / 9);
    this.fire('resize');
  }
}
