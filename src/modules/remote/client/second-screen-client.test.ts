/*
 * Runs `SecondScreenClient` against a fake channel server and a mocked cast platform, while
 * storage, shared state and global topics are the real ones. Before each test the stored and
 * shared values are cleared and a client is built; the test then stores what an earlier page would
 * have left, and only after that calls `initialize`, which reads it. Results are read back through
 * the client, `sharedState` and the recorded connection changes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { clearGlobalTopics, publishGlobalTopicSync, subscribeGlobalTopic } from '../../../base/events/global-topics';
import { getRemoteSessionScreenId, setStoredValue } from '../../../base/storage/stored-values';
import { FakeChannelServer } from '../channel/fake-channel-server';
import { ConnectReason } from '../connection/divanix-connection';
import { RemoteScreen } from '../screens/remote-screen';
import { addDebugLogHandler, getDebugLogHandlers } from './debug-log';
import { type CastBridge, SecondScreenClient } from './second-screen-client';
import { sharedState } from './shared-state';

const screens = ['a', 'b'].map((screenId) => ({ name: `TV ${screenId}`, screenId, divanixToken: `t-${screenId}` }));
const launchParams = { videoIds: ['v'], videoId: 'v', index: 0, currentTime: 4 };
/**
 * Each mock keeps the signature of its bridge function, so recorded arguments such as the `onDone`
 * callback stay typed and can be called.
 */
let cast: { [Name in keyof CastBridge]: ReturnType<typeof vi.fn<CastBridge[Name]>> };
let client: SecondScreenClient;
let changes: boolean[];

beforeEach(() => {
  vi.useFakeTimers();
  new FakeChannelServer();
  localStorage.clear();
  sessionStorage.clear();
  // Clients hold this very object, so its keys are deleted instead of replacing it. A leftover
  // `initialized_` would make the next `initialize` return before it subscribes to topics or
  // resumes a session.
  for (const key of Object.keys(sharedState)) delete sharedState[key as keyof typeof sharedState];
  setStoredValue('zv-remote-local-screens', screens, 1000);
  changes = [];
  subscribeGlobalTopic('zv-remote-connection-change', (isConnected) => changes.push(isConnected));
  cast = {
    initializeCast: vi.fn(),
    isCastInstalled: vi.fn(() => false),
    getCastReceiverName: vi.fn(),
    clearCurrentReceiver: vi.fn(),
    setConnectedScreenStatus: vi.fn(),
    stopCastSession: vi.fn(),
  };
  client = new SecondScreenClient(cast);
});

