/*
 * Drives a fake application through the events that its video players raise, and checks what the
 * host page hears and which video follows. Each test begins with start(), which loads video "a"
 * and forgets the events of that load, so that the checks see just what the test causes. The
 * application is kept in a shared variable, which lets afterEach dispose it. The end of a video is
 * handled in a later task, so tests about it wait with nextTask or poll.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { setPageGlobal } from '../../base/page/page-globals';
import { AppStates, PlayerTypes } from '../../base/values/player-numbers';
import type { MediaFormat } from '../../media/media-format';
import { VideoData } from '../../videodata/video-data';
import { AFTER_MEDIA_END, CueRange } from '../cues/cue-range';
import type { AdModule, RemoteModule } from '../modules/module-types';
import { PlayerState, StateFlag } from '../state/player-state';
import { FakeApplication } from './fake-application';

let application: FakeApplication;

function start(args: Record<string, unknown> = {}, videoArgs: Record<string, unknown> = {}): FakeApplication {
  application = new FakeApplication(args);
  application.loading.loadVideoFromVars({ video_id: 'a', ...videoArgs });
  application.raised.length = 0;
  return application;
}

/** Waits for the task that runs after the end of a video. */
const nextTask = () => new Promise((resolve) => setTimeout(resolve));

const setState = (flags: number) => application.players.mainPlayer.states.setPlayerState(new PlayerState(flags));

afterEach(() => {
  application.dispose();
  // A page global would outlast the disposed application and reach the next test.
  setPageGlobal('zvcsi', undefined);
  vi.restoreAllMocks();
});

// The columns are the error code, the number for the host and the days that have passed. A code
// without its own number, such as "fmt.unplayable", falls back to 5.
test.for([
  ['api.invalidparam', 2, 0],
  ['auth', 150, 6],
  ['fmt.unplayable', 5, 8],
] as const)('the error %s reaches the host as %d, after %d days with the advice to reload', ([code, number, days]) => {
  const { players } = start();
  const now = Date.now();
  // Moves the clock after start() has created the config. Six days are 518,400,000 ms, which is
  // below the limit of 604,800,000; eight days are 691,200,000 and bring the request to reload.
  vi.spyOn(Date, 'now').mockReturnValue(now + days * 86_400_000);
  players.mainPlayer.recovery.setPlayerError(code);
  expect(application.takeRaised('onError')).toEqual([[number]]);
  expect(application.takeRaised('onDetailedError')).toMatchObject([[{ errorCode: code }]]);
  expect(application.takeRaised('onReloadRequired')).toHaveLength(days > 7 ? 1 : 0);
});

test('while a second screen plays, the host hears of no failure here, and no video starts here after it', () => {
  const { players, slots } = start();
  slots.remote = { loaded: true } as RemoteModule;
  const { mainPlayer } = players;
  mainPlayer.recovery.setPlayerError('net.retryexhausted');
  // This player still wants to play. The handler for "playbackready" must remove Playing and
  // Buffering instead of starting playback, or the video would run here beside the second screen.
  setState(StateFlag.Unstarted | StateFlag.Playing | StateFlag.Buffering);
  mainPlayer.publish('playbackready', mainPlayer);
  const load = vi.spyOn(application.loading, 'loadVideoIntoPlayer');
  mainPlayer.publish('reloadrequired');
  expect(load).not.toHaveBeenCalled();
  expect([application.takeRaised('onError'), application.takeRaised('onStateChange')]).toEqual([[], []]);
  expect(mainPlayer.states.state.isEffectivelyPlaying()).toBe(false);
  // An invalid call never reaches the second screen.
  mainPlayer.recovery.setPlayerError('api.invalidparam');
  expect(application.takeRaised('onError')).toEqual([[2]]);
  // The stub has no field but "loaded", so it leaves the slot before afterEach disposes the
  // application.
  slots.remote = null;
});

