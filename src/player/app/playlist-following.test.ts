/*
 * Checks how the player follows a list of videos: moving on and back, waiting for a list that
 * hasn't loaded, and keeping in step with a second screen or the host page. The cases share one
 * `application`, which `start` creates anew with a list already in place, so `start` has to run
 * before the other helpers. Cases that need a slow or failing list then replace that list, block
 * the network and deliver the answer by hand with `applyPlaylistResponse` or `publish('error')`.
 * The results are read from the main player's video data, the application state and the events
 * raised for the host page.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { setPageGlobal } from '../../base/page/page-globals';
import { AppStates, PlayerTypes } from '../../base/values/player-numbers';
import { PlayerModuleApi } from '../api/module-api';
import { PublicPlayerApi } from '../api/public-player-api';
import type { RemoteModule } from '../modules/module-types';
import { FullscreenMode } from '../state/player-visibility';
import { FakeApplication } from './fake-application';
import { InitialVideo } from './initial-video';

let application: FakeApplication;

/** Creates an embedded player with a list of the videos a, b and c. */
function start(args: Record<string, unknown> = {}, listArgs: Record<string, unknown> = {}): FakeApplication {
  // `args` comes last so that a case can override the embedding: `is_embed: '0'` with `el:
  // undefined` gives a watch page player, which asks the page's global functions to move.
  application = new FakeApplication({ is_embed: '1', el: 'embedded', ...args });
  const video = ['a', 'b', 'c'].map((id) => ({ video_id: id }));
  // Here, too, the case's own values win. `video: undefined` takes the three videos away again,
  // which leaves a list that hasn't loaded.
  application.playlists.replacePlaylist({ list: 'PLx', video, fetch: 0, ...listArgs });
  return application;
}

/** Creates the API through which the host page gives its commands. */
function makeHostApi(): PublicPlayerApi {
  const hostApi = new PublicPlayerApi(application, PlayerTypes.Main);
  Object.assign(application, { hostApi });
  return hostApi;
}

/**
 * Reads the main player and not the presenting one, so the result stays about the video even while
 * an ad is shown.
 */
const getVideoId = () => application.players.getMainVideoData().videoId;

afterEach(() => {
  application.dispose();
  // Clearing the parent name drops the list functions that some cases define below it. Otherwise a
  // later watch page case would find them.
  setPageGlobal('zv.www', undefined);
  vi.restoreAllMocks();
  vi.useRealTimers();
});

// The last two rows start at index 2 of 3. With force, `hasNext` allows the move and the index
// goes round to 0, "a". Without it, the index finder returns false, so the index stays 2 and "c"
// is loaded again.
test.for<[name: string, listArgs: Record<string, unknown>, 'Next' | 'Previous', force: boolean, expected: string]>([
  ['on', { index: 1 }, 'Next', false, 'c'],
  ['back', { index: 1 }, 'Previous', false, 'a'],
  ['past the end of a loop', { index: 2, loop: 1 }, 'Next', false, 'a'],
  ['past the start of a loop', { loop: 1 }, 'Previous', false, 'c'],
  ['past the end by force', { index: 2 }, 'Next', true, 'a'],
  ['past the end, which plays the last video again', { index: 2 }, 'Next', false, 'c'],
])('the list moves %s', ([, listArgs, direction, force, expected]) => {
  start({}, listArgs).playlists[`play${direction}Video`](force);
  expect(getVideoId()).toBe(expected);
});

