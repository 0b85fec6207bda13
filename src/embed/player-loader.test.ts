import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Disposable } from '../base/events/disposable';
import { pageWindow, setPageGlobal } from '../base/page/page-globals';
import type { PlayerLaunchConfig } from '../videodata/launch-config';
import type { PlayerApi } from './embed-player-api';
import { loadPlayer } from './player-loader';

const script = '/run?window.scriptLoaded=true';
const createName = 'zv.player.Application.create';

let root: HTMLElement;
let api: PlayerApi;
let log: unknown[];
/**
 * Maps an event to the name of a global function, because the player's `addEventListener` takes a
 * name and not a function.
 */
let listeners: Record<string, string>;

beforeEach(() => {
  root = document.createElement('div');
  root.id = 'player';
  document.body.append(root);
  log = [];
  listeners = {};
  setPageGlobal(createName, createStandIn);
  // As in the embed page, errors are logged instead of thrown.
  pageWindow.zverr = true;
});
afterEach(() => {
  vi.restoreAllMocks();
  // The first test has destroyed its player already, so `destroy` has to bear a second call.
  api?.destroy();
  root.remove();
});

/** Stands in for the player script's create function: adds an element with a few methods. */
function createStandIn(container: HTMLElement, { args, assets, attrs }: PlayerLaunchConfig): void {
  log.push(`create ${args.video_id}`);
  const element = document.createElement('div');
  element.id = attrs.id as string;
  element.dataset.version = assets.js;
  Object.assign(element, {
    getApiInterface: () => ['getDuration', 'addEventListener', 'fail', 'isReady'],
    getInternalApiInterface: () => ['loadVideoByPlayerVars', 'cueVideoByPlayerVars', 'sendAbandonmentPing'],
    isNotServable: (id: string) => id === 'refused',
    getDuration: () => 60,
    fail: () => {
      throw new Error('broken');
    },
    sendAbandonmentPing: () => {
      throw new Error('late');
    },
    loadVideoByPlayerVars: (vars: { video_id: string }) => log.push(`load ${vars.video_id}`),
    cueVideoByPlayerVars: (vars: { video_id: string }) => log.push(`cue ${vars.video_id}`),
    addEventListener: (event: string, name: string) => {
      listeners[event] = name;
    },
    removeEventListener: (event: string) => delete listeners[event],
    destroy: () => log.push('destroy'),
  });
  container.append(element);
}

/**
 * `settings` replaces whole entries: a test that passes `args` must repeat the `video_id`.
 */
function makeConfig(videoId: string, settings: Partial<PlayerLaunchConfig> = {}): Partial<PlayerLaunchConfig> {
  return { args: { video_id: videoId }, assets: { js: script }, attrs: { id: 'video-player' }, ...settings };
}

const waitUntilReady = () => vi.waitFor(() => expect(api.isReady()).toBe(true));

test('loads the script, creates the player and hands its methods and events to the page', async () => {
  // Without the create function the player can't be created until the timer below defines it.
  // Listeners added in the meantime must be kept.
  setPageGlobal(createName, null);
  api = loadPlayer(root, makeConfig('a', { attrs: { id: 'player', width: 640, height: '100%' } }));
  api.addEventListener('onReady', (ready: PlayerApi) => log.push(ready === api && 'ready'));
  api.addEventListener('onStateChange', (state: number) => log.push(`state ${state}`));
  expect(api.getDuration).toBeUndefined();
  setTimeout(() => setPageGlobal(createName, createStandIn), 0);

  await waitUntilReady();
  expect(log).toEqual(['create a', 'ready']);
  // The configured id "player" is also that of the container, so the element gets another one.
  expect(root.firstElementChild!.id).toBe('player-player');
  expect([root.style.width, root.style.height]).toEqual(['640px', '100%']);
  expect(api.getDuration!()).toBe(60);
  expect(api.isReady()).toBe(true);

  api.addEventListener('onReady', () => log.push('ready again'));
  // The name is looked up when the event is delivered, not here: the function is defined only
  // after both events were raised, and still gets both.
  api.addEventListener('onStateChange', 'later.defined');
  pageWindow[listeners.onStateChange](3);
  pageWindow[listeners.onStateChange](1);
  setPageGlobal('later.defined', (state: number) => log.push(`named ${state}`));
  // Nothing is delivered within the call. The five entries that follow make seven: "ready again",
  // then each state for both listeners in the order in which they were added.
  expect(log).toHaveLength(2);
  await vi.waitFor(() => expect(log).toHaveLength(7));
  expect(log.slice(2)).toEqual(['ready again', 'state 3', 'named 3', 'state 1', 'named 1']);

  expect([api.fail!(), (api.getLastError() as Error).message]).toEqual([undefined, 'broken (fail)']);
  // Throws too, but this error isn't kept, and "broken" from the call before is gone as well.
  api.sendAbandonmentPing!();
  expect(api.getLastError()).toBeUndefined();

  api.destroy();
  expect([root.childElementCount, log.pop(), api.isReady(), api.getDuration]).toEqual([0, 'destroy', false, undefined]);
});

