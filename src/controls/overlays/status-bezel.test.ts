/*
 * Checks when the badge for player commands appears and vanishes, and which label it carries for
 * screen readers. Each test gets a new application and bezel, and fake timers let it step through
 * the hidden gap and the flash to the millisecond.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setMessages } from '../../base/page/message-table';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { PlayerState, StateFlag } from '../../player/state/player-state';
import { defaultMessages } from '../../player/view/messages';
import { StatusBezel } from './status-bezel';

let application: FakeApplication;
let bezel: StatusBezel;

beforeEach(() => {
  vi.useFakeTimers();
  // The expected labels are made from these messages.
  setMessages(defaultMessages);
  application = new FakeApplication();
  bezel = new StatusBezel(new PlayerModuleApi(application));
});

afterEach(() => {
  bezel.dispose();
  application.dispose();
  vi.useRealTimers();
});

test('each command flashes for half a second, also during the flash of the last one', () => {
  bezel.flashVolumeBezel(50, false);
  vi.advanceTimersByTime(100);
  expect(bezel.visible).toBe(true);
  bezel.flashVolumeBezel(55, false);
  // The badge is hidden for a moment, because that restarts its animation.
  expect(bezel.visible).toBe(false);
  // The gap of 10 ms and the flash of 500 ms end after 510 ms. The first flash would have ended
  // 410 ms after the second command, so a badge that is still visible here proves that the old
  // timer was stopped.
  vi.advanceTimersByTime(509);
  expect(bezel.visible).toBe(true);
  vi.advanceTimersByTime(1);
  expect(bezel.visible).toBe(false);
});

// The calls are wrapped in functions because `bezel` gets its value only in `beforeEach`, after
// this table is built. A label of null means that nothing was flashed.
test.each<[name: string, flash: () => void, label: string | null]>([
  ['a volume', () => bezel.flashVolumeBezel(40.7, false), '40% volume'],
  ['no volume', () => bezel.flashVolumeBezel(0, true), 'muted'],
  ['a speed', () => bezel.flashSpeedBezel(1.25, false), 'Speed is 1.25'],
  ['a pause', () => bezel.flashPlayPauseBezel(false), 'Pause'],
  ['play before the start', () => bezel.flashPlayPauseBezel(true), null],
])('%s is told as %s', (_name, flash, label) => {
  flash();
  expect(bezel.element.getAttribute('aria-label')).toBe(label);
});

test('play and pause of a live video without a past', () => {
  const { mainPlayer } = application.players;
  // Replaces the state, since play isn't flashed while the player is unstarted.
  mainPlayer.states.setPlayerState(new PlayerState(StateFlag.Paused));
  mainPlayer.videoData.isLivePlayback = true;
  const labels = [true, false].map((isPlay) => {
    bezel.flashPlayPauseBezel(isPlay);
    return bezel.element.getAttribute('aria-label');
  });
  expect(labels).toEqual(['Play', 'Stop live playback']);
});
