import { StateFlag } from '../state/player-state';

/** Seconds. A position that is closer to the end of the media than this counts as the end. */
export const END_TOLERANCE = 1.1;

/** What the media element and the stall detector report when an event fires. */
export interface ElementCondition {
  /** Whether the element has ended, or is about to end. */
  readonly isAtEnd: boolean;
  readonly isEnded: boolean;
  readonly isPaused: boolean;
  readonly isSeeking: boolean;
  /** Whether the element has a source and has begun to load it. */
  readonly hasMedia: boolean;
  /** Whether the element has failed with an error code. */
  readonly hasError: boolean;
  /** Whether the position has moved on only a little since the last check, as in normal playback. */
  readonly isNearLast: boolean;
  /** Checks the position, and returns whether playback stands still. */
  isStalled(): boolean;
}

export interface TransitionSwitches {
  /** Whether other events than "ended" can end playback, too. Some elements stop without firing "ended". */
  readonly endsOnWaiting: boolean;
  readonly buffersOnlyWhilePlaying: boolean;
  readonly settlesWhileSeeking: boolean;
}

type Transition = (flags: number, element: ElementCondition, switches: TransitionSwitches) => number;

const { Buffering, Ended, Paused, Playing, Seeking, SeekPending, Unstarted } = StateFlag;
const { Error: Failed, PausedForSeek, PausedByPage } = StateFlag;

const isPlaying = (flags: number) => Boolean(flags & Playing) && !(flags & (Unstarted | Ended));

const transitions: Readonly<Record<string, Transition>> = {
  error: (flags, element) => (element.hasError ? flags | Failed : flags),
  // Ignores the event if the element isn't paused any more: events fire late, and the player may have called `play`
  // since.
  pause: (flags, { isPaused }) => {
    if (flags & PausedForSeek) return flags & ~PausedForSeek || Unstarted;
    if (!isPaused || flags & (SeekPending | Ended | Paused)) return flags;
    return isPlaying(flags) ? Paused | (flags & Buffering) : Paused;
  },
  playing: (flags, element) => {
    if (element.isPaused) return flags;
    const playing = (flags | Playing) & ~(Paused | PausedByPage);
    // Some browsers fire "playing" before the seek has ended. The player shows itself as buffering until then.
    if (element.isSeeking) return playing | Buffering;
    const settled = element.isNearLast ? playing & ~Buffering : playing;
    return flags & Buffering && element.isStalled() ? settled | Buffering : settled;
  },
  seeking: (flags, _element, { buffersOnlyWhilePlaying }) => {
    const isBuffering = !buffersOnlyWhilePlaying || isPlaying(flags);
    return (flags | Seeking | (isBuffering ? Buffering : 0)) & ~Ended;
  },
  seeked: (flags) => flags & ~Seeking,
  waiting: (flags, element) => {
    element.isStalled();
    return element.isPaused || flags & Ended ? flags : flags | Buffering;
  },
  timeupdate: (flags, element, { settlesWhileSeeking }) => {
    const isRunning = isPlaying(flags) || (settlesWhileSeeking && flags & Seeking);
    const isStalled = element.isStalled();
    if (!isRunning) return flags;
    return (element.isNearLast ? Playing : flags) | (isStalled ? Buffering : 0);
  },
};

/** Whether the event can mean that playback has ended. */
function isEndingEvent(type: string, element: ElementCondition, { endsOnWaiting }: TransitionSwitches): boolean {
  if (type === 'ended') return true;
  if (!endsOnWaiting) return false;
  return type === 'waiting' || (type === 'timeupdate' && !element.isPaused && !element.isNearLast);
}

/** Returns the state flags after an event of the media element. If the state is an error, no event changes it. */
export function getFlagsAfterEvent(
  type: string,
  flags: number,
  element: ElementCondition,
  switches: TransitionSwitches,
): number {
  if (flags & Failed) return flags;
  if (flags & Unstarted && (type === 'ended' || type === 'pause')) return flags;
  const hasEnded = (type === 'pause' && element.isEnded) || (element.isAtEnd && isEndingEvent(type, element, switches));
  if (hasEnded) return element.hasMedia ? Ended | Paused | Playing : flags;
  return transitions[type]?.(flags, element, switches) ?? flags;
}
