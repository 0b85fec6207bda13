/*
 * Checks the player's API classes against a fake application: what they answer, which player or
 * module their commands reach, and what they store. Each test gets a fresh application from
 * `beforeEach`, and some call `start` again for other page arguments. Fakes are put directly into
 * the application's slots or players, and the expectations then look at the recorded calls or the
 * changed state. The variants of the API differ on purpose, so many tests run the same command
 * through two of them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getPreferredQuality } from '../../base/storage/player-settings';
import { removeStoredValue, setStoredValue } from '../../base/storage/stored-values';
import { PlayerTypes } from '../../base/values/player-numbers';
import { FormatSet } from '../../media/format-set';
import { AudioInfo, createFormatFromMimeType, MediaFormat } from '../../media/media-format';
import { FakeApplication } from '../app/fake-application';
import type { ModuleSlots } from '../modules/module-types';
import { PlayerState, StateFlag } from '../state/player-state';
import { AdPlayerApi } from './ad-api';
import { PlayerModuleApi } from './module-api';
import { PlayerApi } from './player-api';
import { PublicPlayerApi } from './public-player-api';

let application: FakeApplication;

/**
 * Replaces the current application. The old one is disposed of first, so a test can call this
 * again without leaving two alive; on the very first call there is none yet.
 */
function start(args: Record<string, unknown> = {}): void {
  application?.dispose();
  application = new FakeApplication(args);
}

beforeEach(() => start());
afterEach(() => {
  application.dispose();
  // The stored quality outlives the application, so it would otherwise change the outcome of the
  // next test.
  removeStoredValue('zv-player-quality');
});

// Each row is a method, its arguments and its answer while no video is loaded. The methods must
// give these neutral values instead of throwing, because pages may ask at any time.
test.for<[name: string, args: unknown[], answer: unknown]>([
  ['getPlayerState', [], -1],
  ['getPlaybackQuality', [], 'unknown'],
  ['getAvailableQualityLevels', [], []],
  ['getPlaylist', [], null],
  ['getPlaylistIndex', [], -1],
  ['getPlaylistId', [], null],
  ['getOptions', [], []],
  ['getOption', ['captions', 'track'], null],
  ['getCurrentTime', [], 0],
  ['getDuration', [], 0],
  ['getVideoLoadedFraction', [], 0],
  ['getVideoBytesTotal', [], 1],
  ['getSphericalProperties', [], {}],
  ['removeCueRange', ['x'], false],
  ['getAdState', [], -1],
  ['isNotServable', ['abc'], false],
  ['getMaxPlaybackQuality', [], 'unknown'],
  ['getUserPlaybackQualityPreference', [], 'auto'],
  ['getNumberOfStoryboardLevels', [], 0],
  ['getStoryboardLevel', [0], null],
  ['getStoryboardFrame', [0, 0], null],
  ['getStoryboardFrameIndex', [1, 0], -1],
  ['getCurrentPlaylistSequence', [], null],
  ['getPlayerResponse', [], null],
  ['getSubtitlesUserSettings', [], null],
  ['getVisibilityState', [], 0],
  ['isFastLoad', [], false],
  ['isQueueEmpty', [], true],
])('%s before anything is loaded', ([name, args, answer]) => {
  // Goes through the entry point for external calls, so the rows also check that each method can
  // be reached by its name.
  const api = new PlayerApi(application, 1);
  expect(api.handleExternalCall(name, args, 'https://www.zuvio.com')).toEqual(answer);
});

test('the volume stays within its range', () => {
  const api = new PublicPlayerApi(application, 1);
  // Too large or too small values are clamped (150 gives 100, -3 gives 0) and fractions are cut
  // off (42.9 gives 42). The last two aren't numbers and leave the volume at 42.
  const levels = [150, -3, 42.9, 'loud' as unknown as number, null as unknown as number].map((volume) => {
    api.setVolume(volume);
    return api.getVolume();
  });
  expect(levels).toEqual([100, 0, 42, 42, 42]);
  // Unmuting at volume 0 would still be silent, so the volume is raised to 5.
  api.setVolume(0);
  api.mute();
  api.unMute();
  expect([api.isMuted(), api.getVolume()]).toEqual([false, 5]);
  // The module API keeps the fraction that the public API cuts off.
  new PlayerModuleApi(application).setVolume(42.7);
  expect(api.getVolume()).toBe(42.7);
});

