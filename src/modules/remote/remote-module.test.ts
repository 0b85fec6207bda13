/*
 * Runs the module in fake players on a fake connection, to check which player takes the screen and
 * how a video returns to the page. The shared state holds a connection before each test, so a new
 * module takes the screen over without a choice by the viewer. To end or replace the connection, a
 * test changes `connection_` first and publishes the topic after that, because the module looks
 * the connection up when the topic arrives.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { clearGlobalTopics, publishGlobalTopicSync } from '../../base/events/global-topics';
import { setStoredValue } from '../../base/storage/stored-values';
import { AppStates } from '../../base/values/player-numbers';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { CAST_RECEIVER_KEY } from './client/second-screen-client';
import { sharedState } from './client/shared-state';
import { type DivanixConnection, ProxyState } from './connection/divanix-connection';
import { FakeConnection } from './connection/fake-connection';
import { RemoteModule } from './remote-module';

const applications: FakeApplication[] = [];
let connection: FakeConnection;

beforeEach(() => {
  vi.useFakeTimers();
  setStoredValue('zv-remote-local-screens', [{ name: 'TV', screenId: 'a', divanixToken: 't' }], 1000);
  connection = new FakeConnection();
  Object.assign(sharedState, {
    initialized_: true,
    currentScreenId_: 'a',
    connection_: connection as unknown as DivanixConnection,
  });
});
afterEach(() => {
  // `splice(0)` empties the list while it hands out the players. Disposing each module also
  // removes it from the page-wide set, where it could otherwise still hold the screen in the next
  // test.
  for (const application of applications.splice(0)) {
    application.slots.remote?.dispose();
    application.dispose();
  }
  clearGlobalTopics();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function createPlayer(videoId: string): { application: FakeApplication; module: RemoteModule } {
  const application = new FakeApplication();
  applications.push(application);
  application.loading.loadVideoFromVars({ video_id: videoId });
  const module = new RemoteModule(new PlayerModuleApi(application));
  application.slots.remote = module;
  module.create();
  return { application, module };
}

test('a video that has failed here while the screen played another one is tried again when the viewer returns', () => {
  const { application, module } = createPlayer('v');
  // With another video on the screen there is no return time for `v`. Only the error makes the
  // module fall back to the video's start and cue it again.
  connection.report({ videoId: 'other' });
  const { states } = application.players.mainPlayer;
  application.players.mainPlayer.recovery.setPlayerError('net.retryexhausted');
  expect([module.loaded, states.state.isError(), application.takeRaised('onError')]).toEqual([true, true, []]);

  sharedState.connection_ = null;
  publishGlobalTopicSync('zv-remote-connection-change', false);
  expect([states.state.isError(), application.states.appState]).toEqual([false, AppStates.Cued]);
});

test.each([
  ['plays here', AppStates.Started, []],
  ['waits for the viewer if it was paused meanwhile', AppStates.Cued, ['control_pause']],
  ['plays here if it was paused and played meanwhile', AppStates.Started, ['control_pause', 'control_play']],
])('a video that was loaded while the screen was gone for good %s', (_, appState, commands) => {
  const { application, module } = createPlayer('v');
  connection.publish('proxyStateChange', ProxyState.Reconnecting);
  // The screen can't be sent `w` while the proxy is reconnecting. When the connection ends, the
  // module therefore loads the video here, or only cues it if the last command was a pause.
  application.loading.loadVideoFromVars({ video_id: 'w', start: '7' });
  for (const command of commands) module.sendControlCommand(command);
  sharedState.connection_ = null;
  publishGlobalTopicSync('zv-remote-connection-change', false);
  expect(application.states.appState).toBe(appState);
  expect(application.players.getMainVideoData()).toMatchObject({ videoId: 'w', startSeconds: 7 });
});

test("a player whose module loads late leaves the screen to the page's other player", () => {
  const players = ['v', 'w'].map(createPlayer);
  // The first module stores `v` as the session's video when it loads. The second finds the screen
  // in use by a player that was opened with that video, so it doesn't connect.
  expect(players.map(({ module }) => module.loaded)).toEqual([true, false]);
  expect(sharedState.connection_).toBe(connection);
});

test("a device from the cast platform's list is for the player where the viewer has opened the list", () => {
  sharedState.connection_ = null;
  const players = ['v', 'v'].map(createPlayer);
  // Opening the list moves the first module behind the second in the set, and only the last module
  // reacts to the topic below.
  players[0].module.applyOption('currentReceiver', { key: CAST_RECEIVER_KEY, name: 'Cast...' });
  sharedState.connection_ = connection as unknown as DivanixConnection;
  publishGlobalTopicSync('zv-remote-auto-connect', CAST_RECEIVER_KEY);
  expect(players.map(({ module }) => module.loaded)).toEqual([true, false]);
});
