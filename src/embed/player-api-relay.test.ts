/*
 * Plays both sides of the relay: messages go in through a fake host page, events come from a fake
 * player, and the tests compare what the host receives and what the player is asked to do. Each
 * test calls `start` itself, because the relay reads settings in its constructor and some tests
 * change the player first. The order of `listen`, `command` and the published events is often the
 * very thing under test. Where a test neither polls nor advances a timer, it also proves that the
 * message was sent within the call.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setConfigValues } from '../base/page/config-registry';
import { FakeParentPage, FakePlayerApi } from './fake-player-api';
import { PlayerApiRelay } from './player-api-relay';

let host: FakeParentPage;
let player: FakePlayerApi;
let relay: PlayerApiRelay;

beforeEach(() => {
  host = new FakeParentPage();
  player = new FakePlayerApi({
    getCurrentTime: () => 7,
    getPlaylistIndex: () => 1,
    isMuted: () => false,
    // Without a module it names the modules, with one that module's options. So "onApiChange"
    // yields "captions" with the option "size" and its value 2, while the snapshot, which calls
    // getters without arguments, has `options: ['captions']`.
    getOptions: (module) => (module ? ['size'] : ['captions']),
    getOption: (module) => (module ? 2 : undefined),
    playVideo: () => undefined,
    loadVideoById: () => undefined,
    cuePlaylist: () => undefined,
    loadVideoByUrl: () => undefined,
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  relay.dispose();
  setConfigValues({ POST_MESSAGE_ORIGIN: undefined, WIDGET_ID: undefined, WIDGET_ID_ENFORCE: undefined });
});

function start(settings: Record<string, unknown> = {}): void {
  // `settings` is spread last, so that a test can replace the host's origin.
  setConfigValues({ POST_MESSAGE_ORIGIN: host.origin, ...settings });
  relay = new PlayerApiRelay(player.api);
}

const listen = (id: number | string = 1) => host.post({ event: 'listening', id, channel: 'widget' });
const command = (func: string, ...args: unknown[]) =>
  host.post({ event: 'command', func, args, id: 1, channel: 'widget' });
const takeEvents = () => host.take().map(({ event, info }) => [event, info]);
/** Waits for these events: they are sent together, a moment after the last request. */
async function expectEvents(...expected: unknown[]): Promise<void> {
  const events: unknown[] = [];
  // `push` returns the new length, so the poll sees 0 until something has arrived. Messages can be
  // taken only once, so they are gathered in `events` across the polls.
  await expect.poll(() => events.push(...takeEvents()) && events).toEqual(expected);
}

test('a host that listens early gets everything as soon as it is there, and each update before its event', async () => {
  start();
  listen();
  expect(takeEvents()).toEqual([['connected', null]]);
  player.events.publish('onReady', player.api);
  const now = expect.any(Number);
  await expect.poll(() => host.received.length).toBeGreaterThan(1);
  expect(host.received.every(({ origin, message }) => origin === host.origin && message.id === 1)).toBe(true);
  expect(takeEvents()).toEqual([
    [
      'initialDelivery',
      expect.objectContaining({ currentTime: 7, muted: false, options: ['captions'], currentTimeLastUpdated_: now }),
    ],
    ['onReady', null],
  ]);

  // After the frame's "load" event, the host page repeats "listening" until it gets a message.
  listen();
  expect(takeEvents()).toEqual([['connected', null]]);
  // Starts the delivery timer again, but `deliverAll` returns at once because the values were
  // delivered. So the list below has no second "initialDelivery".
  player.events.publish('onReady', player.api);
  // The relay ignores the request for "onReady", and the repeated one must not subscribe twice:
  // the value 40 arrives once.
  for (const event of ['onReady', 'onVolumeChange', 'onVolumeChange']) command('addEventListener', event);
  player.events.publish('onStateChange', 1);
  player.events.publish('onPlaybackQualityChange', 'large');
  player.events.publish('onApiChange');
  // This player has no `getSphericalProperties`, so there are no values and nothing is sent.
  player.events.publish('onWebglSettingsChanged');
  player.events.publish('onVolumeChange', 40);
  player.events.publish('onPlaylistUpdate');
  await expectEvents(
    ['infoDelivery', { currentTime: 7, playerState: 1, playlistIndex: 1, currentTimeLastUpdated_: now }],
    ['infoDelivery', { currentTime: 7, playbackQuality: 'large', isNetworkSlow: true, currentTimeLastUpdated_: now }],
    ['apiInfoDelivery', { namespaces: ['captions'], captions: { options: ['size'], size: 2 } }],
    ['infoDelivery', { muted: false }],
    ['onVolumeChange', 40],
    ['infoDelivery', { playlistIndex: 1 }],
  );

  relay.dispose();
  expect(player.events.getCount()).toBe(0);
});

