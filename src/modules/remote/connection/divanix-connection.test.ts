/*
 * Drives a real connection against a fake channel server with fake timers, and checks what the
 * connection publishes, stores and sends. Most tests start with `connect`, which opens the
 * channel, reports the screen as present and lets it play a video. They then act as the screen
 * with `server.tell`, let time pass, and read the context or the list of states. Random numbers
 * are fixed, so that delays can be given to the millisecond. Session storage is cleared before
 * each test, because a stored session would otherwise be resumed by the next one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getRemoteSessionScreenId, getStoredValue } from '../../../base/storage/stored-values';
import { type ChannelRequest, FakeChannelServer } from '../channel/fake-channel-server';
import { addDebugLogHandler, getDebugLogHandlers } from '../client/debug-log';
import { getStoredChannelSession } from '../client/stored-session';
import { PairingServerApi } from '../screens/pairing-server-api';
import { RemoteScreen } from '../screens/remote-screen';
import { ConnectReason, DisconnectReason, DivanixConnection, ProxyState } from './divanix-connection';

const tv = JSON.stringify([{ id: 'tv', name: 'TV', type: 'DIVANIX_SCREEN' }]);
let server: FakeChannelServer;
let connection: DivanixConnection;
let states: ProxyState[];

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(Math, 'random').mockReturnValue(0);
  sessionStorage.clear();
  server = new FakeChannelServer();
  connection = makeConnection();
  states = [];
  // Collects only the changes that are published. The state from before the first change isn't in
  // the list.
  connection.subscribe('proxyStateChange', (state) => states.push(state));
});

afterEach(() => {
  connection.dispose();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

function makeConnection(): DivanixConnection {
  const params = { device: 'REMOTE_CONTROL', id: 'me', name: 'Desktop', app: 'app', qrxVersion: 3 } as const;
  return new DivanixConnection(new PairingServerApi(), new RemoteScreen({ id: '0123' }), { ...params });
}

/**
 * With launch parameters, the screen is asked to start a video, which may then come too late to be
 * wanted.
 */
const lateVideo = { videoIds: ['v'], videoId: 'v', index: 0 };

/**
 * The screen reports the numbers as text, as it does in the other messages.
 */
function connect(): void {
  connection.connect(ConnectReason.ChosenByUser);
  server.open();
  server.tell('divanixStatus', { devices: tv });
  server.tell('nowPlaying', { videoId: 'v', currentIndex: '2', currentTime: '12.8', state: '1', duration: '60.5' });
}

test('follows the screen, and leaves its traces for the next page of the tab', () => {
  connect();
  vi.advanceTimersByTime(2500);
  expect(states).toEqual([ProxyState.Connected]);
  // The time is read as a whole number, so 12.8 counts as 12, and 2.5 seconds of playing make
  // 14.5. The duration keeps its fraction.
  expect(connection.context.getCurrentTime()).toBe(14.5);
  expect(connection.getPlayerContextData()).toMatchObject({ videoId: 'v', index: 2, playerState: 1, duration: 60.5 });
  expect([getRemoteSessionScreenId(), getStoredValue('zv-remote-session-video-id')]).toEqual(['0123', 'v']);
});

// Each case sends one message after the video v has started, and names only the values that
// matter. Numbers that can't be read get a default: the state becomes -1, the time 0 and the
// volume -1. A subtitle track counts only if it belongs to the current video.
test.each([
  ['onStateChange', { state: 'abc', currentTime: 'x' }, { playerState: -1, playerTime: 0 }],
  ['onStateChange', { state: '1', liveIngestionTime: '5' }, { liveIngestionTime: 5 }],
  ['onAdStateChange', { adState: '2', currentTime: '3' }, { playerState: 1084, playerTime: 3 }],
  ['onAdStateChange', { adState: '7' }, { playerState: 1085 }],
  ['onVolumeChanged', { volume: '40', muted: 'true' }, { volume: 40, muted: true }],
  ['onVolumeChanged', { muted: 'true' }, { volume: -1, muted: true }],
  ['onSubtitlesTrackChanged', { videoId: 'v', languageCode: 'de' }, { trackData: { languageCode: 'de' } }],
  ['onSubtitlesTrackChanged', { videoId: 'other', languageCode: 'de' }, { trackData: null }],
  ['onHasPreviousNextChanged', { hasPrevious: 'false', hasNext: 'true' }, { hasPrevious: false, hasNext: true }],
  ['playlistModified', { video_id: 'w', listId: 'L' }, { videoId: 'w', listId: 'L', playerState: -1, duration: 0 }],
])('%s %j', (action, params, expected) => {
  connect();
  server.tell(action, params as Record<string, string>);
  expect(connection.getPlayerContextData()).toMatchObject(expected);
});

