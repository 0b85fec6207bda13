import type { PlayerErrorInfo } from './playback-error';

export enum StateFlag {
  /** Playback waits for media. */
  Buffering = 1,
  Ended = 2,
  Paused = 4,
  /** Playback was requested and not paused since; stays set while buffering and after the end. */
  Playing = 8,
  Seeking = 16,
  /** A seek was decided on but not yet applied to the media element. */
  SeekPending = 32,
  Unstarted = 64,
  Error = 128,
  /** The player paused the element itself because a seek began while playing. */
  PausedForSeek = 256,
  /** A begun playback without a media element, or one that was made inactive before its end. */
  Suspended = 512,
  /** The page or the browser paused playback, or refused to start it. */
  PausedByPage = 1024,
}

/** The condition of one playback. Never changes: each transition gives another state, or the same where refused. */
export class PlayerState {
  readonly flags: number;

  /** Only an error state carries error info. */
  constructor(
    flags = 0,
    readonly errorInfo: PlayerErrorInfo | null = null,
  ) {
    this.flags = flags || StateFlag.Unstarted;
  }

  /** Refuses an error without info, and a state that is ended and seeking at once. */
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

  /** A flag that is both added and removed ends up cleared. */
  updateStateFlags(added: number, removed: number): PlayerState {
    return this.nextPlayerState((this.flags | added) & ~removed);
  }

  /** True when any flag of the mask is set. */
  hasStateFlag(mask: number): boolean {
    return (this.flags & mask) !== 0;
  }

  /** Error infos are compared as records: a second error is news, even with the same texts. */
  isSameState(other: PlayerState): boolean {
    return this.flags === other.flags && this.errorInfo === other.errorInfo;
  }

  isPlaying(): boolean {
    return this.hasStateFlag(StateFlag.Playing) && !this.hasStateFlag(StateFlag.Unstarted | StateFlag.Ended);
  }

  isError(): boolean {
    return this.hasStateFlag(StateFlag.Error);
  }

  /** The end of a video is no pause. */
  isPausedByViewer(): boolean {
    return this.hasStateFlag(StateFlag.Paused) && !this.hasStateFlag(StateFlag.Playing);
  }

  /** What the viewer takes for playing: the play button shows "pause". */
  isEffectivelyPlaying(): boolean {
    return this.hasStateFlag(StateFlag.Playing) && !this.hasStateFlag(StateFlag.Ended | StateFlag.PausedByPage);
  }

  isNotStarted(): boolean {
    return this.hasStateFlag(StateFlag.Unstarted) && !this.hasStateFlag(StateFlag.Playing | StateFlag.Paused);
  }

  isBuffering(): boolean {
    return this.hasStateFlag(StateFlag.Buffering) && !this.hasStateFlag(StateFlag.Ended);
  }

  /** The place where playback goes on doesn't show yet. */
  isAwaitingPicture(): boolean {
    return this.isBuffering() || this.hasStateFlag(StateFlag.Seeking | StateFlag.SeekPending);
  }

  /** The number that host pages see: -1 unstarted or error, 0 ended, 1 playing, 2 paused, 3 buffering. */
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

  /** 1 when the change set the flag, -1 when it cleared it, else 0. */
  getStateFlagChange(flag: number): -1 | 0 | 1 {
    const isSet = this.state.hasStateFlag(flag);
    if (isSet === this.previous.hasStateFlag(flag)) return 0;
    return isSet ? 1 : -1;
  }
}
