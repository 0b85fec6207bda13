import { afterEach, expect, test, vi } from 'vitest';
import { makeTestPlayer, type TestPlayer } from './test-player';

let made: TestPlayer;

afterEach(() => {
  made.player.dispose();
});

function startPlaying(): TestPlayer {
  made = makeTestPlayer();
  made.player.playback.playVideo();
  made.page.loadMetadata();
  made.page.raise('playing');
  made.page.playOn(20);
  return made;
}

test('a mobile page in the background gives its media up and goes on where it stood', () => {
  const { player, page } = startPlaying();
  Object.assign(player.config, { blocksBackgroundPlayback: true });
  const background = vi.spyOn(player, 'isPageBackground').mockReturnValue(true);
  player.background.onVisibilityChange();
  expect([page.video.src, player.states.state.flags]).toEqual(['', 4]);
  expect(player.seeking.getCurrentTime()).toBe(20);

  background.mockReturnValue(false);
  player.background.onVisibilityChange();
  expect(page.video.src).toContain('videoplayback');
  page.set({ currentTime: 0 });
  page.loadMetadata();
  expect([page.video.currentTime, player.states.state.flags]).toEqual([20, 4]);
});

test('a subscriber that fails keeps nobody from hearing of later changes', () => {
  const { player } = startPlaying();
  const told: number[] = [];
  player.subscribe('statechange', ({ state }) => {
    if (state.flags === 4) throw new Error('broken');
    told.push(state.flags);
  });
  expect(() => player.playback.pauseVideo()).toThrow('broken');
  player.playback.endPlayback();
  expect(told).toEqual([14]);
});