test('a refused video stays refused until another one comes', () => {
  connect();
  server.tell('onStateChange', { state: '-1000' });
  // Neither this state nor that of an ad may hide the refusal.
  server.tell('onStateChange', { state: '-1' });
  server.tell('onAdStateChange', { adState: '1' });
  expect(connection.getPlayerContextData().playerState).toBe(-1000);
  // The same state -1 is accepted now, because it comes with another video.
  server.tell('nowPlaying', { videoId: 'w', state: '-1' });
  expect(connection.getPlayerContextData().playerState).toBe(-1);
});

test('a video that plays again ends the countdown to the next one', () => {
  connect();
  const dismissed = vi.fn();
  connection.subscribe('autoplayDismissed', dismissed);
  server.tell('onStateChange', { state: '0' });
  server.tell('nowAutoplaying', { videoId: 'w', timeout: '10000' });
  server.tell('onStateChange', { state: '3' });
  // State 3 alone doesn't end the countdown; only state 1 does.
  expect(dismissed).not.toHaveBeenCalled();
  // The second report finds no countdown any more, so the event must not be published twice.
  for (const currentTime of ['0', '5']) server.tell('onStateChange', { state: '1', currentTime });
  expect(dismissed).toHaveBeenCalledTimes(1);
});

test('a video chosen here counts at once; a screen that keeps to another is asked', () => {
  connect();
  connection.setPlayerContextData({ ...connection.getPlayerContextData(), videoId: 'mine' });
  // The screen hasn't heard of the choice yet and still reports its old video. That report must
  // not undo the choice.
  server.tell('nowPlaying', { videoId: 'v', state: '1' });
  expect(connection.getPlayerContextData()).toMatchObject({ videoId: 'mine', playerState: -1 });
  server.acknowledge();
  // After five seconds without a confirmation, the screen is right: its video v is shown again,
  // and it is asked what it plays.
  vi.advanceTimersByTime(5001);
  expect(connection.getPlayerContextData().videoId).toBe('v');
  expect(FakeChannelServer.requests.some(({ body }) => body?.includes('getNowPlaying'))).toBe(true);

  connection.setPlayerContextData({ ...connection.getPlayerContextData(), videoId: 'mine' });
  // The first report is held back, the second confirms the choice, and from then on a third video
  // is accepted as usual.
  for (const videoId of ['v', 'mine', 'next']) server.tell('nowPlaying', { videoId, state: '1' });
  expect(connection.getPlayerContextData().videoId).toBe('next');
});

test('a repeated end belongs to the last video, not to the one that was just sent', () => {
  connect();
  const tellEnd = () => server.tell('onStateChange', { state: '0', currentTime: '60' });
  tellEnd();
  // The command goes first, then the expected result is set, as a caller would do it.
  connection.sendMessage('setPlaylist', { videoId: 'next' });
  connection.setPlayerContextData({ ...connection.getPlayerContextData(), videoId: 'next', playerState: -1 });
  // The same report as before the command. Taken for the new video, it would end that one before
  // it has started.
  tellEnd();
  expect(connection.getPlayerContextData()).toMatchObject({ videoId: 'next', playerState: -1 });
  server.tell('nowPlaying', { videoId: 'next', state: '1' });
  // Now that the screen has named the new video, the very same report is a real end.
  tellEnd();
  expect(connection.getPlayerContextData().playerState).toBe(0);
});

/**
 * The time in the report is that of the ad. It must not replace the time reached in the video.
 */
const ad: Report = ['onAdStateChange', { adState: '1', currentTime: '0' }];
type Report = [action: string, params: Record<string, string>];

// The number is the second at which another device should go on. An ad keeps the time from before
// it: 12, or 30 if the ad comes before the video has begun. A video that has ended starts again at
// 0, even though 60 is the last time reported. A start at 0 without an ad after it is taken as a
// real seek.
test.each<[string, Report[], number]>([
  ['during an ad', [ad], 12],
  [
    'during an ad before the video',
    [
      ['nowPlaying', { videoId: 'w', state: '-1', currentTime: '30' }],
      ['onStateChange', { state: '3', currentTime: '0' }],
      ad,
    ],
    30,
  ],
  ['after an ad', [ad, ['onStateChange', { state: '2', currentTime: '13' }]], 13],
  [
    'after the end',
    [
      ['onStateChange', { state: '0', currentTime: '60' }],
      ['onStateChange', { state: '-1', currentTime: '60' }],
    ],
    0,
  ],
  ['after the screen has sought to the start', [['onStateChange', { state: '3', currentTime: '0' }]], 0],
])('another device goes on in the video: %s', (_case, reports, time) => {
  connect();
  for (const report of reports) server.tell(...report);
  // Playing on would add two seconds here, but none of the expected times contain them.
  vi.advanceTimersByTime(2000);
  expect(connection.context.getReturnTime()).toBe(time);
});