// A row without `expected` is one where the screen moves by itself. The player steps in at the
// edge of a list that goes round: with 3 videos, that is index 2 for "Next" and index 0 for
// "Previous", if the list loops or `force` is set. At index 1, even loop and force together leave
// the move to the screen.
test.for<[name: string, listArgs: Record<string, unknown>, 'Next' | 'Previous', force: boolean, expected?: string]>([
  ['the screen itself moves on', { index: 1, loop: 1 }, 'Next', true],
  ['the screen itself moves back', { index: 2, loop: 1 }, 'Previous', true],
  ['the screen itself stays at the end', { index: 2 }, 'Next', false],
  ['the player begins a loop again', { index: 2, loop: 1 }, 'Next', false, 'a'],
  ['the player goes back to the end of a loop', { loop: 1 }, 'Previous', false, 'c'],
  ['the player begins any list again by force', { index: 2 }, 'Next', true, 'a'],
])('on a second screen, %s', ([, listArgs, direction, force, expected]) => {
  const { playlists, slots, states } = start({}, listArgs);
  const move = vi.fn();
  slots.remote = { loaded: true, [`play${direction}OnReceiver`]: move } as unknown as RemoteModule;
  states.setAppState(AppStates.Remote);
  playlists[`play${direction}Video`](force);
  // The main player has loaded nothing before, so its video id stays undefined when the receiver
  // got the command. The two outcomes exclude each other: either a video here and 0 calls, or no
  // video and 1 call.
  expect([getVideoId(), move.mock.calls.length]).toEqual([expected, expected ? 0 : 1]);
});

test.for([
  ['Next', 'c'],
  ['Previous', 'a'],
] as const)(
  '"%s" before the list has come counts once it is there, however often it was asked for',
  ([direction, id]) => {
    // `video_id` makes "b" the current video once the list is there, so one step leads to "c" or
    // "a".
    const { playlists } = start({}, { video: undefined, video_id: 'b' });
    playlists[`play${direction}Video`](true);
    // The second wish replaces the waiting one instead of adding to it. The response has a fourth
    // video so that two steps forward would show: they would end at "d", not "c".
    playlists[`play${direction}Video`](true);
    expect(getVideoId()).toBeUndefined();
    playlists.playlist!.applyPlaylistResponse({ video: ['a', 'b', 'c', 'd'].map((name) => ({ encrypted_id: name })) });
    expect(getVideoId()).toBe(id);
  },
);

test('a single video that repeats starts later only the first time', () => {
  const { playlists } = start({}, { video: [{ video_id: 'a' }], loop: 1, startSeconds: 30 });
  expect(playlists.playlist!.getVideoDataAt()!.startSeconds).toBe(30);
  // The loop leads from index 0 back to index 0. The same video is loaded again, but now from the
  // beginning and not from 30 seconds.
  playlists.playNextVideo();
  expect(application.players.getMainVideoData().startSeconds).toBe(0);
});

test('a host that keeps the list hears the wish instead', () => {
  const { playlists } = start({ external_list: '1' });
  playlists.playNextVideo();
  playlists.playPreviousVideo();
  expect(application.takeRaised('onPlaylistNext')).toHaveLength(1);
  expect(application.takeRaised('onPlaylistPrevious')).toHaveLength(1);
  expect(getVideoId()).toBeUndefined();
});

test.for([true, false])('a list that comes (cue only: %s) is taken up once, however often it is updated', (cueOnly) => {
  vi.useFakeTimers();
  const { loading, playlists } = start();
  loading.loadVideoFromVars({ video_id: 'z', autoplay: '1' });
  // Loading "z" has removed the list from `start`, which raised an update of its own. `takeRaised`
  // also empties the record, so the count at the end covers the new list alone.
  application.takeRaised('onPlaylistUpdate');
  const load = vi.spyOn(loading, 'loadVideoIntoPlayer');
  const cue = vi.spyOn(loading, 'cueVideoData');
  playlists.cueOnly = cueOnly;
  playlists.openPlaylist(['a', 'b'], 1);
  vi.advanceTimersByTime(0);
  // The ids were known from the start, so "b" has been opened already. This response makes the
  // list report itself ready again: that raises a second update, but the pending start has been
  // used up and nothing is loaded or cued twice.
  playlists.playlist!.applyPlaylistResponse({ title: 'Named', video: [{ encrypted_id: 'a' }, { encrypted_id: 'b' }] });
  expect(getVideoId()).toBe('b');
  expect([load, cue].map(({ mock }) => mock.calls.length)).toEqual(cueOnly ? [0, 1] : [1, 0]);
  expect(application.takeRaised('onPlaylistUpdate')).toHaveLength(2);
});

