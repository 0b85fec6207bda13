/*
 * Checks the transitions, public numbers and flag changes of `PlayerState` with raw flag sums,
 * such as 14 for ended, paused and playing (2 + 4 + 8). Refusals are compared by identity, since a
 * refused transition returns its own object.
 */
import { describe, expect, test } from 'vitest';
import type { PlayerErrorInfo } from './playback-error';
import { PlayerState, PlayerStateChange, StateFlag } from './player-state';

const errorInfo: PlayerErrorInfo = { errorCode: 'auth', message: 'No.', subreason: '' };
const errorState = new PlayerState(StateFlag.Error, errorInfo);

describe('transitions', () => {
  test('a refused or empty one gives the very same state', () => {
    const ended = new PlayerState(14);
    const seeking = new PlayerState(24);
    expect(ended.nextPlayerState(14)).toBe(ended);
    expect(ended.addStateFlags(StateFlag.Seeking)).toBe(ended);
    expect(seeking.addStateFlags(StateFlag.Ended)).toBe(seeking);
    expect(seeking.nextPlayerState(StateFlag.Error)).toBe(seeking);
    // Adding flags passes no `errorInfo`, so the result would be an error without info, which is
    // refused.
    expect(errorState.addStateFlags(StateFlag.Paused)).toBe(errorState);
  });

  test('only leaving the error drops its info', () => {
    expect(seekingTo(errorState)).toBe(errorState);
    expect(errorState.removeStateFlags(StateFlag.Error)).toEqual(new PlayerState());
    // Infos are compared by identity, so a copy with equal texts makes another state.
    expect(errorState.isSameState(new PlayerState(StateFlag.Error, { ...errorInfo }))).toBe(false);
  });

  test('a flag both added and removed is cleared, and no flag at all means unstarted', () => {
    // (8 | 8) & ~8 is 0, which the constructor turns into `Unstarted`.
    expect(new PlayerState(StateFlag.Playing).updateStateFlags(8, 8).flags).toBe(StateFlag.Unstarted);
  });

  function seekingTo(state: PlayerState): PlayerState {
    return state.updateStateFlags(StateFlag.SeekPending, StateFlag.Paused);
  }
});

// 41 is 1 + 8 + 32: the pending seek hides the buffering, so it gives 1 where 9 gives 3. In 130,
// the error wins over the end.
test.each([
  // flags, public number, isPlaying, isEffectivelyPlaying
  [14, 0, false, false],
  [9, 3, true, true],
  [41, 1, true, true],
  [33, -1, false, false],
  [5, 3, false, false],
  [72, -1, false, true],
  [1028, 2, false, false],
  [1032, 1, true, false],
  [130, -1, false, false],
])('flags %i are public state %i', (flags, apiState, isPlaying, isEffectivelyPlaying) => {
  const state = new PlayerState(flags, errorInfo);
  expect([state.toApiPlayerState(), state.isPlaying(), state.isEffectivelyPlaying()]).toEqual([
    apiState,
    isPlaying,
    isEffectivelyPlaying,
  ]);
});

test('a change tells which flags it set and cleared', () => {
  // The new state comes first. Against 12, 9 has gained 1 and lost 4; both have 8, and neither has
  // 2.
  const change = new PlayerStateChange(new PlayerState(9), new PlayerState(12));
  expect([1, 4, 8, 2].map((flag) => change.getStateFlagChange(flag))).toEqual([1, -1, 0, 0]);
});