// If the server answers but the screen stays silent, the time stays at 12, where the reports
// stopped. If the server can't be reached, the silence says nothing about the screen, and the time
// runs on: 12 + 30 = 42.
test.each([
  ['one that was unplugged has stopped', true, 12],
  ['one that this device cannot ask plays on', false, 42],
])('a screen reports nothing for half a minute: %s', (_case, isServerReached, time) => {
  connect();
  server.acknowledge();
  // Together a little more than 30 seconds. The steps leave room to answer the questions sent in
  // between.
  for (const delay of [20_001, 5000, 5000]) {
    vi.advanceTimersByTime(delay);
    if (isServerReached) server.acknowledge();
  }
  // The clock stands at 30.001 seconds, so the fraction is cut off before comparing.
  expect(Math.floor(connection.context.getReturnTime())).toBe(time);
  // A new report replaces the estimate in both cases.
  server.tell('onStateChange', { state: '1', currentTime: '50' });
  expect(connection.context.getReturnTime()).toBe(50);
});

test('a screen that is gone for a moment is kept, and asked what it plays', () => {
  connect();
  server.acknowledge();
  server.tell('divanixScreenDisconnected');
  // One millisecond less than the screen is given to come back.
  vi.advanceTimersByTime(3999);
  server.tell('divanixStatus', { devices: tv });
  server.acknowledge();
  // The screen may have changed its video while it was gone, so its state has to be asked for.
  expect(server.last.body).toContain('getNowPlaying');
  server.tell('divanixScreenDisconnected');
  // The second absence gets its full four seconds, and ends the connection.
  vi.advanceTimersByTime(4000);
  const { Connected, Reconnecting, Gone } = ProxyState;
  expect(states).toEqual([Connected, Reconnecting, Connected, Reconnecting, Gone]);
});

test.each([
  ['is stopped', () => {}, true],
  ['plays if the screen is chosen again', () => connection.connect(ConnectReason.ChosenByUser, lateVideo), false],
  [
    'plays if another device has connected',
    (old: ChannelRequest) => old.writeFrame([[8, ['remoteConnected', { device: '{}' }]]]),
    false,
  ],
])('a video that is no longer wanted when the screen starts it %s', (_, act, isStopped) => {
  // The screen never says that it is present, so nobody knows yet whether it will start the video.
  connection.connect(ConnectReason.ChosenByUser, lateVideo);
  server.open();
  connection.disconnect(DisconnectReason.Ended);
  // The next connection must not end this one, which may still have to stop the video.
  expect(getStoredChannelSession()).toBeNull();
  // Kept here, because the server's current channel may be another one after `act`.
  const { backChannel } = server;
  connection = makeConnection();
  act(backChannel);
  // The screen starts the video after all, and says so on the old channel. Only the withdrawal can
  // still hear it there.
  backChannel.writeFrame([[9, ['nowPlaying', { videoId: 'v', state: '3' }]]]);
  // Runs the timers that are due at once, without letting time pass.
  vi.advanceTimersByTime(0);
  expect(FakeChannelServer.requests.some(({ body }) => body?.includes('stopVideo'))).toBe(isStopped);
});

test('the server hears why a connection has ended whose video is no longer wanted, even if the page closes', () => {
  // Watches `fetch`, and keeps the request from leaving the test.
  const request = vi.spyOn(window, 'fetch').mockResolvedValue(new Response());
  connection.connect(ConnectReason.ChosenByUser, lateVideo);
  server.open();
  connection.disconnect(DisconnectReason.Ended);
  // The connection has already been disposed, so this event reaches only the withdrawal that holds
  // the channel.
  window.dispatchEvent(new PageTransitionEvent('pagehide'));
  // Exactly one request ends the channel. Its reason is 1, the value of `DisconnectReason.Ended`,
  // and not 2 for the closed page.
  expect(request.mock.calls.map(([url]) => String(url))).toEqual([expect.stringMatching(/[&?]ui=1&.*TYPE=terminate/)]);
});

