import { StateFlag } from '../state/player-state';

/** Seconds: a position this close to the duration counts as the end. */
export const END_TOLERANCE = 1.1;

/** What a media element and the stall detector say at the moment of an event. */
export interface ElementCondition {
  /** The element has ended, or stands within its last second. */
  readonly isAtEnd: boolean;
  readonly isEnded: boolean;
  readonly isPaused: boolean;
  readonly isSeeking: boolean;
  /** It still has a source that it works with. */
  readonly hasMedia: boolean;
  /** It failed in a way that has an error code. */
  readonly hasError: boolean;
  /** The position lies just after the last one. */
  readonly isNearLast: boolean;
  /** Takes a look at the position: playback stands still. */
  isStalled(): boolean;
}

export interface TransitionSwitches {
  /** Some elements stop at the end with another event than "ended". */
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
  // An element that was told otherwise meanwhile still tells that it was paused, played or waited.
  pause: (flags, { isPaused }) => {
    if (flags & PausedForSeek) return flags & ~PausedForSeek || Unstarted;
    if (!isPaused || flags & (SeekPending | Ended | Paused)) return flags;
    return isPlaying(flags) ? Paused | (flags & Buffering) : Paused;
  },
  playing: (flags, element) => {
    if (element.isPaused) return flags;
    const playing = (flags | Playing) & ~(Paused | PausedByPage);
    // Some browsers tell it before they get there.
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

/** Whether the event can mean that playback has come to its end. */
function isEndingEvent(type: string, element: ElementCondition, { endsOnWaiting }: TransitionSwitches): boolean {
  if (type === 'ended') return true;
  if (!endsOnWaiting) return false;
  return type === 'waiting' || (type === 'timeupdate' && !element.isPaused && !element.isNearLast);
}

/** The flags that an event of the media element leads to. An error state stays. */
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