test('a video that fails under an ad takes the screen, so that it can go on later', () => {
  const { modules, players } = start();
  players.setPresentingPlayer(PlayerTypes.Ad);
  // The error reaches the main player's handlers even while the ad is shown, and they abort the
  // playback. Destroying the ad module then has to end the ad's turn on the screen, which this
  // function does.
  modules.destroyAdModule = () => players.stopPresentingPlayer(PlayerTypes.Ad);
  players.mainPlayer.recovery.setPlayerError('net.retryexhausted');
  expect(players.presentingPlayer).toBe(players.mainPlayer);
});

test('the host hears a quality once for each video, whatever formats bring it', () => {
  const { events, loading, players } = start();
  const heard: unknown[] = [];
  events.publicChannel.subscribe('onPlaybackQualityChange', (quality) => heard.push(quality));
  const showFormats = (...qualities: string[]) => {
    const { mainPlayer } = players;
    for (const quality of qualities) {
      mainPlayer.videoData.videoFormat = { video: { quality } } as MediaFormat;
      // The handler reads the quality from the presenting player, so the format must be set before
      // this event.
      mainPlayer.publish('internalvideoformatchange', mainPlayer.videoData, false);
    }
  };
  // The repeated "hd1080" goes to the internal channel alone. "large" and the return to "hd1080"
  // each differ from the last reported quality, so the host hears three events here.
  showFormats('hd1080', 'hd1080', 'large', 'hd1080');
  loading.loadVideoFromVars({ video_id: 'b' });
  // The quality is the same as before, but it belongs to another VideoData object, so the host
  // hears it again.
  showFormats('hd1080');
  expect(heard).toEqual(['hd1080', 'large', 'hd1080', 'hd1080']);
});

test('after the ads at its end the host hears that the video has ended, and the list moves on', async () => {
  const { events, players, playlists } = start({ is_embed: '1', el: 'embedded' });
  playlists.replacePlaylist({ list: 'PLx', video: [{ video_id: 'a' }, { video_id: 'b' }], fetch: 0 });
  // Adds a cue range after the end of the video, as the ad module does if there are ads after the video.
  const { cueRanges } = players.mainPlayer;
  // The namespace "ad" makes the event for entering this range "crn_ad", which the listener below
  // uses to show the ad.
  const range = new CueRange(AFTER_MEDIA_END, AFTER_MEDIA_END, { namespace: 'ad' });
  cueRanges.start();
  cueRanges.addCueRanges([range]);
  events.internalChannel.subscribe('crn_ad', () => players.setPresentingPlayer(PlayerTypes.Ad));
  events.internalChannel.subscribe('presentingplayerstatechange', ({ state }) =>
    application.states.reportPlayerState(state),
  );
  // When the scheduled task asks whether the video is over, the ad is presenting. The answer is
  // no, and the list stays at "a".
  setState(StateFlag.Ended | StateFlag.Playing);
  await nextTask();
  expect([players.getMainVideoData().videoId, application.takeRaised('onStateChange')]).toEqual(['a', []]);

  players.stopPresentingPlayer(PlayerTypes.Ad);
  expect(application.takeRaised('onStateChange')).toEqual([[0]]);
  // The report of the end comes at once, but the move to the next video is decided in a later
  // task, so this has to poll.
  await expect.poll(() => players.getMainVideoData().videoId).toBe('b');
});

test('the host hears of the end once it is known that there is no ad for it', async () => {
  const { events, players, reactions, slots, states } = start();
  let isEndPending = true;
  // While this returns true, the video doesn't count as over. The function reads the variable at
  // each call, so the assignment below changes the answer.
  slots.ad = { isEndPending: () => isEndPending } as unknown as AdModule;
  events.internalChannel.subscribe('presentingplayerstatechange', ({ state }) => states.reportPlayerState(state));
  setState(StateFlag.Ended | StateFlag.Playing);
  expect(application.takeRaised('onStateChange')).toEqual([]);
  isEndPending = false;
  // Waits for a task of its own before it looks at the state again and reports the end.
  reactions.onReturnFromAd();
  await expect.poll(() => application.takeRaised('onStateChange')).toEqual([[0]]);
  expect(players.mainPlayer.states.state.hasStateFlag(StateFlag.Ended)).toBe(true);
  slots.ad = null;
});