test('what happened before the host could ask comes in its order, not in that of the requests', async () => {
  start();
  player.events.publish('onReady', player.api);
  player.events.publish('onStateChange', 3);
  player.events.publish('onPlaybackQualityChange', 'large');
  player.events.publish('onStateChange', 1);
  listen();
  // Three events but two "infoDelivery": the missed updates are a set of functions, here one for
  // the state and one for the quality, and each runs once.
  expect(takeEvents().map(([event]) => event)).toEqual([
    ...['initialDelivery', 'onReady'],
    ...['infoDelivery', 'infoDelivery'],
  ]);
  for (const event of ['onStateChange', 'onError', 'onPlaybackQualityChange']) command('addEventListener', event);
  // Happens while the earlier events still wait, so it must queue behind them. The next "onError",
  // 2, is sent within the call.
  player.events.publish('onError', 5);
  await expectEvents(['onStateChange', 3], ['onPlaybackQualityChange', 'large'], ['onStateChange', 1], ['onError', 5]);
  player.events.publish('onError', 2);
  expect(takeEvents()).toEqual([['onError', 2]]);
});

test('in a hidden page, whose timers come late, the host hears everything at once, and in its order', async () => {
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  // This timer never fires, so a delivery that relied on `setTimeout` alone would never come.
  vi.spyOn(window, 'setTimeout').mockReturnValue(1 as never);
  start();
  listen();
  player.events.publish('onReady', player.api);
  player.events.publish('onStateChange', 3);
  player.events.publish('onPlaybackQualityChange', 'large');
  await expect.poll(() => takeEvents().map(([event]) => event)).toContain('onReady');
  for (const event of ['onPlaybackQualityChange', 'onStateChange']) command('addEventListener', event);
  await expectEvents(['onStateChange', 3], ['onPlaybackQualityChange', 'large']);
});

test('at each state the host reads the quality of that state, however soon the video was stopped', async () => {
  let now = [-1, 'unknown'];
  Object.assign(player.api, { getPlayerState: () => now[0], getPlaybackQuality: () => now[1] });
  start();
  player.events.publish('onReady', player.api);
  listen();
  command('addEventListener', 'onStateChange');
  now = [1, 'large'];
  player.events.publish('onStateChange', 1);
  // The getters are already past state 2 when it is published. `hasPassed(2)` is true, as the
  // quality is "unknown" and 2 differs from -1, so the update has the state alone and the host
  // keeps "large". For -1 the values are read, and the host gets "unknown".
  now = [-1, 'unknown'];
  // The player reports each state only a moment after the state has begun.
  for (const state of [2, -1]) player.events.publish('onStateChange', state);
  const read: unknown[] = [];
  let known: unknown;
  const follow = () => {
    for (const [event, info] of takeEvents()) {
      // Pairs the state with the quality known so far. This relies on the update being sent before
      // the event; in the other order each state would get the quality of the one before.
      if (event === 'onStateChange') read.push([info, known]);
      else known = (info as { playbackQuality?: string } | null)?.playbackQuality ?? known;
    }
    return read;
  };
  await expect.poll(follow).toEqual([
    [1, 'large'],
    [2, 'large'],
    [-1, 'unknown'],
  ]);
});

