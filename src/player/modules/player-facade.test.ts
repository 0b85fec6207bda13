/*
 * Checks what the facade's functions raise and return, against a fake application that records
 * raised events. Each `createApi` call replaces the shared `application`, so the assertions,
 * `connectSecondScreen` and the clean-up reach the one made last. A test must therefore call
 * `createApi` before it touches `application`.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { AppStates, PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { VideoData } from '../../videodata/video-data';
import { PlayerModuleApi } from '../api/module-api';
import { FakeApplication } from '../app/fake-application';
import { CueRange } from '../cues/cue-range';
import type { RemoteModule } from './module-types';
import {
  addPlayerCueRanges,
  cancelAutoplay,
  getRequestedQualityName,
  isAutonavAllowed,
  removeCueRangeNamespace,
} from './player-facade';

let application: FakeApplication;

function createApi(args: PlayerArgs = {}): PlayerModuleApi {
  application = new FakeApplication(args);
  application.players.mainPlayer.videoData = new VideoData(args);
  // Drops what the set-up itself has raised, so that tests count just the events of their own
  // calls.
  application.raised.length = 0;
  return new PlayerModuleApi(application);
}

function connectSecondScreen(): void {
  application.states.setAppState(AppStates.Remote);
  // The module has no methods here, so code that calls one, such as `isPlaylistPlayback` with
  // `hasNext`, would throw.
  application.slots.remote = { loaded: true } as RemoteModule;
}

afterEach(() => {
  application.dispose();
  vi.restoreAllMocks();
});

test('only the cue ranges of the presenting player are announced', () => {
  const api = createApi();
  const adPlayer = application.players.getOrCreatePlayer(PlayerTypes.Ad);
  const counts = [PlayerTypes.Main, PlayerTypes.Ad, undefined].map((type) => {
    addPlayerCueRanges(api, [new CueRange(0, 1, { namespace: 'cards' })], type);
    removeCueRangeNamespace(api, 'cards', type);
    return ['cuerangesadded', 'cuerangesremoved'].map((name) => application.takeRaised(name).length);
  });
  expect(counts).toEqual([
    [1, 1],
    [0, 0],
    [1, 1],
  ]);
  // The ranges are removed from the ad player although no event reports it; the zeros above alone
  // wouldn't show that.
  expect(adPlayer.cueRanges.getCueRanges()).toEqual([]);
});

test('the countdown to the next video is cancelled where playback runs', () => {
  const api = createApi();
  cancelAutoplay(api, true);
  expect(application.takeRaised('autonavcancel')).toEqual([[true]]);
  connectSecondScreen();
  cancelAutoplay(api, true);
  expect(application.takeRaised('qrxautoplaycancel')).toEqual([[]]);
  // `takeRaised` also removes what it returns, so the event from before the connection doesn't
  // count here.
  expect(application.takeRaised('autonavcancel')).toEqual([]);
});

test('the next video starts by itself only after a plain video on demand', () => {
  expect(isAutonavAllowed(createApi({ autonav: '0' }))).toBe(false);
  expect(isAutonavAllowed(createApi({ live_playback: '1' }))).toBe(false);
  const api = createApi();
  expect(isAutonavAllowed(api)).toBe(true);
  connectSecondScreen();
  expect(isAutonavAllowed(api)).toBe(false);
  // Leaves the second screen's state, so that the playlist is the reason for `false`.
  application.states.setAppState(AppStates.Started);
  application.playlists.replacePlaylist({ list: 'PLx', video: [], fetch: 0 });
  expect(isAutonavAllowed(api)).toBe(false);
});

test('without a presenting player the quality is unknown', () => {
  const api = createApi();
  application.players.stopPresentingPlayer(PlayerTypes.Main);
  expect(getRequestedQualityName(api)).toBe('unknown');
});