test.for(['cuePlaylist', 'loadPlaylist'] as const)('%s during an ad is about the video', (opening) => {
  const { players } = start();
  // Makes the ad player the presenting one. Without an explicit target, the list's video would end
  // up in it.
  players.setPresentingPlayer(PlayerTypes.Ad);
  new PublicPlayerApi(application, PlayerTypes.Main)[opening](['a', 'b']);
  expect([getVideoId(), players.getPlayerByType(PlayerTypes.Ad)!.videoData.videoId]).toEqual(['a', undefined]);
});

// `expected` holds the main video's id, its start time and the application state. An array of ids
// is known at once, so its video is opened before the command arrives. With `{ list: 'PLx' }` the
// command comes first: play, pause and stop change `cueOnly`, and `seekTo` leaves 30 in the empty
// player's `startSeconds`, which `startPlaylist` carries over to "a".
test.for<[opening: 'cuePlaylist' | 'loadPlaylist', list: unknown, command: string, arg: unknown, expected: unknown[]]>([
  ['cuePlaylist', ['a', 'b'], 'playVideo', undefined, ['a', 0, AppStates.Started]],
  ['cuePlaylist', ['a', 'b'], 'playVideoAt', 1, ['b', 0, AppStates.Started]],
  ['loadPlaylist', ['a', 'b'], 'seekTo', 30, ['a', 30, AppStates.Started]],
  ['loadPlaylist', ['a', 'b'], 'stopVideo', undefined, ['a', 0, AppStates.Cued]],
  ['cuePlaylist', { list: 'PLx' }, 'playVideo', undefined, ['a', 0, AppStates.Started]],
  ['cuePlaylist', { list: 'PLx' }, 'seekTo', 30, ['a', 30, AppStates.Started]],
  ['loadPlaylist', { list: 'PLx' }, 'pauseVideo', undefined, ['a', 0, AppStates.Cued]],
  ['loadPlaylist', { list: 'PLx' }, 'stopVideo', undefined, ['a', 0, AppStates.Cued]],
])('%s(%o) and at once %s(%s) on an empty player', ([opening, list, command, arg, expected]) => {
  vi.useFakeTimers();
  // Keeps the request from being sent, so the list stays unloaded until the response below is
  // applied.
  vi.spyOn(XMLHttpRequest.prototype, 'send').mockReturnValue();
  const { playlists, players, states } = start();
  states.enterCuedMode();
  const api = makeHostApi();
  api[opening](list);
  api.handleExternalCall(command, [arg]);
  vi.advanceTimersByTime(0);
  playlists.playlist!.applyPlaylistResponse({ video: [{ encrypted_id: 'a' }, { encrypted_id: 'b' }] });
  expect([getVideoId(), players.getMainVideoData().startSeconds, states.appState]).toEqual(expected);
  // A play command on an empty player fails with an error unless it is held back for the list that
  // is coming.
  expect(application.takeRaised('onError')).toEqual([]);
});

// A stop sets `cueOnly`, so "a" is merely cued. After a pause, the play command clears the field
// again, and "a" starts.
test.for([
  [['stopVideo'], AppStates.Cued],
  [['pauseVideo', 'playVideo'], AppStates.Started],
] as const)('%o while the list is loading counts for the list, not only for the last video', ([commands, expected]) => {
  vi.spyOn(XMLHttpRequest.prototype, 'send').mockReturnValue();
  const { loading, playlists, states } = start();
  loading.loadVideoFromVars({ video_id: 'z', autoplay: '1' });
  const api = makeHostApi();
  api.loadPlaylist({ list: 'PLx' });
  for (const command of commands) api[command]();
  playlists.playlist!.applyPlaylistResponse({ video: [{ encrypted_id: 'a' }] });
  expect([getVideoId(), states.appState]).toEqual(['a', expected]);
});

