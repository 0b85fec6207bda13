/*
 * Sets player states on a fake application and moves a fake clock to see when the spinner appears.
 * The limit of 500 ms is checked from both sides, along with what cancels a wait: playback,
 * another module that shows the waiting, and an error.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { PlayerState, StateFlag } from '../../player/state/player-state';
import { LoadingSpinner } from './loading-spinner';

const { Buffering, Playing, Seeking } = StateFlag;

let application: FakeApplication;
let spinner: LoadingSpinner;

beforeEach(() => {
  vi.useFakeTimers();
  application = new FakeApplication();
  spinner = new LoadingSpinner(new PlayerModuleApi(application));
});

afterEach(() => {
  spinner.dispose();
  application.dispose();
  vi.useRealTimers();
});

function setState(state: PlayerState): void {
  application.players.mainPlayer.states.setPlayerState(state);
}

/** Sets the player's state. Returns whether the spinner is visible after this time. */
function waitFor(flags: number, ms: number): boolean {
  setState(new PlayerState(flags));
  vi.advanceTimersByTime(ms);
  return spinner.visible;
}

test('only long waits show the spinner, and it goes with them', () => {
  expect(waitFor(Playing | Buffering, 400)).toBe(false);
  // Playback ends the first wait of 400 ms. If its timer kept running, the spinner would appear
  // during these 600 ms.
  expect(waitFor(Playing, 600)).toBe(false);
  // The new wait starts from zero, so 499 ms aren't enough and one more completes the 500.
  expect(waitFor(Playing | Seeking, 499)).toBe(false);
  vi.advanceTimersByTime(1);
  expect(spinner.visible).toBe(true);
  expect(waitFor(Playing, 0)).toBe(false);
});

test('a module that shows the waiting itself leaves only seeks to the spinner', () => {
  // The spinner reads just `loaded` from this module, so a bare object will do.
  application.slots.vesko = { loaded: true } as never;
  expect(waitFor(Playing | Buffering, 600)).toBe(false);
  expect(waitFor(Playing | Seeking, 600)).toBe(true);
});

test('an error takes the spinner and its advice away', () => {
  const advice = spinner.element.querySelector<HTMLElement>('.zvp-spinner-message')!;
  waitFor(Playing | Buffering, 600);
  application.events.raiseInternalEvent('playbackstalledatstart');
  expect([spinner.visible, advice.style.display]).toEqual([true, 'block']);
  // The state also has the flag Buffering, which alone would count as waiting. The error must
  // outweigh it.
  setState(new PlayerState(StateFlag.Error | Buffering, { errorCode: 'x', message: '', subreason: '' }));
  // Longer than the spinner's patience, so a timer that was still pending would show up here.
  vi.advanceTimersByTime(600);
  expect([spinner.visible, advice.style.display]).toEqual([false, 'none']);
});
