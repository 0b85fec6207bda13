/*
 * Runs a proxy against a fake platform session and a fake connection, to show which of the two
 * ways a command takes. The fakes record platform commands in `mediaCalls` and keep the update
 * listeners, so a test can play the platform's part by calling them. Messages for the pairing
 * server end up in `connection.sent`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setPageGlobal } from '../../../base/page/page-globals';
import type { CastError, PlatformMedia, PlatformSession } from '../cast/cast-platform';
import { FakeConnection } from './fake-connection';
import type { RemotePlayerProxy } from './remote-player-proxy';

type Listener = (isAlive: boolean) => void;

/** The error that the platform reports for the next commands, or null if they succeed. */
let error: CastError | null;
let mediaCalls: unknown[][];
let onMedia: Listener;
let onSession: Listener;
let connection: FakeConnection;
let proxy: RemotePlayerProxy;

const makeCommand =
  (name: string) =>
  (...args: unknown[]) => {
    // The last two arguments are the callbacks. Cutting them off leaves only the real arguments to
    // be recorded.
    const [onSuccess, onError] = args.splice(-2) as [() => void, (error: CastError) => void];
    mediaCalls.push([name, ...args]);
    if (error) onError(error);
    else onSuccess();
  };

const media = {
  contentId: 'w',
  customData: { playerState: 1 },
  getEstimatedTime: () => 30,
  addUpdateListener: (listener: Listener) => {
    onMedia = listener;
  },
  removeUpdateListener: vi.fn(),
  ...Object.fromEntries(['play', 'pause', 'seek', 'stop'].map((name) => [name, makeCommand(name)])),
} as unknown as PlatformMedia;

const session = {
  sessionId: 'session',
  media: [media],
  receiver: { volume: { level: 0.254, muted: false } },
  addUpdateListener: (listener: Listener) => {
    onSession = listener;
  },
  removeUpdateListener: vi.fn(),
  // Does nothing, because the media is already in the session's list when the proxy attaches to
  // it.
  addMediaListener() {},
  removeMediaListener: vi.fn(),
  setReceiverVolumeLevel: makeCommand('level'),
  setReceiverMuted: makeCommand('muted'),
} as unknown as PlatformSession;

beforeEach(() => {
  error = null;
  mediaCalls = [];
  setPageGlobal('brisa', { cast: { ErrorCode: { TIMEOUT: 'timeout' } } });
  connection = new FakeConnection();
  proxy = connection.makeProxy(session);
});

afterEach(() => {
  proxy.dispose();
  setPageGlobal('brisa', undefined);
});

test('commands and volume go through the platform, which also tells what plays', () => {
  expect(proxy.getContext().values).toMatchObject({ videoId: 'w', playerState: 1, playerTime: 30 });
  proxy.pause();
  proxy.seekTo(12);
  proxy.setVolume(40.4, false);
  // The volume is the same as in the call before, so only the muting is sent.
  proxy.setVolume(40.4, true);
  expect(mediaCalls).toEqual([['pause'], ['seek', 12, false], ['level', 0.4], ['muted', true]]);
  // The session's level of 0.254 is read as a volume of 25, and replaces the 40 that was set here.
  onSession(true);
  expect(proxy.getContext().values).toMatchObject({ volume: 25, muted: false });
  expect(connection.sent).toEqual([]);
});

test('what the platform fails to do goes through the pairing server, unless it may still arrive', () => {
  error = { code: 'timeout' };
  proxy.play();
  // Unlike a timeout, this error means that the command won't arrive, so it is sent again the
  // other way.
  error = { code: 'session_error' };
  proxy.seekTo(12);
  expect(connection.sent).toEqual([['seekTo', { newTime: 12 }]]);
});

test('once the media or the session has ended, everything goes through the pairing server', () => {
  // Only the media is gone. The session still takes the volume, while the stop has to go to the
  // server.
  onMedia(false);
  proxy.stop();
  proxy.setVolume(40, false);
  onSession(false);
  proxy.setVolume(50, false);
  expect(mediaCalls).toEqual([['level', 0.4]]);
  // The delta is the step from the last volume: 50 - 40 = 10.
  expect(connection.sent).toEqual([['stopVideo'], ['setVolume', { volume: 50, muted: false, delta: 10 }]]);
});
