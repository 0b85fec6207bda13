import { expect, test, vi } from 'vitest';
import { clearGlobalTopics, publishGlobalTopicSync } from '../../base/events/global-topics';
import { setStoredValue } from '../../base/storage/stored-values';
import { AppStates } from '../../base/values/player-numbers';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { sharedState } from './client/shared-state';
import type { DivanixConnection } from './connection/divanix-connection';
import { FakeConnection } from './connection/fake-connection';
import { RemoteModule } from './remote-module';

test('a video that has failed here while the screen played another one is tried again when the viewer returns', () => {
  vi.useFakeTimers();
  setStoredValue('zv-remote-local-screens', [{ name: 'TV', screenId: 'a', divanixToken: 't' }], 1000);
  const connection = new FakeConnection();
  Object.assign(sharedState, {
    initialized_: true,
    currentScreenId_: 'a',
    connection_: connection as unknown as DivanixConnection,
  });
  const application = new FakeApplication();
  application.loading.loadVideoFromVars({ video_id: 'v' });
  const module = new RemoteModule(new PlayerModuleApi(application));
  application.slots.remote = module;
  module.create();
  connection.report({ videoId: 'other' });
  const { states } = application.players.mainPlayer;
  application.players.mainPlayer.recovery.setPlayerError('net.retryexhausted');
  expect([module.loaded, states.state.isError(), application.takeRaised('onError')]).toEqual([true, true, []]);

  sharedState.connection_ = null;
  publishGlobalTopicSync('zv-remote-connection-change', false);
  expect([states.state.isError(), application.states.appState]).toEqual([false, AppStates.Cued]);
  module.dispose();
  application.dispose();
  clearGlobalTopics();
  vi.useRealTimers();
  vi.restoreAllMocks();
});
