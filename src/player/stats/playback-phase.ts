import { type PlayerState, StateFlag } from '../state/player-state';

/**
 * N not started, PL playing, PA paused, B buffering, PB paused while buffering, S seeking, SU suspended, EN ended,
 * ER error.
 */
export type PhaseLetter = 'N' | 'PL' | 'PA' | 'B' | 'PB' | 'S' | 'SU' | 'EN' | 'ER';

/** The phase for each state number of the public API. */
export const QOE_STATE_LETTERS: Readonly<Record<string, PhaseLetter>> = {
  '-1': 'N',
  '0': 'EN',
  '1': 'PL',
  '2': 'PA',
  '3': 'B',
  '5': 'N',
};

/** `isSuspendedByTv`: the TV shows another application, so the player isn't really buffering. */
export function getQoeStateLetter(state: PlayerState, isSuspendedByTv: boolean): PhaseLetter {
  if (state.isError()) return 'ER';
  if (state.hasStateFlag(StateFlag.Suspended)) return 'SU';
  if (state.hasStateFlag(StateFlag.Seeking | StateFlag.SeekPending)) return 'S';
  const letter = QOE_STATE_LETTERS[state.toApiPlayerState()];
  if (letter !== 'B') return letter;
  if (isSuspendedByTv) return 'SU';
  return state.hasStateFlag(StateFlag.Paused) ? 'PB' : 'B';
}

/** Seconds of waiting that raise an alert, unless the video has played for longer than the next constant says. */
const ALERT_REBUFFER_SECONDS = 10;
const ALERT_PLAYING_SECONDS = 180;

/** Adds up how long the video has played, and how long it has stopped in between to buffer. Times are in seconds. */
export class RebufferWatch {
  private playingSeconds = 0;
  private rebufferSeconds = 0;
  /** Whether the video has stopped to buffer. Buffering before the start doesn't count. */
  private isRebuffering = false;
  private alerted = false;

  /**
   * Called when the phase `letter` has ended after `duration`. Returns true if this causes an alert, which happens only
   * once.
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
