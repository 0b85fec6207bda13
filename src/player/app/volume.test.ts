/*
 * Checks how the volume that the viewer or host sets, the stored volume and the media element's
 * own sound are kept in step. Changes go both ways: `setVolumeState` acts on the element, and
 * changes made to the element come back into `volume.state`. The element announces its changes
 * asynchronously, so those tests poll or wait for the event.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getStoredValue, removeStoredValue } from '../../base/storage/stored-values';
import { FakeApplication } from './fake-application';

let application: FakeApplication;

// A stored volume outlives the application, so one left by an earlier test would affect the next.
beforeEach(() => removeStoredValue('zv-player-volume'));

afterEach(() => {
  application.dispose();
  vi.restoreAllMocks();
});

test("the viewer's volume is kept, and loud videos play softer", () => {
  application = new FakeApplication();
  const { elements, loading, volume } = application;
  loading.loadVideoFromVars({ video_id: 'a', relative_loudness: '20' });
  volume.setVolumeState({ volume: 57.8, muted: false }, true);
  expect(getStoredValue('zv-player-volume')).toEqual({ volume: 57, muted: false });
  // A loudness of 20 decibels too much is a factor of 10 ** (-20 / 20) = 0.1, so the element gets
  // 0.578 * 0.1 = 0.0578.
  expect(elements.mediaElement!.getVolume()).toBeCloseTo(0.0578);
  // The player calls this for each new video.
  volume.applyMuteOverride();
  // The host hears the exact volume, though the stored one is rounded down, and hears it once:
  // applying the override again changes nothing.
  expect(application.takeRaised('onVolumeChange')).toEqual([[{ volume: 57.8, muted: false }]]);
});

test('a blacked-out player and a muted video stay silent whatever the host sets', () => {
  application = new FakeApplication({ mute: '1' });
  const { config, elements, loading, volume } = application;
  const isMuted = () => elements.mediaElement!.isMuted();
  config.blackout = true;
  volume.applyMuteOverride();
  expect(isMuted()).toBe(true);
  config.blackout = false;
  volume.setVolumeState({ volume: 50, muted: false }, true);
  volume.applyMuteOverride();
  expect(isMuted()).toBe(false);
  // If the page starts the player muted, the viewer's later changes aren't stored.
  expect(getStoredValue('zv-player-volume')).toBeNull();
  expect(application.takeRaised('onVolumeChange')[0]).toEqual([{ volume: 50, muted: false, unstorable: true }]);

  loading.loadVideoFromVars({ video_id: 'a', infringe: '1' });
  elements.mediaElement!.setMuted(true);
  // The host asks for sound, but for this video the element has to stay muted.
  volume.setVolumeState({ volume: 50, muted: false });
  expect(isMuted()).toBe(true);
});

test('where the element owns the volume, the player follows it', async () => {
  application = new FakeApplication({ use_media_volume: '1' });
  application.elements.mediaElement!.setVolume(0.456);
  // The element's 0.456 becomes 45, rounded down to a whole percentage.
  await expect.poll(() => application.takeRaised('onVolumeChange')).toEqual([[{ volume: 45, muted: false }]]);
  expect(application.volume.state.volume).toBe(45);
});

test('what others do to the sound and the speed of the element is kept, also for the next video', async () => {
  application = new FakeApplication();
  const { elements, loading, players, volume } = application;
  loading.loadVideoFromVars({ video_id: 'a', relative_loudness: '20' });
  volume.setVolumeState({ volume: 100, muted: false });
  const element = elements.mediaElement!.getElement();
  element.muted = true;
  await expect.poll(() => volume.state).toEqual({ volume: 100, muted: true });
  // The loudness factor of 0.1 is taken out again: 0.05 / 0.1 = 0.5, so the state has to show 50
  // and not 5.
  element.volume = 0.05;
  element.playbackRate = 1.5;
  await expect.poll(() => [volume.state, players.mainPlayer.playbackRate]).toEqual([{ volume: 50, muted: true }, 1.5]);
  volume.applyMuteOverride();
  expect(element.muted).toBe(true);
  // A fade by the player itself isn't taken for a new volume.
  volume.applyVolumeToElement(0.5);
  // Waits until the element has announced the fade. Checked earlier, the volume would be unchanged
  // in any case.
  await new Promise((resolve) => element.addEventListener('volumechange', resolve, { once: true }));
  expect(volume.state.volume).toBe(50);
});
