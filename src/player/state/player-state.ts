import type { PlayerErrorInfo } from './playback-error';

export enum StateFlag {
  /** Playback waits for media. */
  Buffering = 1,
  Ended = 2,
  Paused = 4,
  /**
   * Playback was requested, and hasn't been paused since. The flag stays set while playback waits for media, and after
   * the end.
   */
  Playing = 8,
  Seeking = 16,
  /** The target of a seek is known, but the media element hasn't been sent there yet. */
  SeekPending = 32,
  Unstarted = 64,
  Error = 128,
  /** The player paused the element itself because a seek began while playing. */
  PausedForSeek = 256,
  /** Playback has begun, but has no media element at the moment, or was made inactive. */
  Suspended = 512,
  /** The page or the browser paused playback, or refused to start it. */
  PausedByPage = 1024,
}

/**
 * The state of one playback, which never changes: each transition returns a new state, or the same one if it isn't
 * allowed.
 */
export class PlayerState {
  readonly flags: number;

  /** `errorInfo` is set only if the state is an error. */
  constructor(
    flags = 0,
    readonly errorInfo: PlayerErrorInfo | null = null,
  ) {
    this.flags = flags || StateFlag.Unstarted;
  }

  /**
   * Returns the state with these flags, or this state if they aren't allowed. A state can't be both ended and seeking,
   * and an error needs its `errorInfo`.
   */
  nextPlayerState(flags?: number, errorInfo: PlayerErrorInfo | null = null): PlayerState {
    if (flags === this.flags && errorInfo === this.errorInfo) return this;
    if (flags) {
      const isBareError = flags & StateFlag.Error && !errorInfo;
      const isEndedAndSeeking = flags & StateFlag.Ended && flags & StateFlag.Seeking;
      if (isBareError || isEndedAndSeeking) return this;
    }
    return new PlayerState(flags, errorInfo);
  }

  addStateFlags(flags: number): PlayerState {
    return this.nextPlayerState(this.flags | flags);
  }

  removeStateFlags(flags: number): PlayerState {
    return this.nextPlayerState(this.flags & ~flags);
  }

  /** Adds some flags and removes others. A flag that is in both masks is removed. */
  updateStateFlags(added: number, removed: number): PlayerState {
    return this.nextPlayerState((this.flags | added) & ~removed);
  }

  /** Returns true if any flag of the mask is set. */
  hasStateFlag(mask: number): boolean {
    return (this.flags & mask) !== 0;
  }

  /** Whether both states are the same. A second error counts as a new state, even if its texts are the same. */
  isSameState(other: PlayerState): boolean {
    return this.flags === other.flags && this.errorInfo === other.errorInfo;
  }

  isPlaying(): boolean {
    return this.hasStateFlag(StateFlag.Playing) && !this.hasStateFlag(StateFlag.Unstarted | StateFlag.Ended);
  }

  isError(): boolean {
    return this.hasStateFlag(StateFlag.Error);
  }

  /** Whether the viewer has paused the video. The end of a video doesn't count as a pause. */
  isPausedByViewer(): boolean {
    return this.hasStateFlag(StateFlag.Paused) && !this.hasStateFlag(StateFlag.Playing);
  }

  /** Whether the video plays in the eyes of the viewer, so that the play button shows "pause". */
  isEffectivelyPlaying(): boolean {
    return this.hasStateFlag(StateFlag.Playing) && !this.hasStateFlag(StateFlag.Ended | StateFlag.PausedByPage);
  }

  isNotStarted(): boolean {
    return this.hasStateFlag(StateFlag.Unstarted) && !this.hasStateFlag(StateFlag.Playing | StateFlag.Paused);
  }

  isBuffering(): boolean {
    return this.hasStateFlag(StateFlag.Buffering) && !this.hasStateFlag(StateFlag.Ended);
  }

  /** Whether the picture at the current position isn't shown yet. */
  isAwaitingPicture(): boolean {
    return this.isBuffering() || this.hasStateFlag(StateFlag.Seeking | StateFlag.SeekPending);
  }

  /** Returns the number that host pages get: -1 unstarted or error, 0 ended, 1 playing, 2 paused, 3 buffering. */
  toApiPlayerState(): number {
    if (this.isError()) return -1;
    if (this.hasStateFlag(StateFlag.Ended)) return 0;
    if (this.hasStateFlag(StateFlag.Unstarted)) return -1;
    if (this.hasStateFlag(StateFlag.Buffering) && !this.hasStateFlag(StateFlag.SeekPending)) return 3;
    if (this.hasStateFlag(StateFlag.Playing)) return 1;
    return this.hasStateFlag(StateFlag.Paused) ? 2 : -1;
  }
}

export class PlayerStateChange {
  constructor(
    readonly state: PlayerState,
    readonly previous: PlayerState,
  ) {}

  /** Returns 1 if the change has set the flag, -1 if it has cleared the flag, and 0 if the flag is as before. */
  getStateFlagChange(flag: number): -1 | 0 | 1 {
    const isSet = this.state.hasStateFlag(flag);
    if (isSet === this.previous.hasStateFlag(flag)) return 0;
    return isSet ? 1 : -1;
  }
}