test('only the API of other pages marks the playback as started by a script', () => {
  const mainVideo = application.players.getMainVideoData();
  new PlayerApi(application, 1).seekTo(3);
  expect(mainVideo.startedByApi).toBe(false);
  new PublicPlayerApi(application, 1).seekTo(3);
  expect(mainVideo.startedByApi).toBe(true);
});

test('playback goes on where its host has only shown the target, but leaves a dragging viewer alone', () => {
  const { seeking, states } = application.players.mainPlayer;
  const completeSeek = vi.spyOn(seeking, 'completeSeek');
  const api = new PublicPlayerApi(application, 1);
  Object.assign(application, { hostApi: api });
  // The first round seeks through the module API, as a viewer who drags does, and `playVideo` must
  // leave that seek pending. The second round seeks through the host's own API, and there
  // `playVideo` completes it.
  for (const seeker of [new PlayerModuleApi(application), api]) {
    states.setPlayerState(new PlayerState(StateFlag.Paused | StateFlag.SeekPending));
    // In the second round this proves that the first one completed nothing, which the final count
    // alone couldn't tell.
    expect(completeSeek).not.toHaveBeenCalled();
    seeker.seekTo(3, false);
    api.playVideo();
  }
  expect(completeSeek).toHaveBeenCalledOnce();
});

test('the host pauses and follows another camera, whose states it hears', () => {
  const { players } = application;
  // Made for the main player, yet the answers below come from the camera player, because that one
  // presents.
  const api = new PublicPlayerApi(application, PlayerTypes.Main);
  Object.assign(application, { hostApi: api });
  players.setPresentingPlayer(PlayerTypes.Camera);
  const vars = { video_id: 'c', startSeconds: 7, length_seconds: '60' };
  application.loading.loadVideoFromVars(vars, PlayerTypes.Camera, true);
  const shown = createFormatFromMimeType('video/mp4', 'medium', '18', {});
  // No media is really loaded, so the shown format is supplied here to give the quality "medium".
  vi.spyOn(players.presentingPlayer!.quality.shown, 'get').mockReturnValue(shown);
  expect([api.getCurrentTime(), api.getDuration(), api.getPlaybackQuality()]).toEqual([7, 60, 'medium']);
  api.pauseVideo();
  expect(players.presentingPlayer?.states.state.isPausedByViewer()).toBe(true);
});

test('commands go to the module that is in charge', () => {
  const api = new PublicPlayerApi(application, 1);
  const ad = { publish: vi.fn() };
  const remote = { loaded: true, sendControlCommand: vi.fn() };
  Object.assign(application.slots, { ad });
  // This app state together with player 2 makes the ad the one that presents, so the play command
  // goes to its module.
  application.states.setAppState(3);
  application.players.setPresentingPlayer(2);
  api.playVideo();
  // The ad is still in place, so the pause command shows that a loaded remote module takes
  // precedence over it.
  application.slots.remote = remote as unknown as ModuleSlots['remote'];
  api.pauseVideo();
  expect([ad.publish.mock.calls, remote.sendControlCommand.mock.calls]).toEqual([
    [['control_play']],
    [['control_pause']],
  ]);
  // The fakes have only the members that this test needs, so they are taken out before `afterEach`
  // disposes of the application.
  Object.assign(application.slots, { ad: null, remote: null });
});

// A decoding error rules out the video that failed but no other one, while a network error rules
// out nothing, since another player wouldn't help.
test.for([
  ['fmt.decode', 'first', true],
  ['fmt.decode', 'other', false],
  ['net.badstatus', 'first', false],
] as const)('after %s another player is wanted for the video %s: %s', ([errorCode, videoId, answer]) => {
  start({ video_id: 'first' });
  application.loading.cueVideoFromVars({ video_id: 'first' }, 1);
  application.players.mainPlayer.recovery.setPlayerError(errorCode);
  expect(new PublicPlayerApi(application, 1).isNotServable(videoId)).toBe(answer);
});