test('waits 20 seconds for the screen, and ends when it goes', () => {
  connection.connect(ConnectReason.ChosenByUser);
  server.open();
  server.tell('divanixStatus', { devices: '[]' });
  // The empty device list doesn't end the wait. The screen may still appear in the last
  // millisecond.
  vi.advanceTimersByTime(19_999);
  expect(connection.getProxyState()).toBe(ProxyState.Connecting);
  server.tell('divanixStatus', { devices: tv });
  // The wait would have run out now, but the screen's arrival has stopped it.
  vi.advanceTimersByTime(1);
  expect(connection.getProxyState()).toBe(ProxyState.Connected);
  // The screen has named no video, so there is nothing to wait for, and the connection ends
  // without a pause.
  server.tell('divanixScreenDisconnected');
  expect([connection.getProxyState(), states.pop()]).toEqual([ProxyState.Gone, ProxyState.Gone]);
  // An ended connection also removes the screen id, so a later page doesn't return to it.
  expect(getRemoteSessionScreenId()).toBeNull();
});

test('a screen of an earlier page has less time: the video waits for it', () => {
  // Nothing answers here. A resumed connection gives up after 5 seconds instead of 20.
  connection.connect(ConnectReason.Resumed);
  vi.advanceTimersByTime(5000);
  expect(connection.getProxyState()).toBe(ProxyState.Gone);
});

test('a later page keeps trying to reach its screen, and asks one that comes late what it plays', () => {
  connection.connect(ConnectReason.Resumed);
  // The first attempt fails. A later page still counts as connecting, so no reconnecting state is
  // published.
  server.last.end(503);
  vi.advanceTimersByTime(1000);
  server.open();
  expect(connection.getProxyState()).toBe(ProxyState.Connecting);
  // The list without the screen marks it as late. When it comes after all, it is asked what it
  // plays.
  server.tell('divanixStatus', { devices: '[]' });
  server.tell('divanixStatus', { devices: tv });
  server.acknowledge();
  expect(server.last.body).toContain('getNowPlaying');
  expect(states).toEqual([ProxyState.Connected]);
});

test('comes back after a cut, unless the screen is gone by then', () => {
  connect();
  server.backChannel.end(503);
  // The next attempt is planned for 5 seconds later, an exact number because the random part is 0.
  expect([connection.getProxyState(), connection.getReconnectTimeout()]).toEqual([ProxyState.Reconnecting, 5000]);
  // If the page is loaded again now, it has to find the screen.
  expect(getRemoteSessionScreenId()).toBe('0123');
  // Doesn't wait for the planned attempt, but makes it now.
  connection.reconnect();
  server.open();
  server.tell('divanixStatus', { devices: tv });
  expect(states).toEqual([ProxyState.Connected, ProxyState.Reconnecting, ProxyState.Connected]);
  server.backChannel.end(503);
  connection.reconnect();
  server.open();
  // The channel is open again, but the screen doesn't report itself within 15 seconds.
  vi.advanceTimersByTime(15_000);
  expect(states.pop()).toBe(ProxyState.Gone);
});

test('ends with its page, but a later page of the tab may go on', () => {
  connect();
  // Neither event ends the connection: "beforeunload" also fires for downloads, and a persisted page may be shown
  // again.
  window.dispatchEvent(new Event('beforeunload'));
  window.dispatchEvent(new PageTransitionEvent('pagehide', { persisted: true }));
  expect(connection.getProxyState()).toBe(ProxyState.Connected);
  // This time the page won't come back, so the connection ends. The screen id stays for the tab's
  // next page.
  window.dispatchEvent(new PageTransitionEvent('pagehide'));
  expect([connection.getProxyState(), getRemoteSessionScreenId()]).toEqual([ProxyState.Gone, '0123']);
});

test('codes and keys of others stay out of the log', () => {
  const lines: string[] = [];
  addDebugLogHandler((line) => lines.push(line));
  connect();
  server.tell('requestAssistedSignIn', { authCode: 'SECRET1' });
  // The quote inside the key is escaped in the message. Hiding only the text up to the first quote
  // would leave the rest readable.
  server.tell('remoteConnected', { device: JSON.stringify({ name: 'Phone', localChannelEncryptionKey: 'SECRET"2' }) });
  // The handlers are shared, so this one would otherwise go on collecting lines of later tests.
  getDebugLogHandlers().length = 0;
  // Shows that the messages were logged at all. With an empty log, the next check would prove
  // nothing.
  expect(lines.join('')).toMatch(/requestAssistedSignIn(.|\n)*Phone/);
  expect(lines.join('')).not.toContain('SECRET');
});