test('at the live head a buffering player falls back to normal speed', () => {
  const { players } = start({}, { live_playback: '1' });
  const { live, states } = players.mainPlayer;
  const isAtLiveHead = vi.spyOn(live, 'isAtLiveHead').mockReturnValue(false);
  // Both rounds play at 1.5 and then begin to buffer. Away from the live head the rate stays; at
  // the head it falls to 1, because the player has used up all media that exists so far.
  for (const [atHead, rate] of [
    [false, 1.5],
    [true, 1],
  ] as const) {
    isAtLiveHead.mockReturnValue(atHead);
    players.mainPlayer.setRate(1.5);
    // Clears Buffering first. The handler reacts to the flag being newly set, so without this step
    // the second round would bring no change.
    states.setPlayerState(new PlayerState(StateFlag.Playing));
    states.setPlayerState(new PlayerState(StateFlag.Playing | StateFlag.Buffering));
    expect(players.mainPlayer.playbackRate).toBe(rate);
  }
});

test('at its end an embedded video gives way to the next of its list, and the last one leaves fullscreen', async () => {
  const { elements, players, playlists } = start({ is_embed: '1', el: 'embedded' });
  const exit = vi.spyOn(elements.mediaElement!, 'exitElementFullscreen').mockImplementation(() => {});
  playlists.replacePlaylist({ list: 'PLx', fetch: 0, video: [{ video_id: 'a' }, { video_id: 'b' }] });
  setState(StateFlag.Playing);
  setState(StateFlag.Ended);
  await nextTask();
  expect(players.getMainVideoData().videoId).toBe('b');
  expect(exit).not.toHaveBeenCalled();
  // Only a newly set Ended flag counts, so "b" plays before it ends. It has no successor, and
  // moveOn() then leaves fullscreen instead.
  setState(StateFlag.Playing);
  setState(StateFlag.Ended);
  await nextTask();
  expect(exit).toHaveBeenCalledOnce();
});

test('the list also goes on when the video ends as another camera shows it', async () => {
  const { players, playlists } = start({ is_embed: '1', el: 'embedded' });
  playlists.replacePlaylist({ list: 'PLx', fetch: 0, video: [{ video_id: 'a' }, { video_id: 'b' }] });
  players.setPresentingPlayer(PlayerTypes.Camera);
  // The end is set on the camera's player, not on the main one. It counts because the check looks
  // at the presenting player and excludes only ads.
  players.presentingPlayer!.states.setPlayerState(new PlayerState(StateFlag.Ended));
  await nextTask();
  expect([players.presentingPlayer?.playerType, players.getVideoData().videoId]).toEqual([PlayerTypes.Main, 'b']);
});

