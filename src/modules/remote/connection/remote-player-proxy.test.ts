import { expect, test } from 'vitest';
import { EventPublisher } from '../../../base/events/event-publisher';
import type { PlatformMedia, PlatformSession } from '../cast/cast-platform';
import { type ConnectionEvents, type DivanixConnection, ProxyState } from './divanix-connection';
import { RemotePlayerContext, type RemotePlayerContextData, RemotePlayerState } from './remote-player-context';
import { RemotePlayerProxy } from './remote-player-proxy';

class FakeConnection extends EventPublisher<ConnectionEvents> {
  sent: [command: string, params?: unknown][] = [];
  context = new RemotePlayerContext({ videoId: 'v', playerState: RemotePlayerState.Playing });

  constructor(private readonly state = ProxyState.Connected) {
    super();
  }

  getProxyState = () => this.state;
  getPlayerContextData = () => this.context.serialize();
  setPlayerContextData = (data: RemotePlayerContextData) => this.context.reset(data);
  sendMessage = (command: string, params?: unknown) => this.sent.push([command, ...(params ? [params] : [])] as never);
}

const makeProxy = (connection: FakeConnection, session?: PlatformSession) =>
  new RemotePlayerProxy(connection as unknown as DivanixConnection, true, session);

test('commands wait for the connection, in order, and the screen is followed until it is gone', () => {
  const connection = new FakeConnection(ProxyState.Connecting);
  const proxy = makeProxy(connection);
  const changes: ProxyState[][] = [];
  proxy.subscribe('proxyStateChange', (...change) => changes.push(change));
  proxy.pause();
  for (let i = 0; i < 60; i++) proxy.seekTo(i);
  expect(connection.sent).toEqual([]);
  const { Connecting, Connected, Reconnecting, Gone } = ProxyState;
  for (const state of [Connected, Reconnecting, Reconnecting, Connecting])
    connection.publish('proxyStateChange', state);
  expect(connection.sent).toHaveLength(50);
  expect(connection.sent.slice(0, 2)).toEqual([['pause'], ['seekTo', { newTime: 0 }]]);
  proxy.play();
  connection.publish('proxyStateChange', Gone);
  expect(connection.sent).toHaveLength(50);
  expect(changes).toEqual([
    [Connecting, Connected],
    [Connected, Reconnecting],
    [Reconnecting, Reconnecting],
    [Reconnecting, Gone],
  ]);
});

test('a command counts before the screen confirms it', () => {
  const connection = new FakeConnection();
  const proxy = makeProxy(connection);
  proxy.setVolume(40, false);
  proxy.setVolume(10, true);
  expect(connection.sent).toEqual([
    ['setVolume', { volume: 40, muted: false }],
    ['setVolume', { volume: 10, muted: true, delta: -30 }],
  ]);
  proxy.pause();
  expect(proxy.getContext().values).toMatchObject({ volume: 10, playerState: RemotePlayerState.Paused });
  connection.context.update({ playerState: RemotePlayerState.Refused });
  proxy.seekTo(9);
  expect(proxy.getContext().values).toMatchObject({ playerTime: 9, playerState: RemotePlayerState.Refused });
});

test('what the cast platform fails to do goes through the pairing server', () => {
  const connection = new FakeConnection();
  const media = {
    addUpdateListener() {},
    removeUpdateListener() {},
    seek: (_time, _resumes, _onSuccess, onError) => onError({ code: 'session_error' }),
    play: (onSuccess) => onSuccess(),
  } as Partial<PlatformMedia> as PlatformMedia;
  const session = { media: [media], addUpdateListener() {}, addMediaListener() {} };
  const proxy = makeProxy(connection, session as unknown as PlatformSession);
  proxy.play();
  proxy.seekTo(12);
  expect(connection.sent).toEqual([['seekTo', { newTime: 12 }]]);
});