afterEach(() => {
  // The connection lives in `sharedState`, so this also ends one that another client of the test
  // has made.
  client.stopConnection();
  client.dispose();
  clearGlobalTopics();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const connectTo = (id: string) => client.connectToScreen(client.findScreen(id)!, ConnectReason.ChosenByUser);

test('one connection at a time; a second script adopts what the first has made', () => {
  client.initialize(true);
  const waiting = vi.fn();
  // `initialize` creates this list. The next `setConnection` empties it and calls each callback
  // once.
  sharedState.deferredProxies_!.push(waiting);
  connectTo('a');
  expect([waiting.mock.calls, changes]).toEqual([[[client.getConnection()]], [true]]);
  const second = new SecondScreenClient(cast);
  // The screen service and `initialized_` are already shared, so this call neither sets up the
  // cast platform nor subscribes again.
  second.initialize(true);
  expect(cast.initializeCast).toHaveBeenCalledTimes(1);
  expect([second.hasConnection(), second.getCurrentReceiver()]).toEqual([true, { key: 'a', name: 'TV a' }]);
  second.stopConnection();
  expect([client.hasConnection(), client.getCurrentReceiver(), changes]).toEqual([false, null, [true, false]]);
  // The first client's player is removed.
  client.dispose();
  // The disposed client's topic subscription still handles this and connects; `second` sees the
  // result through the shared state.
  publishGlobalTopicSync('zv-remote-cast2-session-change', new RemoteScreen(screens[1]));
  expect(second.getCurrentReceiver()?.key).toBe('b');
  second.dispose();
});

test('when the cast platform fails late, the page takes its devices off the list', () => {
  client.initialize(true);
  const onChange = vi.fn();
  subscribeGlobalTopic('zv-remote-receiver-availability-change', onChange);
  // Argument 2 is `onDone`; false stands for a platform that isn't ready.
  cast.initializeCast.mock.calls[0][2](false);
  expect(onChange).toHaveBeenCalledOnce();
});

test('a later page of the tab goes back to its screen', () => {
  setStoredValue('zv-remote-session-screen-id', 'b');
  client.initialize(true);
  expect(client.getCurrentReceiver()).toEqual({ key: 'b', name: 'TV b' });
  // `connectToScreen` sets no token itself, but hands the connection the same record that
  // `sharedState` holds.
  expect(sharedState.channelParams_).toMatchObject({ name: 'Desktop', app: 'zuvio-desktop', divanixIdToken: 't-b' });
});

// The page's video is `v`. In the first case the last page also had `v`, so the screen keeps
// `other` and no connect data are sent. In the second, `w` matches neither check, so
// `launchParams` are sent.
test.each([
  ['keeps a video that somebody else has chosen', 'v', 'other', true],
  ['gets the video of another page', 'w', 'w', false],
  ['gets a video if it plays none', 'v', '', false],
])('after a reload, the screen %s', (_case, lastPageVideo, screenVideo, isKept) => {
  setStoredValue('zv-remote-session-screen-id', 'b');
  setStoredValue('zv-remote-session-video-id', screenVideo);
  setStoredValue('zv-remote-session-page-video-id', lastPageVideo);
  const lines: string[] = [];
  addDebugLogHandler((line) => lines.push(line));
  client.initialize(true, launchParams);
  // Emptying the shared array in place removes the handler, so nothing logged during teardown
  // reaches `lines`.
  getDebugLogHandlers().length = 0;
  expect(client.isConnectedFor('b', 'v')).toBe(true);
  expect(lines.join('').includes('Connecting without params')).toBe(isKept);
});

test('what another player of the tab has begun is left to it', () => {
  setStoredValue('zv-remote-online-screen-ids', 'b', 60);
  const frame = document.body.appendChild(document.createElement('iframe'));
  // The frame claims the slot without a suffix, so `adoptSession` finds no session to continue
  // although screen `b` is stored.
  Object.assign(frame.contentWindow!, { zv: { qrx: { remote: { sessionSlot_: '' } } } });
  setStoredValue('zv-remote-session-screen-id', 'b');
  client.initialize(true);
  frame.remove();
  expect([client.hasConnection(), client.getCurrentReceiver()]).toEqual([false, null]);
  expect([client.getScreenReceivers().length, getRemoteSessionScreenId()]).toEqual([1, 'b']);
});

const here = location.href;

// Slot `#2` holds screen `a`, the other one `b`. A list that starts with `here` marks the player's
// own session, so the first case gives `a`. In the second, `here` is only a later entry, which
// rules that session out. In the third, `here` is absent, so the session is open and gives `b`.
test.each([
  ['its own after a reload', { '': ['other', here], '#2': [here, 'other'] }, 'a'],
  ['none after a reload that had none', { '': ['other', here], '#2': ['third'] }, undefined],
  ['that of a page which is gone', { '': ['other'] }, 'b'],
])('of the tab’s sessions a player goes on with %s', (_case, players, screenId) => {
  setStoredValue('zv-remote-session-screen-id', 'b');
  setStoredValue('zv-remote-session-screen-id#2', 'a');
  for (const [slot, addresses] of Object.entries(players)) {
    setStoredValue(`zv-remote-session-players${slot}`, addresses);
  }
  client.initialize(true);
  expect(client.getCurrentReceiver()?.key).toBe(screenId);
});

test('a device picked in the cast platform takes over, with the video and without ending its own session', () => {
  client.initialize(true);
  connectTo('a');
  // Must follow `connectTo`, because `setConnection` clears the connect data.
  client.setConnectData(launchParams);
  publishGlobalTopicSync('zv-remote-cast2-session-change', new RemoteScreen(screens[1]));
  expect([client.getCurrentScreen()?.id, changes]).toEqual(['b', [true, false, true]]);
  expect(client.getConnection()!.getPlayerContextData().videoId).toBe('v');
  expect(cast.stopCastSession).not.toHaveBeenCalled();
  publishGlobalTopicSync('zv-remote-cast2-session-change', null);
  expect(client.hasConnection()).toBe(false);
});
