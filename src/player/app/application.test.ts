/*
 * Runs whole applications in a page with two containers and checks how their parts behave
 * together: replacing and releasing players, the states a host hears, and the hand-over to a
 * preloaded player. `create` goes through the full start with an empty module in place of the
 * controls, so a test normally begins with a cued main player and then drives `states`, `players`
 * or `preloaded` directly. Results are read from events recorded on the internal channel and from
 * the shared `errors` list. The clean-up relies on the same rule of replacement that the first
 * test checks.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setConfigValues } from '../../base/page/config-registry';
import { type EarlyPicture, setEarlyPicture } from '../../media/early-picture';
import { Html5MediaElement } from '../../media/element/html5-element';
import { VideoData } from '../../videodata/video-data';
import { forgetModule, PlayerModule, registerModule } from '../modules/player-module';
import { PlayerState } from '../state/player-state';
import type { Application } from './application';
import { createApplication } from './create-application';
import type { PlayerEvent } from './player-event-map';

const errors: [unknown][] = [];

/** Stands in for the controls, whose script isn't loaded here. */
class EmptyModule extends PlayerModule {
  init(): void {}
}

// The start of an application loads the 'ux' module, so it must be registered before a test
// creates a player.
beforeEach(() => {
  registerModule('ux', EmptyModule);
  // Emptied in place, because the page's configuration is given this very array.
  errors.length = 0;
  setConfigValues('ERRORS', errors);
  document.body.innerHTML = '<div id="first"></div><div id="second"></div>';
});

afterEach(() => {
  // A new player replaces the one in its container, so creating and disposing one here also
  // releases whatever the test left behind. This must happen while 'ux' is still registered.
  for (const id of ['first', 'second']) create(id).dispose();
  forgetModule('ux');
  vi.restoreAllMocks();
});

/** Creates a player that needs no modules except the controls. */
function create(container: string | HTMLElement = 'first', args: Record<string, unknown> = {}): Application {
  // The test's own arguments are spread last, so they win over these defaults.
  return createApplication(container, { args: { el: 'embedded', is_embed: '1', controls: '0', ...args } });
}

/**
 * Collects the named events in one list, in the order they are raised, each as its name followed
 * by its arguments. Events raised before the call, such as those of the start, are missing from
 * it.
 */
function recordEvents(application: Application, ...names: PlayerEvent[]): unknown[][] {
  const events: unknown[][] = [];
  for (const name of names) {
    application.events.internalChannel.subscribe(name, (...args) => events.push([name, ...args]));
  }
  return events;
}

// The container may be given by id or as an element, and both mean the same place. The second
// player replaces the first, the third replaces the second, and the player in the other container
// stays.
test('one place in the page holds one player', () => {
  const place = document.getElementById('first')!;
  const first = create('first');
  const other = create('second');
  const second = create(place);
  expect([first.isDisposed(), other.isDisposed()]).toEqual([true, false]);
  const third = create('first');
  expect(second.isDisposed()).toBe(true);
  expect([...place.children]).toEqual([third.rootView.element]);
  expect(errors).toEqual([]);
});

// Neither container is filled at first. Disposing the second player during the wait must cancel
// its insertion, so the counts go from 0 and 0 to 1 and 0.
test('while a picture shows, a player takes its place in the next task, unless nobody wants it any more', async () => {
  setEarlyPicture({ isElementTaken: true } as EarlyPicture);
  const [application, unwanted] = [create('first'), create('second')];
  unwanted.dispose();
  const countElements = () => ['first', 'second'].map((id) => document.getElementById(id)!.childElementCount);
  expect(countElements()).toEqual([0, 0]);
  await vi.waitFor(() => expect(countElements()).toEqual([1, 0]));
  // The early picture is shared by the page's players, so it is cleared before the clean-up
  // creates more of them.
  setEarlyPicture(undefined);
  expect([application.isDisposed(), errors]).toEqual([false, []]);
});

test('the page learns why a player could not be made', () => {
  expect(() => createApplication('nowhere')).toThrow(expect.stringContaining('No element for the player: nowhere'));
  expect(errors).toHaveLength(1);
});

