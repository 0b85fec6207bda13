import { Disposable } from '../../base/events/disposable';
import { clearGuardedTimeout, setGuardedInterval, type TimerHandle } from '../../base/timing/timers';
import type { PlaybackStatsContext } from './stats-context';

/**
 * One stretch of continuous watching. `startTime` and `endTime` are positions in seconds, and -1 until the segment is
 * closed.
 */
export interface WatchTimeSegment {
  startTime: number;
  endTime: number;
  /** Language of the visible captions, or "-". */
  captionLanguage: string;
  playbackRate: number;
  visibilityState: number;
  audioTrackId: string;
  connectionType: number;
  /** 1 while the host page has blacked out the player. */
  blackout: 0 | 1;
  volume: number;
  muted: boolean;
}

/** Returns a new, open segment with the current values of the playback. */
export function snapshotWatchTimeSegment(context: PlaybackStatsContext): WatchTimeSegment {
  const { config, sources } = context;
  const { cc, volume, mos } = sources.getStatsOptions();
  const audioTrackId = sources.getAudioTrack()?.id;
  return {
    startTime: -1,
    endTime: -1,
    captionLanguage: cc || '-',
    playbackRate: sources.getPlaybackRate(),
    visibilityState: sources.getVisibilityNumber(),
    audioTrackId: audioTrackId && audioTrackId !== 'und' ? audioTrackId : '',
    connectionType: context.getConnectionType(),
    blackout: config.blackout ? 1 : 0,
    volume: volume ?? 0,
    muted: Boolean(mos),
  };
}

export function isEmptySegment({ startTime, endTime }: WatchTimeSegment): boolean {
  return startTime === endTime;
}

const UPDATE_INTERVAL = 100;
/** Seconds. If the position doesn't change for this long, playback stands still. */
const STILL_SECONDS = 0.5;
/** Seconds. If the position runs further ahead of the clock than this, the viewer must have jumped there. */
const JUMP_SECONDS = 2;
/** The same during a seek. The event of its end may come late, when the video has been playing for a moment. */
const SEEK_JUMP_SECONDS = 0.5;
/**
 * Seconds between a change of the volume and the end of the segment. This delay makes a drag of the slider end only one
 * segment.
 */
const VOLUME_SECONDS = 2;
/** Seconds. A playback that starts before this position counts as starting at the beginning. */
const START_SECONDS = 5;

/** Divides what the viewer watches into segments. */
export class WatchTimeTracker extends Disposable {
  /** The position at the last update, in seconds. */
  position = 0;
  private segmentStart = 0;
  private current: WatchTimeSegment;
  /** Segments that are closed, but haven't been reported yet. */
  private finished: WatchTimeSegment[] = [];
  private watchedSeconds = 0;
  private lastUpdate = Number.NaN;
  private lastVolume: number;
  private lastMuted: boolean;
  /**
   * When the volume changed, in seconds of the statistics clock. -1 if no change is waiting to end the current segment.
   */
  private volumeChangeTime = -1;
  private updateInterval: TimerHandle | undefined;
  private isPlaying = false;
  /** `JUMP_SECONDS`, `SEEK_JUMP_SECONDS` or, if each change of the position counts as a jump, -Infinity. */
  private jumpSeconds = JUMP_SECONDS;
  /** Whether the regular updates have stopped, because playback is paused or has ended. */
  private isResting = false;

  constructor(private readonly context: PlaybackStatsContext) {
    super();
    this.current = snapshotWatchTimeSegment(context);
    this.lastVolume = this.current.volume;
    this.lastMuted = this.current.muted;
  }

  /** Starts to record what is watched. */
  start(): void {
    this.startUpdates();
    this.lastUpdate = this.context.getStatsClockTime();
    this.current = snapshotWatchTimeSegment(this.context);
  }

  private startUpdates(): void {
    clearGuardedTimeout(this.updateInterval);
    this.isResting = false;
    this.updateInterval = setGuardedInterval(() => this.followPlayback(), UPDATE_INTERVAL);
  }

  private followPlayback(): void {
    if (!this.updateWatchTime() || this.isPlaying) return;
    this.isResting = true;
    clearGuardedTimeout(this.updateInterval);
  }

  setPlaying(isPlaying: boolean): void {
    this.isPlaying = isPlaying;
    if (!isPlaying || !this.isResting) return;
    const restPosition = this.position;
    this.updateWatchTime();
    // The updates stop during a pause. If the position has moved only a little since then, the video has been playing,
    // and this time counts as watched. A larger step is a seek.
    const played = this.position - restPosition;
    if (played > 0 && played < STILL_SECONDS) this.segmentStart = restPosition;
    this.startUpdates();
  }

