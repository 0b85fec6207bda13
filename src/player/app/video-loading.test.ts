/*
 * Exercises the paths by which a video gets into a player: loading, cueing, reloading, stopping,
 * choosing from inside the player and taking over from the queue. A test builds a
 * `FakeApplication` through `start`, drives its loading or queue object, and then reads the
 * players, the application's state and the events that `takeRaised` hands out. The application is
 * kept in a shared variable so that `afterEach` can dispose of it. As `start` overwrites that
 * variable, a test that needs several applications has to dispose of the earlier ones itself.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { setPageGlobal } from '../../base/page/page-globals';
import { AppStates, PlayerTypes } from '../../base/values/player-numbers';
import { AudioTrack, LanguageInfo } from '../../media/language-tracks';
import { PlayerState, StateFlag } from '../state/player-state';
import { FakeApplication } from './fake-application';

let application: FakeApplication;

function start(args: Record<string, unknown> = {}): FakeApplication {
  application = new FakeApplication(args);
  return application;
}

afterEach(() => {
  application.dispose();
  // The hook is set as a global of the page and not on the application, so it is taken back
  // separately. Otherwise `openVideo` in a later test could still call it.
  setPageGlobal('zv.player.exports.navigate', undefined);
  vi.restoreAllMocks();
});

test('a loaded video plays, a cued one waits, and the host hears of both', () => {
  const { loading, players, states } = start();
  expect(loading.loadVideoFromVars({ video_id: 'a' })).toBe(true);
  expect(players.getMainVideoData().videoId).toBe('a');
  expect(states.appState).toBe(AppStates.Started);
  // `startInitialPlayback` reports buffering as its last step, so this also shows that the start
  // ran to its end.
  expect(application.takeRaised('onStateChange')).toEqual([[3]]);

  loading.cueVideoFromVars({ video_id: 'b' });
  expect(states.appState).toBe(AppStates.Cued);
  expect(players.mainPlayer.loading.playbackRequested).toBe(false);
  // `takeRaised` returns just what was raised since the last call for the same event, so the 3 of
  // the loaded video doesn't show up again.
  expect(application.takeRaised('onStateChange')).toEqual([[-1], [5]]);

  // Without an id the video fails `validateVideoData`, so `startVideo` returns before it starts
  // anything, and the host gets an error instead of a new state.
  expect(loading.loadVideoFromVars({})).toBe(false);
  expect(application.takeRaised('onError')).toEqual([[2]]);
});

test('a reload goes on where the video was, keeps its list and its sound, and is not repeated while it runs', () => {
  const { loading, players, playlists } = start();
  playlists.replacePlaylist({ list: 'PLx', video: [{ encrypted_id: 'a' }], fetch: 0 });
  // The last argument keeps the playlist that was just set. Without it, `followVars` would run on
  // variables that name no list.
  loading.loadVideoFromVars({ video_id: 'a', oauth_token: 't', reload_count: 2 }, PlayerTypes.Main, true);
  const player = players.mainPlayer;
  vi.spyOn(player.seeking, 'getCurrentTime').mockReturnValue(12.5);
  player.quality.setAudioTrack(new AudioTrack('140.1', new LanguageInfo('German', 'de.1', false)));
  // The mock also skips `startVideo`, the place where `reloading` is set back to false. The first
  // reload therefore seems to go on, and a further request is turned away in `announceReload`.
  const load = vi.spyOn(loading, 'loadVideoIntoPlayer').mockReturnValue(true);
  player.publish('signatureexpired');
  loading.reloadVideo('signature');
  expect(load).toHaveBeenCalledOnce();
  // The values come from `buildReloadVars`: the mocked time becomes the start, the language's id
  // and not the track's own id names the sound, and the count grows from 2 to 3.
  expect(load.mock.calls[0][0]).toMatchObject({
    videoId: 'a',
    startSeconds: 12.5,
    audioTrackId: 'de.1',
    oauthToken: 't',
    isAutoplay: true,
    reloadCount: 3,
    reloadReason: 'signature',
  });
  expect(playlists.playlist?.getPlaylistId()).toBe('PLx');

  load.mockRestore();
  // A real load that passes validation ends the reload. The spy is set after it, so it counts
  // nothing but the reload below, which must get through again.
  loading.loadVideoFromVars({ video_id: 'a' });
  const reload = vi.spyOn(loading, 'loadVideoFromVars');
  loading.reloadVideo('signature');
  expect(reload).toHaveBeenCalledOnce();
});

test('a live video is reloaded at its head, or where its viewer has gone back to', () => {
  const { loading, players } = start();
  loading.loadVideoFromVars({ video_id: 'a', live_playback: '1' }, PlayerTypes.Main);
  // For live videos `buildReloadVars` asks `live.place` and not the current time of `seeking`.
  const findPlace = vi.spyOn(players.mainPlayer.live.place, 'find').mockReturnValue(undefined);
  const load = vi.spyOn(loading, 'loadVideoFromVars').mockReturnValue(true);
  const reload = (place?: number) => {
    findPlace.mockReturnValue(place);
    // `loadVideoFromVars` is mocked, so nothing resets the flag after a reload. Without this line
    // the second call would return early, and `lastCall` would still hold the first call's
    // variables.
    Object.assign(loading, { reloading: false });
    loading.reloadVideo('network');
    return load.mock.lastCall![0];
  };
  expect(reload(1_600_000_000)).toMatchObject({ start: 1_600_000_000, resume: '1' });
  // With no place found, both fields are left out together, so no start time is forced on the live
  // video.
  const vars = reload();
  expect([vars.start, vars.resume]).toEqual([undefined, undefined]);
});

test('a stopped video can be played again', () => {
  const { loading, players, states } = start();
  loading.loadVideoFromVars({ video_id: 'a', oauth_token: 't' });
  players.mainPlayer.states.setPlayerState(new PlayerState(StateFlag.Playing));
  loading.stopPlayback();
  expect(players.mainPlayer.states.state.isPlaying()).toBe(false);
  // The stop cues a new `VideoData` made from the id and the token. A copy without the token would
  // lose what the video was loaded with.
  expect(players.getMainVideoData()).toMatchObject({ videoId: 'a', oauthToken: 't' });
  expect(states.appState).toBe(AppStates.Cued);
  application.takeRaised('onStateChange');
  // The main video is now the very object that the first stop stored, and the state is still
  // `Cued`, so `stopPlayback` returns before it cues or reports again.
  loading.stopPlayback();
  expect(application.takeRaised('onStateChange')).toEqual([]);
});

// Cueing and loading name the main player here. Without a type, the load would go to the presented
// player, which is the camera.
test.for<[name: string, open: (application: FakeApplication) => void]>([
  ['stopped', ({ loading }) => loading.stopPlayback()],
  ['cued', ({ loading }) => loading.cueVideoFromVars({ video_id: 'b' }, PlayerTypes.Main)],
  ['loaded', ({ loading }) => loading.loadVideoFromVars({ video_id: 'b' }, PlayerTypes.Main)],
])('another camera is over when a video is %s', ([, open]) => {
  const { loading, players } = start();
  loading.loadVideoFromVars({ video_id: 'a' });
  players.setPresentingPlayer(PlayerTypes.Camera);
  loading.loadVideoFromVars({ video_id: 'c' }, PlayerTypes.Camera, true);
  // Kept in a variable because `open` changes the presented player, and the old one must still be
  // checked for disposal.
  const camera = players.presentingPlayer;
  open(application);
  expect(players.presentingPlayer).toBe(players.mainPlayer);
  expect(camera?.isDisposed()).toBe(true);
});

test('a clip that has ended does not end again when the next video takes its place', () => {
  const { cueEvents, events, loading, players } = start();
  loading.loadVideoFromVars({ video_id: 'a', end: 10 });
  const { cueRanges, seeking, states } = players.mainPlayer;
  cueEvents.addApiCueRange('last words', 9, 20);
  // At 10 the playback is inside the range from 9 to 20 and also at the clip's end, so both are
  // due as soon as the ranges start.
  vi.spyOn(seeking, 'getCurrentTime').mockReturnValue(10);
  states.setPlayerState(new PlayerState(StateFlag.Playing));
  // Ranges and states go into one list, so that their order can be checked, too.
  const heard: unknown[] = [];
  players.mainPlayer.subscribe('statechange', ({ state }) => heard.push(state.toApiPlayerState()));
  events.internalChannel.subscribe('crn_appapi', ({ id }) => heard.push(id));
  cueRanges.start();
  expect(heard).toEqual(['last words', 2, 0]);
  loading.loadVideoFromVars({ video_id: 'b' });
  // Neither the range nor the ended state comes again, because `abortPlayback` resets the ranges
  // before `stopVideo` changes the state.
  expect(heard.slice(3)).toEqual([-1, -1]);
});

// Goes through the three outcomes of `openVideo` in turn: the page navigates, the host gets
// `onPlayVideo`, or an embedded player loads the video itself.
test('a video chosen inside the player goes to whoever shows videos on this page', () => {
  const visited: string[] = [];
  setPageGlobal('zv.player.exports.navigate', (url: string) => visited.push(url));
  start().loading.openVideo('b', { itct: 'x' });
  expect(visited).toEqual([expect.stringMatching(/\/watch\?v=b$/)]);
  application.dispose();

  start({ external_play_video: '1' }).loading.openVideo('b', { itct: 'x' }, 'PLx');
  // `lact` is the time since the last activity and differs from run to run, so any number will do.
  const data = { itct: 'x', lact: expect.any(Number), vis: 0 };
  expect(application.takeRaised('onPlayVideo')).toMatchObject([[{ videoId: 'b', sessionData: data, listId: 'PLx' }]]);
  application.dispose();

  const { loading, players } = start({ is_embed: '1', el: 'embedded' });
  loading.openVideo('b');
  expect(players.getMainVideoData().videoId).toBe('b');
  expect(() => loading.openVideo(undefined)).toThrow('Playback source is invalid');
});

test('a queued video takes over at its time with the player that was prepared for it', () => {
  const { loading, players, queue } = start();
  loading.loadVideoFromVars({ video_id: 'a' });
  queue.enqueueVideo({ video_id: 'b' }, undefined, 5000);
  queue.enqueueVideo({ video_id: 'c' }, undefined, 5000);
  // Queueing `c` replaces `b` along with its cue range. Two ranges would mean that the replaced
  // video could still come up.
  expect(players.mainPlayer.cueRanges.getCueRanges()).toHaveLength(1);
  const first = players.mainPlayer;

  // Starts the queued video directly instead of waiting for its time.
  queue.startQueuedVideo();
  expect(queue.isQueueEmpty()).toBe(true);
  expect(first.isDisposed()).toBe(true);
  expect(players.presentingPlayer).toBe(players.mainPlayer);
  // `isPreload` shows that the data belongs to the prepared player and wasn't loaded anew into the
  // old one.
  expect(players.getMainVideoData()).toMatchObject({ videoId: 'c', isPreload: true });

  // A video whose start time has passed starts at once. It must not start again later.
  queue.enqueueVideo({ video_id: 'd' }, undefined, 0);
  expect(players.getMainVideoData().videoId).toBe('d');
  expect(queue.isQueueEmpty()).toBe(true);
});