test('the embed snippet has the size of the player', () => {
  // The quote in the id checks the escaping: it must become `%22`, or it would end the `src`
  // attribute early.
  start({ video_id: 'a"b' });
  application.loading.cueVideoFromVars({ video_id: 'a"b' }, 1);
  const api = new PublicPlayerApi(application, 1);
  expect(api.getVideoEmbedCode()).toBe(
    '<iframe width="640" height="360" src="https://www.zuvio.com/embed/a%22b" ' +
      'frameborder="0" allow="autoplay; encrypted-media" allowfullscreen></iframe>',
  );
  start({ fflags: 'enable_responsive_embed_snippet=true&embed_snippet_includes_version=true' });
  const code = new PublicPlayerApi(application, 1).getVideoEmbedCode();
  // The player is 640 by 360, and 360 / 640 is 56.25%. The nominal width follows from the same
  // proportions: 360 * 640 / 360 = 640.
  expect(code).toContain('padding-bottom:56.25%');
  expect(code).toContain('?ecver=2" style="position:absolute;width:100%;height:100%;left:0" width="640" height="360"');
});

/**
 * Makes a 16:9 video format. The width is derived from the height, for example 720 * 16 / 9 =
 * 1280.
 */
const picture = (itag: string, quality: string, height: number) =>
  createFormatFromMimeType('video/mp4', quality, itag, { width: String((height * 16) / 9), height: String(height) });
/**
 * A separate sound format makes a set adaptive. The last row below leaves it out to get a format
 * with both in one file.
 */
const sound = new MediaFormat('140', 'audio/mp4', { audio: new AudioInfo() });

// Without formats the choice is stored as it is. In the second row the preference, 1080p, isn't
// above the best quality of the video, so choosing 720p is a real step down and replaces it.
test.for<[formatSet: FormatSet | null, stored: string, chosen: string, expected: string]>([
  [null, '', 'hd720', 'hd720'],
  [new FormatSet([picture('137', 'hd1080', 1080)], [sound]), 'hd1080', 'hd720', 'hd720'],
  // The viewer chooses the best quality of this video, 720p. The higher preference, 1080p, stays stored.
  [new FormatSet([picture('136', 'hd720', 720)], [sound]), 'hd1080', 'hd720', 'hd1080'],
  // This format has both sound and picture, so the choice isn't stored as a preference.
  [new FormatSet([picture('22', 'hd720', 720)]), '', 'medium', 'auto'],
])('a chosen quality becomes the preference where it tells one (%#)', ([formatSet, stored, chosen, expected]) => {
  if (stored) setStoredValue('zv-player-quality', stored, 1000);
  const { videoData, quality } = application.players.mainPlayer;
  videoData.formatSet = formatSet;
  // Replaced by an empty function, so that the test sees the call without running a real change of
  // quality.
  const apply = vi.spyOn(quality, 'applyQualityConstraint').mockImplementation(() => {});
  const api = new PlayerModuleApi(application);
  // The public method is accepted but has no effect; only the module API below may change the
  // quality.
  new PublicPlayerApi(application, 1).setPlaybackQuality('tiny');
  expect(apply).not.toHaveBeenCalled();
  api.setPlaybackQuality(chosen);
  expect(videoData.userQualityConstraint).toMatchObject({ forced: true, reason: 'm' });
  expect(apply).toHaveBeenCalledExactlyOnceWith('m');
  expect(getPreferredQuality()).toBe(expected);
});

test('only the module API tells when an engage ping is through, at once where none is sent', () => {
  start({ enabled_engage_types: '3,17' });
  const api = new PlayerModuleApi(application);
  const onDone = vi.fn();
  // Type 4 isn't among the enabled ones, so no ping is sent and the callback must run at once, or
  // the caller would wait forever.
  api.sendVideoStatsEngageEvent(4, onDone);
  expect(onDone).toHaveBeenCalledOnce();
  const ping = { send: vi.fn() };
  Object.assign(application.players.mainPlayer, {
    statsReporter: { createPlaybackPing: () => ping, finishReporting() {} },
  });
  api.sendVideoStatsEngageEvent(17, onDone);
  expect(ping).toMatchObject({ engageType: 17 });
  expect(ping.send).toHaveBeenCalledExactlyOnceWith(onDone);
  // Still one call, from the first event: the fake `send` never reports back, so the API itself
  // must not call the callback when a ping is sent.
  expect(onDone).toHaveBeenCalledOnce();
});

