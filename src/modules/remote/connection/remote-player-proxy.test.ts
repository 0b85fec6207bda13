/*
 * Checks the proxy and the player context against the fake connection, with no network. The tests
 * publish connection states or set the context directly, then compare the recorded commands, the
 * published changes and the resulting values.
 */
import { expect, test, vi } from 'vitest';
import { ProxyState } from './divanix-connection';
import { FakeConnection } from './fake-connection';
import { RemotePlayerState } from './remote-player-context';

test('commands wait for the connection, in order, and the screen is followed until it is gone', () => {
  const connection = new FakeConnection(ProxyState.Connecting);
  const proxy = connection.makeProxy();
  const changes: ProxyState[][] = [];
  proxy.subscribe('proxyStateChange', (...change) => changes.push(change));
  proxy.pause();
  // With the pause, 61 calls arrive, but just 50 can wait. The pause and the seeks to 0 up to 48
  // stay, and the last 11 are dropped.
  for (let i = 0; i < 60; i++) proxy.seekTo(i);
  expect(connection.sent).toEqual([]);
  const { Connecting, Connected, Reconnecting, Gone } = ProxyState;
  // The repeated `Reconnecting` is published again, but `Connecting` is ignored after the start,
  // so four states give three changes.
  for (const state of [Connected, Reconnecting, Reconnecting, Connecting])
    connection.publish('proxyStateChange', state);
  expect(connection.sent).toHaveLength(50);
  expect(connection.sent.slice(0, 2)).toEqual([['pause'], ['seekTo', { newTime: 0 }]]);
  // The proxy is still reconnecting, so this call waits and is discarded when the connection is
  // gone.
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
  const proxy = connection.makeProxy();
  // The known volume is still -1, so no delta is sent. The next call knows 40 and sends 10 - 40 =
  // -30.
  proxy.setVolume(40, false);
  proxy.setVolume(10, true);
  expect(connection.sent).toEqual([
    ['setVolume', { volume: 40, muted: false }],
    ['setVolume', { volume: 10, muted: true, delta: -30 }],
  ]);
  proxy.pause();
  expect(proxy.getContext().values).toMatchObject({ volume: 10, playerState: RemotePlayerState.Paused });
  // The video is at 41 when the ad starts at its own second 2. Pausing the ad must keep 41 as the
  // return time.
  connection.context.setPlayerTime(41);
  connection.context.setPlayback(RemotePlayerState.AdPlaying, 2);
  proxy.pause();
  expect(proxy.getContext().getReturnTime()).toBe(41);
  connection.context.update({ playerState: RemotePlayerState.Refused });
  proxy.seekTo(9);
  expect(proxy.getContext().values).toMatchObject({ playerTime: 9, playerState: RemotePlayerState.Refused });
});

test('a screen plays on while this device sleeps', () => {
  // While a device sleeps, the page's own clock stops, but `Date` doesn't.
  vi.useFakeTimers({ toFake: ['Date'] });
  const { context } = new FakeConnection();
  context.update({ playerState: RemotePlayerState.Playing });
  context.setPlayerTime(10);
  // The position is worked out from `Date` when it is read: 10 + 60 = 70. Nothing has to tick
  // meanwhile.
  vi.setSystemTime(Date.now() + 60_000);
  expect(context.getCurrentTime()).toBe(70);
  vi.useRealTimers();
});