test('a list that is loading still starts after the viewer has dragged the progress bar, which pauses the last video', () => {
  vi.spyOn(XMLHttpRequest.prototype, 'send').mockReturnValue();
  const { loading, playlists, states } = start();
  loading.loadVideoFromVars({ video_id: 'z', autoplay: '1' });
  makeHostApi().loadPlaylist({ list: 'PLx' });
  // These commands come from the player's own controls and not from the host page. They are about
  // "z", and the waiting list must start regardless.
  const viewerApi = new PlayerModuleApi(application);
  viewerApi.pauseVideo();
  viewerApi.playVideo();
  playlists.playlist!.applyPlaylistResponse({ video: [{ encrypted_id: 'a' }] });
  expect([getVideoId(), states.appState]).toEqual(['a', AppStates.Started]);
});

// A list with an id holds the command back, and the error is reported when the list fails. An
// empty array has neither id nor videos and will never load, so nothing is held back for it. In
// either case the host must hear one error, not two.
test.for([
  ['playVideo', { list: 'PLx' }],
  ['playVideo', []],
  ['nextVideo', { list: 'PLx' }],
] as const)('%s ends with an error when there is no such list as %o', ([command, list]) => {
  vi.spyOn(XMLHttpRequest.prototype, 'send').mockReturnValue();
  const { playlists, states } = start();
  const api = new PublicPlayerApi(application, 1);
  states.enterCuedMode();
  api.cuePlaylist(list);
  api[command]();
  playlists.playlist!.publish('error');
  expect(application.takeRaised('onError')).toEqual([[2]]);
});

test('the host hears when the list beside the first video has come, and when its order changes', () => {
  vi.spyOn(XMLHttpRequest.prototype, 'send').mockReturnValue();
  const { playlists } = start({ video_id: 'a', list: 'PLx' });
  new InitialVideo(application).setInitialVideoData();
  new InitialVideo(application).followInitialPlaylist();
  // The request is blocked, so the list is still on its way and there is nothing to report yet.
  expect(application.takeRaised('onPlaylistUpdate')).toHaveLength(0);
  playlists.playlist!.applyPlaylistResponse({ video: [{ encrypted_id: 'a' }, { encrypted_id: 'b' }] });
  expect(application.takeRaised('onPlaylistUpdate')).toHaveLength(1);
  const api = new PublicPlayerApi(application, 1);
  api.setShuffle(true);
  expect(application.takeRaised('onPlaylistUpdate')).toHaveLength(1);
  // Pages may react to "onPlaylistUpdate" with another call of `setShuffle`.
  api.setShuffle(true);
  // The order is the same as before, so a further event would send such a page into an endless
  // exchange with the player.
  expect(application.takeRaised('onPlaylistUpdate')).toHaveLength(0);
});

// Autoplay means that the list should have played, so its failure leaves the viewer without a
// video and is reported. Without autoplay nothing was due to start, and the failure stays silent.
test.for([
  ['1', [[2]]],
  [undefined, []],
])('a page with autoplay %o and only a list that is gone hears %j', ([autoplay, errors]) => {
  vi.spyOn(XMLHttpRequest.prototype, 'send').mockReturnValue();
  const { playlists, states } = start({ list: 'PLgone', autoplay });
  new InitialVideo(application).followInitialPlaylist();
  states.enterCuedMode();
  playlists.playlist!.publish('error');
  expect(application.takeRaised('onError')).toEqual(errors);
});

test.for([
  ['plays', '1', AppStates.Started],
  ['waits', undefined, AppStates.Cued],
])('a list that the page has named instead of a video %s', ([, autoplay, expected]) => {
  vi.useFakeTimers();
  const { states } = start({ playlist: 'x,y', autoplay });
  new InitialVideo(application).followInitialPlaylist();
  vi.advanceTimersByTime(0);
  expect([getVideoId(), states.appState]).toEqual(['x', expected]);
});

