import { type PlayerState, StateFlag } from '../state/player-state';

/**
 * N not started, PL playing, PA paused, B buffering, PB paused while buffering, S seeking, SU suspended, EN ended,
 * ER error.
 */
export type PhaseLetter = 'N' | 'PL' | 'PA' | 'B' | 'PB' | 'S' | 'SU' | 'EN' | 'ER';

/** Letters of the public state numbers. */
export const QOE_STATE_LETTERS: Readonly<Record<string, PhaseLetter>> = {
  '-1': 'N',
  '0': 'EN',
  '1': 'PL',
  '2': 'PA',
  '3': 'B',
  '5': 'N',
};

/** `isSuspendedByTv`: a TV shows another application, so that nobody waits for the buffer. */
export function getQoeStateLetter(state: PlayerState, isSuspendedByTv: boolean): PhaseLetter {
  if (state.isError()) return 'ER';
  if (state.hasStateFlag(StateFlag.Suspended)) return 'SU';
  if (state.hasStateFlag(StateFlag.Seeking | StateFlag.SeekPending)) return 'S';
  const letter = QOE_STATE_LETTERS[state.toApiPlayerState()];
  if (letter !== 'B') return letter;
  if (isSuspendedByTv) return 'SU';
  return state.hasStateFlag(StateFlag.Paused) ? 'PB' : 'B';
}

/** This much waiting is an alert, if it came within this much playing. */
const ALERT_REBUFFER_SECONDS = 10;
const ALERT_PLAYING_SECONDS = 180;

/** Adds up how long the viewer watched and how long the playback stood still in between. Times are seconds. */
export class RebufferWatch {
  private playingSeconds = 0;
  private rebufferSeconds = 0;
  /** Only waiting that interrupts playing counts, not the wait for the start. */
  private isRebuffering = false;
  private alerted = false;

  /** The phase `letter` ended after `duration`. Answers true when that makes an alert, at most once. */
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