// The columns are the name, what the host does on hearing of the end, the video that is there
// afterwards, and the states that the host hears in order.
test.for<[name: string, answer: (application: FakeApplication) => void, videoId: string, states: number[]]>([
  ['the list goes on', () => {}, 'b', [0, -1, 3]],
  ['the host plays another video', ({ loading }) => loading.loadVideoFromVars({ video_id: 'z' }), 'z', [0, -1, 3]],
  ['the host stops', ({ loading }) => loading.stopPlayback(), 'a', [0, -1, 5]],
])('the host hears of the end first, and in order what follows when %s', async ([, answer, videoId, states]) => {
  const { events, players, playlists } = start({ is_embed: '1', el: 'embedded' });
  playlists.replacePlaylist({ list: 'PLx', fetch: 0, video: [{ video_id: 'a' }, { video_id: 'b' }] });
  events.internalChannel.subscribe('presentingplayerstatechange', ({ state }) =>
    application.states.reportPlayerState(state),
  );
  const heard: unknown[] = [];
  const videos: unknown[] = [];
  events.publicChannel.subscribe('onStateChange', (state) => {
    heard.push(state);
    const noteVideo = () => videos.push(players.getMainVideoData().videoId);
    noteVideo();
    // The host answers only the end. Its answer raises further states, and answering those as well
    // would load or stop again and again.
    if (state !== 0) return;
    // Hosts in other windows get the event in a later task.
    setTimeout(noteVideo);
    // Runs while state 0 is still being delivered. States that the answer raises wait until all
    // listeners have got the 0.
    answer(application);
  });
  setState(StateFlag.Ended | StateFlag.Playing);
  await nextTask();
  await nextTask();
  expect([players.getMainVideoData().videoId, heard]).toEqual([videoId, states]);
  // The entries are the video at state 0, in the host's later task, at -1 and at 3. The second "a"
  // shows that the list doesn't move on before hosts in other windows have heard of the end.
  if (videoId === 'b') expect(videos).toEqual(['a', 'a', 'b', 'b']);
});

test('a second screen moves through the list by itself', () => {
  const { players, playlists } = start({ is_embed: '1', el: 'embedded' });
  const playNextOnReceiver = vi.fn();
  playlists.replacePlaylist({ list: 'PLx', fetch: 0, video: [{ video_id: 'a' }, { video_id: 'b' }] });
  // With a loaded remote module the video never counts as over on this side, so moveOn() isn't
  // reached.
  application.slots.remote = { loaded: true, playNextOnReceiver } as unknown as RemoteModule;
  setState(StateFlag.Ended);
  expect([players.getMainVideoData().videoId, playNextOnReceiver.mock.calls]).toEqual(['a', []]);
});

test('a seek starts a cued video at its target', () => {
  const { loading, players, states } = start();
  // In the Cued state a seek stores its target as the start position and begins playback, without
  // a "seekto" event.
  loading.cueVideoFromVars({ video_id: 'b' });
  players.mainPlayer.publish('seekto', players.mainPlayer, 30);
  expect(players.getMainVideoData().startSeconds).toBe(30);
  expect(states.appState).toBe(AppStates.Started);
  expect(application.takeRaised('seekto')).toEqual([]);
  // The video has started by now, so this seek is published and leaves startSeconds alone.
  players.mainPlayer.publish('seekto', players.mainPlayer, 40);
  expect(application.takeRaised('seekto')).toEqual([[40]]);
});

test('formats that cannot play here are an error, unless the page is hidden', () => {
  const { players, visibility } = start();
  const { mainPlayer } = players;
  const videoData = new VideoData({ video_id: 'a', adaptive_fmts: 'itag=999' });
  mainPlayer.videoData = videoData;
  // Replaced so that the error isn't applied to the player, which goes through the same steps
  // again below.
  const setError = vi.spyOn(mainPlayer.recovery, 'setPlayerError').mockImplementation(() => {});
  const pause = vi.spyOn(mainPlayer.states, 'markDomPaused');
  const isBackground = vi.spyOn(visibility, 'isBackground').mockReturnValue(true);
  mainPlayer.raiseVideoDataChange('dataloaded');
  expect(pause).toHaveBeenCalledExactlyOnceWith('app_none_avail');
  expect(setError).not.toHaveBeenCalled();

  isBackground.mockReturnValue(false);
  mainPlayer.raiseVideoDataChange('dataloaded');
  const details = expect.stringMatching(/^nosupported\.1;a\.1;d\.0;f18\.0;c18\.[01];f43\.0;c43\.1;f133\.0;f140\.0$/);
  const messageKey = 'ZVP_HTML5_NO_AVAILABLE_FORMATS_FALLBACK';
  // "Once" covers both rounds: the hidden page paused the player and added no error.
  expect(setError).toHaveBeenCalledExactlyOnceWith('fmt.noneavailable', messageKey, details);
  expect(application.modules.createModulesForVideo).not.toHaveBeenCalled();
});