// The first two rows lie on either side of a limit: 16 characters count as a stored list's id and
// get the prefix "PL", while 15 are taken as video ids. In the third, `video_id` isn't among the
// opening keys, and the index 0 is dropped because it is falsy. `toEqual` ignores keys whose value
// is undefined, such as `index` in the first two.
test.for<[argument: unknown, expected: object]>([
  ['0123456789abcdef', { list: 'PL0123456789abcdef' }],
  ['0123456789abcde', { playlist: '0123456789abcde' }],
  [{ list: 'PLx', index: 0, video_id: 'z' }, { list: 'PLx' }],
])('the argument %o names a list', ([argument, expected]) => {
  const { playlists } = start();
  const replace = vi.spyOn(playlists, 'replacePlaylist').mockImplementation(() => {});
  playlists.openPlaylist(argument);
  expect(replace.mock.calls[0][0]).toEqual(expected);
});

test('loading a single video or failing to fetch an unknown list leaves no list behind', () => {
  const { loading, playlists } = start();
  playlists.replacePlaylist({ playlist: 'a,b', fetch: 0 });
  // This list's ids are known, so it can play without further data and the error is ignored. The
  // list "PLx" below has no videos, so the same error removes it.
  playlists.playlist!.publish('error');
  expect(playlists.playlist?.length).toBe(2);

  loading.loadVideoFromVars({ video_id: 'z' });
  expect(playlists.playlist).toBeNull();
  expect(application.takeRaised('onPlaylistUpdate')).toHaveLength(1);

  playlists.replacePlaylist({ list: 'PLx', fetch: 0 });
  playlists.playlist!.publish('error');
  expect(playlists.playlist).toBeNull();
  expect(application.takeRaised('onPlaylistUpdate')).toHaveLength(1);
});

test("a watch page's own list is followed, and moved as soon as the page can", () => {
  const { playlists } = start({ is_embed: '0', el: undefined });
  // The page hasn't defined its function yet, so its name is remembered as the pending command.
  playlists.playNextVideo();
  const next = vi.fn();
  const video = [{ encrypted_id: 'a' }, { encrypted_id: 'd' }];
  setPageGlobal('zv.www.watch.lists', { getState: () => ({ list: 'PLx', index: 1, video }), next });
  // Asking for the next video first syncs with the page. That takes over index 1 of 2 videos,
  // which is the last one, and then runs the remembered command. The command is forgotten on being
  // run, so the second sync below doesn't repeat it.
  expect(playlists.hasNextVideo()).toBe(false);
  expect(playlists.playlist).toMatchObject({ index: 1, length: 2 });
  expect(next).toHaveBeenCalledOnce();
  playlists.syncExternalPlaylist();
  expect(next).toHaveBeenCalledOnce();

  // A state without a list id means that the page has closed its list, so the player drops its own
  // as well.
  setPageGlobal('zv.www.watch.lists.getState', () => ({}));
  playlists.syncExternalPlaylist();
  expect(playlists.playlist).toBeNull();
});

test.for([
  ['the same list keeps the video', 'abc', 'c'],
  ['another list brings its own', 'abd', 'b'],
])('in fullscreen, where the player may be ahead of the page, %s', ([, ids, expected]) => {
  const { fullscreen, playlists } = start({ is_embed: '0', el: undefined });
  const playlist = playlists.playlist!;
  // Fixes the shuffled order, so that "c" gets the same place in each run.
  vi.spyOn(Math, 'random').mockReturnValue(0);
  playlist.setShuffle(true);
  playlist.selectVideo({ videoId: 'c' });
  // The case needs a place that differs from the page's index 2. Otherwise it would pass even if
  // the index weren't translated through `order`.
  expect(playlist.index).not.toBe(2);
  fullscreen.applyFullscreenMode(FullscreenMode.Faux);
  // The page says index 1, while the player is at "c", which is index 2 in the page's order. With
  // "abc" the page has "c" there too, so the player's video stays. With "abd" it has "d" there, so
  // the page's index 1 wins and gives "b".
  const state = { list: 'PLx', index: 1, video: [...ids].map((id) => ({ encrypted_id: id })) };
  setPageGlobal('zv.www.watch.lists.getState', () => state);
  playlists.syncExternalPlaylist();
  expect(playlist.getVideoIdAt(playlist.index)).toBe(expected);
});