/**
 * Returns the page's running timers and the listeners of its window and document. The set is updated whenever one is
 * added or removed.
 */
function watchPage(): Set<unknown> {
  const open = new Set<unknown>();
  // Replaces a pair of methods with versions that call the real ones and keep `open` up to date.
  // `getHandle` must give the same value on both sides, or the entry would never be deleted.
  const watch = (
    target: object,
    add: string,
    remove: string,
    getHandle: (result: unknown, args: unknown[]) => unknown,
  ) => {
    const methods = target as Record<string, (...args: unknown[]) => unknown>;
    // The real methods are fetched before the spies replace them. Otherwise the spies would call
    // themselves without end.
    const [addNow, removeNow] = [methods[add], methods[remove]];
    vi.spyOn(methods, add).mockImplementation((...args) => {
      const result = addNow.apply(target, args);
      open.add(getHandle(result, args));
      return result;
    });
    vi.spyOn(methods, remove).mockImplementation((...args) => {
      open.delete(getHandle(args[0], args));
      return removeNow.apply(target, args);
    });
  };
  // The handle is the result of `setInterval` but the first argument of `clearInterval`, which is
  // why the removing side passes `args[0]` as the result.
  watch(window, 'setInterval', 'clearInterval', (handle) => handle);
  // A timeout that simply runs out stays in the set. The test below has no `await`, so none can
  // run out before the comparison.
  watch(window, 'setTimeout', 'clearTimeout', (handle) => handle);
  for (const target of [window, document]) {
    watch(target, 'addEventListener', 'removeEventListener', (_result, [, listener]) => listener);
  }
  return open;
}

test('a disposed player leaves no listener, timer or media element behind', () => {
  const open = watchPage();
  create().dispose();
  // The first player of a page also starts timers and listeners that stay for later players. They are ignored here.
  open.clear();
  const application = create();
  // Shows that the watch works. Without this, an empty set at the end would prove nothing.
  expect(open.size).toBeGreaterThan(0);
  application.dispose();
  expect([...open]).toEqual([]);
  expect(document.querySelector('video')).toBeNull();
});

// The last main state starts as -1, so the first cueing reports only 5. Later the main player has
// reported 1, so cueing again reports both -1 and 5 before 'appstatechange'. The ad's 1 is
// reported although the video's last state is also 1, because the two are remembered apart.
test('the host hears each state once, and the ad apart from the video', () => {
  const application = create();
  const { players, states } = application;
  expect([states.appState, states.getApiPlayerState()]).toEqual([2, 5]);
  const events = recordEvents(application, 'onStateChange', 'onAdStateChange', 'appstatechange');
  states.reportApiState(1);
  states.reportApiState(1);
  players.setPresentingPlayer(2);
  expect(states.getApiPlayerState(2)).toBe(-1);
  states.reportApiState(1);
  states.setAppState(5);
  players.stopPresentingPlayer(2);
  states.setAppState(2);
  states.setAppState(2);
  expect(events).toEqual([
    ['onStateChange', 1],
    ['onAdStateChange', 1],
    ['appstatechange', 5],
    ['onStateChange', -1],
    ['onStateChange', 5],
    ['appstatechange', 2],
  ]);
});

// The start has been reported as buffering (3). The first two states still count as starting and
// report nothing, so the single event comes from the third state, which is playing, no longer
// wanted, or an error.
test.each([
  ['leads to playing', 8, 1],
  ['is given up', 64 | 4, -1],
  ['fails in the element', 128 | 64 | 8, -1],
])('a start that %s was buffering until then', (_, flags, expected) => {
  const application = create();
  const { players, states } = application;
  states.reportApiState(3);
  const events = recordEvents(application, 'onStateChange');
  // In the second state, the element has fired "playing", but its time hasn't moved yet.
  for (const next of [64 | 8 | 1, 64 | 8, flags]) players.mainPlayer.states.setPlayerState(new PlayerState(next));
  expect(events).toEqual([['onStateChange', expected]]);
});