test('events keep their order, though browsers hold back the timers of timers', async () => {
  api = loadPlayer(root, makeConfig('a'));
  await waitUntilReady();
  log = [];
  api.addEventListener('onStateChange', (state: number) => log.push(state));
  const raise = (state: number) => pageWindow[listeners.onStateChange](state);
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = () => raise(1);
  // Browsers delay deeply nested timers by some milliseconds, but not messages. With depth 10,
  // state 3 is raised in the eleventh timer. If each event waited for a timer of its own, state 1,
  // raised from a message, could overtake it.
  const raiseInTimer = (depth: number) =>
    setTimeout(() => {
      if (depth) return raiseInTimer(depth - 1);
      raise(3);
      port2.postMessage(null);
    });
  raiseInTimer(10);
  await expect.poll(() => log).toEqual([3, 1]);
});

test('in a hidden page, whose timers come late, events come at once', async () => {
  api = loadPlayer(root, makeConfig('a'));
  await waitUntilReady();
  log = [];
  api.addEventListener('onStateChange', (state: number) => log.push(state));
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  vi.spyOn(window, 'setTimeout').mockReturnValue(1 as never);
  for (const state of [3, 1]) pageWindow[listeners.onStateChange](state);
  // Even in a hidden page the events don't arrive within the call that raises them.
  expect(log).toEqual([]);
  await expect.poll(() => log).toEqual([3, 1]);
});

test('further configurations go to the same player', async () => {
  api = loadPlayer(root, makeConfig('a'));
  await waitUntilReady();
  expect(loadPlayer(root, makeConfig('b'))).toBe(api);
  // `autoplay: '0'` makes the player cue this video, whereas "b", which doesn't set it, is loaded.
  loadPlayer(root, makeConfig('c', { args: { video_id: 'c', autoplay: '0' } }));
  expect(log).toEqual(['create a', 'load b', 'cue c']);
  expect(root.firstElementChild!.id).toMatch(/^player_uid_\d+_\d+$/);
});

test('after a failed creation the next configuration plays, and a player that fails at once says so', async () => {
  setPageGlobal(createName, () => {
    throw new Error('no player');
  });
  api = loadPlayer(root, makeConfig('a'));
  api.addEventListener('onReady', () => log.push('ready'));
  api.addEventListener('onError', (code: number) => log.push(`error ${code}`));
  // Lets the failing creation happen before the working function takes its place.
  await new Promise((resolve) => setTimeout(resolve, 20));
  setPageGlobal(createName, createStandIn);
  api.loadNewVideoConfig(makeConfig('refused'));
  api.loadNewVideoConfig(makeConfig('b'));
  // Compared without waiting: the new configuration creates the player within the call. The
  // listeners added before the failure are still there, and "refused" is reported as error 5 only
  // after "ready".
  expect(log).toEqual(['create refused', 'ready', 'error 5', 'load b']);
});

test('a player that enters the page later can fail or be destroyed before that', async () => {
  const created: Disposable[] = [];
  setPageGlobal(createName, () => {
    // Returns an object and adds no element, so the player never becomes ready in this test.
    created.push(new Disposable());
    return created[created.length - 1];
  });
  api = loadPlayer(root, makeConfig('a'));
  await vi.waitFor(() => expect(created).toHaveLength(1));
  created[0].dispose();
  // Repeats the request, because the loader may notice the disposal only after a while. Once it
  // has, there must be one new player, not one for each try.
  await vi.waitFor(() => {
    api.loadNewVideoConfig(makeConfig('b'));
    expect(created).toHaveLength(2);
  });
  // There is no element to remove yet, so `destroy` has to dispose of the object that the create
  // function returned.
  api.destroy();
  expect(created[1].isDisposed()).toBe(true);
});