test('while an ad presents, the address is that of the ad unless the main video is meant', () => {
  application.loading.cueVideoFromVars({ video_id: 'main', list: 'PLabc' }, 1);
  application.states.setAppState(3);
  application.players.setPresentingPlayer(2);
  application.players.getPlayerByType(2)!.videoData.videoId = 'ad';
  const api = new PlayerModuleApi(application);
  expect(api.getVideoUrl()).toMatch(/\/watch\?v=ad$/);
  // With these arguments the address is that of the main video and includes its list, although the
  // ad still presents.
  expect(api.getVideoUrl(true, false, false, true)).toMatch(/\/watch\?list=PLabc&v=main$/);
});

test('the API of the ads acts on the ad player only', () => {
  const { mainPlayer } = application.players;
  const seek = vi.spyOn(mainPlayer.seeking, 'seekTo');
  const api = new AdPlayerApi(application, 2);
  // The first seek comes before the ad player presents, so the target must follow from the player
  // type and not from what is on screen.
  api.seekTo(5);
  application.players.setPresentingPlayer(2);
  api.seekBy(5);
  api.playVideo();
  expect(seek).not.toHaveBeenCalled();
  expect(application.players.getPlayerByType(2)!.videoData.startSeconds).toBe(5);
  // The commands mark playback as scripted for the ad's player type, and the main video must keep
  // its own mark.
  expect(mainPlayer.videoData.startedByApi).toBe(false);
});

test('a video is preloaded once, and another page list changes nothing', () => {
  const api = new PlayerApi(application, 1);
  const create = vi.spyOn(application.players, 'createVideoPlayer');
  api.preloadVideoByPlayerVars({ video_id: 'next' });
  // The second call with the same video must reuse the prepared player instead of creating
  // another.
  api.preloadVideoByPlayerVars({ video_id: 'next' });
  expect(create).toHaveBeenCalledOnce();

  const video = [{ encrypted_id: 'a' }, { encrypted_id: 'b' }];
  api.updatePlaylist({ list: 'PLone', index: 1, video });
  // Comes with a different list id, so it is ignored: the ids, the index and the number of raised
  // events stay those of the first update.
  api.updatePlaylist({ list: 'PLtwo', index: 0, video: [{ encrypted_id: 'c' }] });
  expect([api.getPlaylist(), api.getPlaylistIndex()]).toEqual([['a', 'b'], 1]);
  expect(application.takeRaised('onPlaylistUpdate')).toHaveLength(1);
});

test('options are those of the modules that exist', () => {
  // Returns its arguments, so the expectations show exactly what reached a module.
  const applyOption = vi.fn((name: string, value?: unknown) => [name, value]);
  const captions = { applyOption, getOptionNames: () => ['track'] };
  const slots = { captions, remote: { applyOption }, zenicast: { applyOption } };
  Object.assign(application.slots, slots);
  const api = new PlayerApi(application, 1);
  // The third slot is filled too but doesn't appear among the option modules. Further down, a
  // value set for it arrives as `undefined`, while the remote module gets its value.
  expect(api.getOptions()).toEqual(['captions', 'remote']);
  expect(api.getOptions('captions')).toEqual(['track']);
  // The fake remote module has no `getOptionNames`, so its names must come from elsewhere.
  expect(api.getOptions('remote')).toContain('quickCast');
  expect(api.getOptions('ad')).toBeNull();
  expect(api.setOption('remote', 'casting', true)).toEqual(['casting', true]);
  expect(api.setOption('zenicast', 'mode', 1)).toEqual(['mode', undefined]);
  // The fake would answer with an array, so `null` shows that the public API doesn't pass this
  // option on to pages.
  expect(new PublicPlayerApi(application, 1).getOption('remote', 'casting')).toBeNull();
});