// No state or quality event is published here: the relay builds them from the getters when
// "onReady" comes. It leaves out the quality if that is "unknown" or if the video is merely cued,
// as with state 5 and "large".
test.each([
  { player: 'that loads', state: 3, quality: 'unknown', told: [['onStateChange', 3]] },
  {
    player: 'whose page names the formats',
    ...{ state: 3, quality: 'large' },
    told: [
      ['onStateChange', 3],
      ['onPlaybackQualityChange', 'large'],
    ],
  },
  { player: 'that waits', state: 5, quality: 'large', told: [['onStateChange', 5]] },
])('the host gets events from before it could listen, of a player $player', async ({ state, quality, told }) => {
  Object.assign(player.api, { getPlayerState: () => state, getPlaybackQuality: () => quality });
  start();
  player.events.publish('onReady', player.api);
  listen();
  takeEvents();
  for (const event of ['onPlaybackQualityChange', 'onStateChange', 'onError']) command('addEventListener', event);
  player.events.publish('onError', 5);
  await expectEvents(...told, ['onError', 5]);
});

test('a host that sends a command early first gets the state from before that command', async () => {
  let state = 5;
  Object.assign(player.api, { getPlayerState: () => state });
  // The command changes the state at once, but the events -1 and 3 follow later. If the relay ran
  // the waiting commands before it read the state, the host would get 3 first instead of 5.
  player.api.handleExternalCall = () => {
    state = 3;
    for (const told of [-1, 3]) setTimeout(() => player.events.publish('onStateChange', told));
  };
  // The relay also asks `api.isReady()`, so without this line "playVideo" would run at once
  // instead of waiting for "onReady".
  player.isReady = false;
  start();
  listen();
  command('addEventListener', 'onStateChange');
  command('playVideo');
  player.isReady = true;
  player.events.publish('onReady', player.api);
  const states: unknown[] = [];
  const takeStates = () =>
    states.push(...takeEvents().flatMap(([event, info]) => (event === 'onStateChange' ? info : [])));
  await expect.poll(() => takeStates() && states).toEqual([5, -1, 3]);
});

test('a host that comes to a running player hears how things are, not how they were', () => {
  vi.useFakeTimers();
  let currentTime = 0;
  player.api.getCurrentTime = () => currentTime;
  start();
  player.events.publish('onReady', player.api);
  const happened = [
    ['onStateChange', 0],
    ['onError', 5],
    ['onPlaybackQualityChange', 'large'],
    ['onStateChange', 1],
    ['onPlaybackQualityChange', 'medium'],
    ['onStateChange', 2],
  ] as const;
  // The events are 600 ms apart, and the host listens 600 ms after the last. The states 0 and 1,
  // the error and the quality "large" are gone by then; the latest quality and state remain, in
  // the order in which they happened.
  for (const [event, value] of happened) {
    player.events.publish(event, value);
    vi.advanceTimersByTime(600);
  }
  currentTime = 9;
  listen();
  // Missed updates read their values when the host listens, so both carry the time 9 and not 0.
  const delivery = expect.objectContaining({ currentTime: 9 });
  expect(takeEvents()).toEqual([
    ['initialDelivery', delivery],
    ['onReady', null],
    ['infoDelivery', delivery],
    ['infoDelivery', delivery],
  ]);
  for (const event of ['onError', 'onStateChange', 'onPlaybackQualityChange']) command('addEventListener', event);
  vi.advanceTimersByTime(10);
  expect(takeEvents()).toEqual([
    ['onPlaybackQualityChange', 'medium'],
    ['onStateChange', 2],
  ]);
  vi.useRealTimers();
});

test('load calls reach the player as one request, and the host gets fresh values', () => {
  start();
  player.isReady = false;
  player.events.publish('onReady', player.api);
  listen();
  // The relay has seen "onReady" and doesn't hold this command back, but the player can't take it
  // yet, so it is dropped. The calls below contain a single "playVideo", the later one.
  command('playVideo');
  player.isReady = true;
  takeEvents();

  command('playVideo');
  // Objects inherit a function of this name, but it must not be callable from the host page.
  command('constructor');
  command('loadVideoById', 'a', 30, 'hd720');
  command('loadVideoByUrl', 'https://www.zuvio.com/embed/b?c', 5);
  command('cuePlaylist', ['a', 'b'], 1);
  command('loadVideoById', { videoId: 'c', endSeconds: 9 });
  expect(player.calls).toEqual([
    ['playVideo', host.origin],
    ['loadVideoById', { videoId: 'a', startSeconds: 30, suggestedQuality: 'hd720' }, host.origin],
    [
      'loadVideoByUrl',
      { mediaContentUrl: 'https://www.zuvio.com/embed/b?c', startSeconds: 5, videoId: 'b' },
      host.origin,
    ],
    ['cuePlaylist', { playlist: ['a', 'b'], index: 1 }, host.origin],
    ['loadVideoById', { videoId: 'c', endSeconds: 9 }, host.origin],
  ]);
  // One for each of the four load calls; "playVideo" sends none.
  expect(takeEvents().map(([event]) => event)).toEqual(Array(4).fill('infoDelivery'));
});

