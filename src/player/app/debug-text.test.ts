/*
 * Checks that the debug text covers the main and the presenting player, and leaves out tokens and
 * facts about the viewer.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { PlayerTypes } from '../../base/values/player-numbers';
import { buildDebugText } from './debug-text';
import { FakeApplication } from './fake-application';

let application: FakeApplication;

afterEach(() => {
  application.dispose();
  vi.restoreAllMocks();
});

test('the copied text tells of both players, but gives nobody away', () => {
  application = new FakeApplication({ user_age: '30', user_gender: 'f' });
  const { loading, players } = application;
  const secrets = { oauth_token: 'secret1', vss_credentials_token: 'secret2', vvt: 'secret3', tst: 'secret4' };
  loading.loadVideoFromVars({ video_id: 'a', ...secrets });
  // A second player must be presenting, or its data wouldn't be merged in under the prefix `ad_`.
  players.setPresentingPlayer(PlayerTypes.Ad);
  loading.loadVideoFromVars({ video_id: 'b', ...secrets }, PlayerTypes.Ad);
  const text = buildDebugText(application, true);
  // `0sz` appears because the media element has no area in the test's document.
  expect(JSON.parse(text)).toMatchObject({ debug_videoId: 'a', ad_debug_videoId: 'b', cgr: true, '0sz': true });
  expect(text).not.toMatch(/secret|f30/);
  expect(JSON.parse(buildDebugText(application))).not.toHaveProperty('vct');
});