// Six states give four reports. The state 12 would be 1 for the host, but it is also paused, so it
// is reported as 3. The next two states give 3 again and are dropped, and the final 8 gives 1.
test('a video that is sent back from its end buffers until it plays', () => {
  const application = create();
  const events = recordEvents(application, 'onStateChange');
  for (const flags of [8, 14, 12, 12 | 1, 12, 8]) {
    application.players.mainPlayer.states.setPlayerState(new PlayerState(flags));
  }
  expect(events.map(([, state]) => state)).toEqual([1, 0, 3, 1]);
});

test('readers answer for the presenting player, and for the main player when there is none', () => {
  const { players, states } = create();
  const { mainPlayer } = players;
  players.setPresentingPlayer(2);
  const adPlayer = players.getPlayerByType(2)!;
  expect([players.getPlayerByType(), players.getPlayerByType(1)]).toEqual([adPlayer, mainPlayer]);
  expect([players.computePresentingPlayerType(), players.getVideoData()]).toEqual([2, adPlayer.videoData]);
  // The media element has moved to the ad player, and the main player is left without one.
  expect([adPlayer.mediaElement !== null, mainPlayer.mediaElement]).toEqual([true, null]);
  states.setAppState(1);
  // The ad player is still there, but the application's state decides the answer here.
  expect(players.computePresentingPlayerType()).toBe(1);
  states.setAppState(3);
  players.stopPresentingPlayer(2);
  players.stopPresentingPlayer(1);
  expect([players.presentingPlayer, players.getVideoData()]).toEqual([null, mainPlayer.videoData]);
  expect([players.computePresentingPlayerType(), players.getCurrentTime()]).toEqual([1, 0]);
});

test('a preloaded player takes over where its video is wanted', () => {
  const application = create();
  const { players, preloaded } = application;
  const preload = (type: number, args: Record<string, unknown>) => {
    const player = players.createVideoPlayer(type);
    player.setVideoData(new VideoData(args), application.getPlaybackStatsArgs, false);
    preloaded.addPreloadedPlayer(player);
    return player;
  };
  const old = players.mainPlayer;
  old.setRate(1.5);
  old.videoData.autonavState = 1;
  const prepared = preload(1, { video_id: 'abc' });
  // A request for another player type finds nothing, and leaves the prepared player in place for
  // the next request.
  expect(preloaded.takePreloadedPlayer(2, new VideoData({ video_id: 'abc' }))).toBeNull();
  expect(preloaded.takePreloadedPlayer(1, new VideoData({ video_id: 'abc' }))).toBe(prepared);
  expect([players.mainPlayer, players.presentingPlayer]).toEqual([prepared, prepared]);
  // The playback rate and the autonav state are carried over from the old main player, which is
  // then disposed.
  expect([prepared.playbackRate, prepared.videoData.autonavState, old.isDisposed()]).toEqual([1.5, 1, true]);
  expect(preloaded.hasPreloadedPlayer(1, 'abc')).toBe(false);

  // The video is the same in these cases, but one argument differs: the account's token, the
  // wanted start, or the preloaded end. The player is then disposed instead of used, and the main
  // player stays.
  for (const [wanted, preloadedArgs] of [
    [{ oauth_token: 'other' }, {}],
    [{ startSeconds: 30 }, {}],
    [{}, { endSeconds: 40 }],
  ]) {
    const unfit = preload(1, { video_id: 'def', ...preloadedArgs });
    expect(preloaded.takePreloadedPlayer(1, new VideoData({ video_id: 'def', ...wanted }))).toBeNull();
    expect([players.mainPlayer, unfit.isDisposed()]).toEqual([prepared, true]);
  }
});

test('an element that fails gives the player an error, not the page', () => {
  // Spies on the prototype, because the element is created inside `create` and can't be reached
  // earlier.
  vi.spyOn(Html5MediaElement.prototype, 'setVolume').mockImplementation(() => {
    throw new Error('no: sound, here');
  });
  const { players, states } = create();
  // The colon and the comma of the message have become underscores in the error detail.
  expect(players.mainPlayer.states.state.errorInfo).toMatchObject({
    errorCode: 'html5.missingapi',
    errorDetail: 'setvolume.1;emsg.no_ sound_ here',
  });
  expect(states.appState).toBe(1);
});
