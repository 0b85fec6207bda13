/*
 * Feeds the line a faked player type and progress, raises the events it listens to, and reads back
 * its visibility and scale.
 */
import { expect, test, vi } from 'vitest';
import { PlayerTypes } from '../../base/values/player-numbers';
import { PlayerModuleApi } from '../../player/api/module-api';
import type { ProgressState } from '../../player/api/progress-state';
import { FakeApplication } from '../../player/app/fake-application';
import { PlayerState, PlayerStateChange } from '../../player/state/player-state';
import { PersistentAdProgressBar } from './ad-progress-line';

test('the line shows how much of an ad is over, and only then', () => {
  const application = new FakeApplication();
  const api = new PlayerModuleApi(application);
  const line = new PersistentAdProgressBar(api);
  const { style } = line.namedElements['zvp-ad-persistent-progress-bar'];
  const present = (type: number, progress: object) => {
    vi.spyOn(api, 'getPresentingPlayerType').mockReturnValue(type);
    vi.spyOn(api, 'getProgressState').mockReturnValue({ ...progress } as ProgressState);
    // One state serves as both old and new, since the line takes the event only as a signal to ask
    // for the player type again.
    const state = new PlayerState();
    application.events.raiseInternalEvent('presentingplayerstatechange', new PlayerStateChange(state, state));
    application.events.raiseInternalEvent('progresssync');
    return [line.visible, style.transform];
  };
  expect(line.visible).toBe(false);
  // An empty range has no fraction, so the fallback 0 is expected.
  expect(present(PlayerTypes.Ad, { seekableStart: 0, seekableEnd: 0, current: 0 })).toEqual([true, 'scaleX(0)']);
  expect(present(PlayerTypes.Ad, { seekableStart: 0, seekableEnd: 20, current: 5 })).toEqual([true, 'scaleX(0.25)']);
  // The line is hidden before 'progresssync' arrives, so the empty progress is never drawn.
  expect(present(PlayerTypes.Main, {})[0]).toBe(false);
  line.dispose();
  application.dispose();
});
