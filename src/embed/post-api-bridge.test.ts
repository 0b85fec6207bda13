/*
 * Checks how the bridge and its port behave together, between a fake parent page and a fake
 * player. Commands posted by the page pass through the port's channel to the bridge, which calls
 * the player. Answers and requested events go back the same way and are read from what the page
 * received. Each test gets new objects, since the bridge keeps a listener for each requested
 * event.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { FakeParentPage, FakePlayerApi } from './fake-player-api';
import { PostApiPort } from './post-api';
import { PlayerApiBridge } from './post-api-bridge';

let parentPage: FakeParentPage;
let player: FakePlayerApi;
let port: PostApiPort;
let bridge: PlayerApiBridge;

beforeEach(() => {
  parentPage = new FakeParentPage();
  player = new FakePlayerApi({
    getCurrentTime: () => 12,
    getPlaylist: () => null,
    seekTo: () => undefined,
    playVideo: () => undefined,
    loadVideoById: () => undefined,
  });
  port = new PostApiPort(parentPage.window, 'player', parentPage.origin);
  // The bridge announces itself with "RECEIVING" while it is constructed, so the port's channel
  // must exist by then.
  bridge = new PlayerApiBridge(player.api, port.channel);
});
afterEach(() => {
  bridge.dispose();
  port.dispose();
});

test('commands reach the player, getters are answered', () => {
  expect(parentPage.received).toEqual([{ message: { id: 'player', command: 'RECEIVING' }, origin: parentPage.origin }]);
  parentPage.take();
  // A command that comes before the player is ready is dropped, not queued: `getCurrentTime`
  // appears only once in the calls below.
  player.isReady = false;
  parentPage.post({ command: 'getCurrentTime' });
  player.isReady = true;

  parentPage.post({ command: 'getCurrentTime' });
  parentPage.post({ command: 'getPlaylist', data: {} });
  // The values are named in reverse order here, but the player must get them as `30, true`.
  parentPage.post({ command: 'seekTo', data: { allowSeekAhead: true, seconds: 30 } });
  parentPage.post({ command: 'loadVideoById', data: { videoId: 'a', startSeconds: 0, other: 1 } });
  // In turn: broken JSON, a message without a command, and two names that every object inherits
  // but that aren't player methods.
  for (const useless of ['{', '{}', { command: 'constructor' }, { command: 'toString' }]) parentPage.post(useless);
  const { origin } = parentPage;
  expect(player.calls).toEqual([
    ['getCurrentTime', origin],
    ['getPlaylist', origin],
    ['seekTo', 30, true, origin],
    ['loadVideoById', { videoId: 'a' }, origin],
  ]);
  // A null result is still answered, with empty data. `seekTo` and `loadVideoById` get no answer.
  expect(parentPage.take()).toEqual([
    { id: 'player', command: 'getCurrentTime', data: { currentTime: 12 } },
    { id: 'player', command: 'getPlaylist', data: {} },
  ]);
});

test('events are forwarded once each, until the page no longer wants them', () => {
  parentPage.take();
  for (const event of ['onStateChange', 'onStateChange', 'onVolumeChange', 'onReady']) {
    parentPage.post({ command: 'addEventListener', data: { event } });
  }
  // The state 0 is falsy but must still be sent. Only null and undefined values are left out.
  player.events.publish('onStateChange', 0);
  player.events.publish('onVolumeChange', { volume: 5 });
  player.events.publish('onReady', player.api);
  expect(parentPage.take()).toEqual([
    { id: 'player', command: 'onStateChange', data: { playerState: 0 } },
    { id: 'player', command: 'onVolumeChange', data: { value: { volume: 5 } } },
    { id: 'player', command: 'onReady' },
  ]);
  parentPage.post({ command: 'removeEventListener', data: { event: 'onStateChange' } });
  player.events.publish('onStateChange', 1);
  expect(parentPage.take()).toEqual([]);
  // Two events are still requested here, so disposing must remove their listeners from the player.
  bridge.dispose();
  expect(player.events.getCount()).toBe(0);
});

test('only the parent page, its frames and the page that opened it are heard', () => {
  const nested = parentPage.window.document.createElement('iframe');
  parentPage.window.document.body.append(nested);
  const stranger = new FakeParentPage();
  const openers: FakeParentPage[] = [new FakeParentPage(), new FakeParentPage()];
  Object.defineProperty(parentPage.window, 'opener', { value: openers[0].window });
  Object.defineProperty(openers[0].window, 'opener', { value: openers[1].window });
  // Makes the two windows each other's opener, which can happen and mustn't cause an endless loop.
  Object.defineProperty(openers[1].window, 'opener', { value: parentPage.window });

  const post = (source: Window, origin = parentPage.origin) => {
    player.calls.length = 0;
    parentPage.post({ command: 'playVideo' }, origin, source);
    return player.calls.length === 1;
  };
  expect(post(parentPage.window)).toBe(true);
  expect(post(nested.contentWindow!)).toBe(true);
  expect(post(openers[1].window)).toBe(true);
  // The search goes from the page through both openers and back to the page, where it must end
  // without a match.
  expect(post(stranger.window)).toBe(false);
  expect(post(parentPage.window, 'https://other.example')).toBe(false);
});
