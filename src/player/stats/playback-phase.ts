import { type PlayerState, StateFlag } from '../state/player-state';

/**
 * Phases of a playback in the quality report: N not started, PL playing, PA paused, B buffering, PB paused while
 * buffering, S seeking, SU suspended, EN ended, ER error.
 */
export type PhaseLetter = 'N' | 'PL' | 'PA' | 'B' | 'PB' | 'S' | 'SU' | 'EN' | 'ER';

/** The phase for each state number that host pages get. */
export const QOE_STATE_LETTERS: Readonly<Record<string, PhaseLetter>> = {
  '-1': 'N',
  '0': 'EN',
  '1': 'PL',
  '2': 'PA',
  '3': 'B',
  '5': 'N',
};

/**
 * Returns the phase of the playback. `isSuspendedByTv` tells that the TV shows another application: a buffering player
 * then counts as suspended.
 */
export function getQoeStateLetter(state: PlayerState, isSuspendedByTv: boolean): PhaseLetter {
  if (state.isError()) return 'ER';
  if (state.hasStateFlag(StateFlag.Suspended)) return 'SU';
  if (state.hasStateFlag(StateFlag.Seeking | StateFlag.SeekPending)) return 'S';
  const letter = QOE_STATE_LETTERS[state.toApiPlayerState()];
  if (letter !== 'B') return letter;
  if (isSuspendedByTv) return 'SU';
  return state.hasStateFlag(StateFlag.Paused) ? 'PB' : 'B';
}

/**
 * An alert is raised if the video has waited for this many seconds in all, before it has played for
 * `ALERT_PLAYING_SECONDS`.
 */
const ALERT_REBUFFER_SECONDS = 10;
const ALERT_PLAYING_SECONDS = 180;

/**
 * Adds up how long the video has played, and how long it has stopped in between to wait for media. Times are in
 * seconds.
 */
export class RebufferWatch {
  private playingSeconds = 0;
  private rebufferSeconds = 0;
  /** Whether the video has stopped to wait for media. Waiting before the start doesn't count. */
  private isRebuffering = false;
  private alerted = false;

  /**
   * Called when the phase `letter` has ended after `duration`, and `next` begins. Returns true if the video has waited
   * for too long, but only the first time.
   */
  changePhase(letter: PhaseLetter, next: PhaseLetter, duration: number): boolean {
    if (letter === 'PL') {
      this.playingSeconds += duration;
    } else if (letter === 'B' && this.isRebuffering) {
      this.isRebuffering = false;
      this.rebufferSeconds += duration;
    }
    if (next === 'B' && (letter === 'PL' || letter === 'PB')) this.isRebuffering = true;
    const isAlert =
      !this.alerted && this.rebufferSeconds >= ALERT_REBUFFER_SECONDS && this.playingSeconds <= ALERT_PLAYING_SECONDS;
    if (isAlert) this.alerted = true;
    return isAlert;
  }
}