  /**
   * Called at each change of the state, so that no seek counts as watched time. With `isDragging`, the position only
   * follows the slider, in steps of any size.
   */
  setSeeking(isSeeking: boolean, isDragging: boolean): void {
    const wasSeeking = this.jumpSeconds < JUMP_SECONDS;
    if (isSeeking && !wasSeeking) this.jumpSeconds = isDragging ? Number.NEGATIVE_INFINITY : SEEK_JUMP_SECONDS;
    if (isSeeking || wasSeeking) this.updateWatchTime();
    if (isDragging) this.jumpSeconds = Number.NEGATIVE_INFINITY;
    else this.jumpSeconds = isSeeking ? SEEK_JUMP_SECONDS : JUMP_SECONDS;
  }

  /** Makes the watched time begin at the current position. */
  alignToPosition(): void {
    this.position = this.context.sources.getCurrentTime() || 0;
    this.lastUpdate = this.context.getStatsClockTime();
    const startsAtBeginning = this.segmentStart === 0 && this.position < START_SECONDS;
    if (!startsAtBeginning && this.position > this.segmentStart + JUMP_SECONDS) this.segmentStart = this.position;
  }

  /** Called when the player has corrected the time of a live stream. The correction doesn't count as watched time. */
  correctPosition(): void {
    this.cutWatchTimeSegment();
    this.position = this.segmentStart = this.context.sources.getCurrentTime() || 0;
  }

  /** Updates the watched time. Returns whether the playback stands still. */
  updateWatchTime(): boolean {
    const position = this.context.sources.getCurrentTime() || 0;
    const time = this.context.getStatsClockTime();
    const isStill = this.isResting || this.isPositionStill(position, time);
    if (position === this.position && !isStill) return false;

    const isJump = position < this.position || position - this.position > time - this.lastUpdate + this.jumpSeconds;
    if (isStill || isJump || this.hasSoundChanged(time)) {
      this.cutWatchTimeSegment();
      this.segmentStart = position;
    }
    this.lastUpdate = time;
    this.position = position;
    return isStill;
  }

  isPositionStill(position: number, time: number): boolean {
    return position === this.position && time - this.lastUpdate > STILL_SECONDS;
  }

  /** Ends the current segment at the last position and opens a new one there. */
  cutWatchTimeSegment(): void {
    const closed = { ...this.current, startTime: this.segmentStart, endTime: this.position };
    const last = this.finished[this.finished.length - 1];
    if (last && isEmptySegment(last)) this.finished[this.finished.length - 1] = closed;
    else if (!last || !isEmptySegment(closed)) this.finished.push(closed);
    this.watchedSeconds += this.position - this.segmentStart;
    this.current = snapshotWatchTimeSegment(this.context);
    this.segmentStart = this.position;
  }

  /** Ends the current segment if it was watched at another speed or with another audio track than the current ones. */
  followSettings(): void {
    const { playbackRate, audioTrackId } = snapshotWatchTimeSegment(this.context);
    const isSame = playbackRate === this.current.playbackRate && audioTrackId === this.current.audioTrackId;
    if (!isSame) this.cutWatchTimeSegment();
  }

  /** Returns the segments that haven't been reported yet. There is always at least one, which may be empty. */
  takeWatchTimeSegments(): WatchTimeSegment[] {
    if (!this.finished.length || this.position !== this.segmentStart) this.cutWatchTimeSegment();
    const segments = this.finished;
    this.finished = [];
    return segments;
  }

  getTotalWatchedSeconds(): number {
    if (this.isResting) return this.watchedSeconds;
    return this.watchedSeconds + this.context.sources.getCurrentTime() - this.segmentStart;
  }

  /** Whether a change of the sound ends the segment. Muting ends it at once, another volume after a short while. */
  private hasSoundChanged(time: number): boolean {
    const { volume = 0, mos } = this.context.sources.getStatsOptions();
    const muted = Boolean(mos);
    if (muted !== this.lastMuted) {
      this.lastMuted = muted;
      return true;
    }
    if (volume !== this.lastVolume && this.volumeChangeTime < 0) {
      this.lastVolume = volume;
      this.volumeChangeTime = time;
    }
    if (this.volumeChangeTime < 0 || time <= this.volumeChangeTime + VOLUME_SECONDS) return false;
    this.volumeChangeTime = -1;
    this.lastVolume = volume;
    return true;
  }

  protected override releaseResources(): void {
    clearGuardedTimeout(this.updateInterval);
    super.releaseResources();
  }
}