test('a host that asks much later hears nothing old', () => {
  vi.useFakeTimers();
  start();
  player.events.publish('onReady', player.api);
  player.events.publish('onError', 150);
  listen();
  // The error would still be there for a request that soon follows "listening". A second later it
  // is dropped.
  vi.advanceTimersByTime(1000);
  takeEvents();
  command('addEventListener', 'onError');
  expect(takeEvents()).toEqual([]);
  vi.useRealTimers();
});

// `listen` sends the number 1, and the widget id "1" in the settings, a text, must still match it.
test.each([
  { name: 'the page that was named', settings: {}, answered: true },
  { name: 'another page', settings: { POST_MESSAGE_ORIGIN: 'https://other.example' }, answered: false },
  { name: 'the own site only, when none was named', settings: { POST_MESSAGE_ORIGIN: '' }, answered: false },
  { name: 'any page', settings: { POST_MESSAGE_ORIGIN: '*' }, answered: true },
  { name: 'the enforced widget', settings: { WIDGET_ID: '1', WIDGET_ID_ENFORCE: true }, answered: true },
  { name: 'another than the enforced widget', settings: { WIDGET_ID: '8', WIDGET_ID_ENFORCE: true }, answered: false },
])('who may listen: $name', ({ settings, answered }) => {
  start(settings);
  player.events.publish('onReady', player.api);
  // Must be skipped without an error, so that the "listening" after it is still handled.
  host.post('no JSON');
  listen();
  expect(host.take().length > 0).toBe(answered);
});

test('each script of the page that listens hears the player under its own name', () => {
  vi.useFakeTimers();
  start();
  player.events.publish('onReady', player.api);
  const takeNames = () => host.take().map(({ event, id }) => [event, id]);
  // Scripts that measure playback may listen without an id. They read the messages that are meant for other scripts.
  host.post({ event: 'listening' });
  expect(takeNames()).toEqual([
    ['initialDelivery', undefined],
    ['onReady', undefined],
  ]);
  command('addEventListener', 'onStateChange');
  // Gives the early events time to finish, because `informNewcomer` leaves out an event that is
  // still pending.
  vi.advanceTimersByTime(10);
  player.api.getPlayerState = () => 1;
  for (const id of [1, 'measure']) {
    listen(id);
    expect(takeNames()).toEqual([
      ['initialDelivery', id],
      ['onReady', id],
      ['onStateChange', id],
    ]);
  }
  // Some scripts send their id as a text, others as a number.
  listen('1');
  host.post({ event: 'listening' });
  host.take();
  // Two messages, not four: "1" counts as the listener 1, and the script without an id gets no
  // copy of its own now that others have given theirs.
  player.events.publish('onVolumeChange', 40);
  expect(takeNames()).toEqual([
    ['infoDelivery', 1],
    ['infoDelivery', 'measure'],
  ]);
  vi.useRealTimers();
});

test('after the first "listening" no other page and no other window than the parent is heard', () => {
  // The setting admits any origin, so it is the first "listening" that settles which page is heard
  // from then on.
  start({ POST_MESSAGE_ORIGIN: '*' });
  listen();
  const call = { event: 'command', func: 'playVideo', args: [], id: 1, channel: 'widget' };
  host.post(call, 'https://other.example');
  host.post(call, host.origin, new FakeParentPage().window);
  expect(player.calls).toEqual([]);
  host.post(call);
  host.post(call, host.origin, window.parent);
  expect(player.calls).toHaveLength(2);
});
