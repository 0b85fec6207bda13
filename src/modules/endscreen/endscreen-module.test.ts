/*
 * Checks when the end screen module loads, unloads and runs its countdown, on a fake application.
 * Each test first calls `create`, which fills the shared `application` and `module`; `afterEach`
 * disposes both. Some tests raise the cue range events by hand, which reaches the module's
 * handlers without any playback. Others put the player into the ended state and start its cue
 * ranges, so that the ranges added by `awaitVideoEnd` are entered for real.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayerTypes } from '../../base/values/player-numbers';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { AFTER_MEDIA_END, CueRange } from '../../player/cues/cue-range';
import type { ModuleSlots } from '../../player/modules/module-types';
import { PlayerState, StateFlag } from '../../player/state/player-state';
import { VideoData } from '../../videodata/video-data';
import { EndscreenModule } from './endscreen-module';

let application: FakeApplication;
let module: EndscreenModule;
/**
 * The module only checks that controls are present, but the end screen needs their measurements: a
 * picture of 640 by 360.
 */
const layout = { getVideoAreaRect: () => new DOMRect(0, 0, 640, 360), isBigMode: () => false };
const controls = { layout } as unknown as ModuleSlots['ux'];

/**
 * While this rule is in the document, the module counts as styled. One test takes it out to delay
 * that.
 */
const looks = document.createElement('style');
looks.textContent = '.zvp-normal-css-loaded { display: none }';

function create(args: Record<string, string>, videoArgs: Record<string, string> = {}): void {
  application = new FakeApplication(args);
  // With 60 seconds, the preload range made by `awaitVideoEnd` begins at (60 - 10) * 1000 = 50000
  // ms.
  const videoData = new VideoData({ video_id: 'first', length_seconds: '60', ...videoArgs });
  application.players.mainPlayer.setVideoData(videoData, application.getPlaybackStatsArgs);
  application.slots.ux = controls;
  module = new EndscreenModule(new PlayerModuleApi(application));
  application.slots.endscreen = module;
}

beforeEach(() => document.head.append(looks));

// The module goes first, because its disposal still removes cue ranges through the application.
afterEach(() => {
  module.dispose();
  application.dispose();
});

/**
 * The id selects the branch: entering 'preload' only prepares the end screen, 'load' shows it, and
 * only leaving 'load' unloads it.
 */
function raise(event: 'crn_endscreen' | 'crx_endscreen', id: string): void {
  application.events.raiseInternalEvent(event, new CueRange(0, AFTER_MEDIA_END, { id, namespace: 'endscreen' }));
}

const channelPage = { el: 'profilepage', is_embed: '1', loaderUrl: 'https://www.zuvio.com/channel/UC1' };
const rvs = 'id=a&title=A,id=b&title=B';

// Without suggestions the video wall has no content, so entering a range does nothing. A channel's
// page uses the subscribe card, which needs no suggestions. The lone percent sign in `50%` isn't a
// valid URL escape and mustn't spoil the other entries.
test.each<[what: string, args: Record<string, string>, videoArgs: Record<string, string>, isShown: boolean]>([
  ['suggestions', {}, { rvs }, true],
  ['an odd title among them', {}, { rvs: `${rvs},id=c&title=50%` }, true],
  ['none', {}, {}, false],
  ['none, on a channel’s page', channelPage, {}, true],
])('with %s', (_what, args, videoArgs, isShown) => {
  create(args, videoArgs);
  raise('crn_endscreen', 'preload');
  expect(module.loaded).toBe(false);
  raise('crn_endscreen', 'load');
  expect([module.loaded, module.willHandleVideoEnd()]).toEqual([isShown, isShown]);
  raise('crx_endscreen', 'load');
  expect(module.loaded).toBe(false);
});

test.each(['controlsready', 'controlsmissing'] as const)('after the end the end screen waits for "%s"', (event) => {
  create({ autonav: '1' }, { rvs });
  application.commands.storeAutonavState(2);
  const { cueRanges, states } = application.players.mainPlayer;
  states.setPlayerState(new PlayerState(StateFlag.Ended));
  cueRanges.start();
  const setControls = (areExpected: boolean, ux: ModuleSlots['ux']) => {
    Object.assign(application.modules, { areControlsExpected: areExpected });
    application.slots.ux = ux;
  };
  // Controls that are expected but absent leave the size of the bars unknown, so entering the
  // 'load' range doesn't load the end screen yet.
  setControls(true, null);
  module.awaitVideoEnd();
  expect(module.loaded).toBe(false);
  if (event === 'controlsready') setControls(true, controls);
  else setControls(false, null);
  // Either event makes the module replace its ranges. The new 'load' range is entered at once, as
  // the video has already ended.
  application.events.raiseInternalEvent(event);
  expect([module.loaded, module.isCountdownRunning()]).toEqual([true, true]);
});

test('a pause after the end keeps the next video from starting, until the end comes again', () => {
  create({ autonav: '1' }, { rvs });
  application.commands.storeAutonavState(2);
  raise('crn_endscreen', 'load');
  const isRunning = [module.isCountdownRunning()];
  new PlayerModuleApi(application).pauseVideo();
  isRunning.push(module.isCountdownRunning());
  // Leaving the range destroys the end screen, and entering it again creates it anew, with a fresh
  // countdown.
  raise('crx_endscreen', 'load');
  raise('crn_endscreen', 'load');
  expect([...isRunning, module.isCountdownRunning()]).toEqual([true, false, true]);
});

test('the suggestions leave the browser’s controls free, which may come after them', () => {
  create({}, { rvs });
  const { rootView } = application;
  Object.assign(rootView, { computePlayerSize: () => ({ width: 640, height: 360 }) });
  // The constructor inserts the end screen's element, so the spy has to be in place before the
  // module is built a second time.
  const insert = vi.spyOn(rootView, 'insertIntoPlayerLayer');
  module.dispose();
  module = new EndscreenModule(new PlayerModuleApi(application));
  raise('crn_endscreen', 'load');
  application.slots.ux = null;
  rootView.usesBrowserControls = true;
  application.events.raiseInternalEvent('controlsmissing');
  const wall = insert.mock.calls.map(([element]) => element as HTMLElement).find((e) => e.matches('.html5-endscreen'))!;
  expect(wall.querySelectorAll('.zvp-videowall-still')).toHaveLength(2);
  // 360 / 2 = 180, so the wall must take up less than half of the player's height.
  expect(Number.parseInt(wall.style.height, 10)).toBeLessThan(360 / 2);
});

test('without its looks the end screen leaves the last picture', () => {
  looks.remove();
  create({}, { rvs });
  raise('crn_endscreen', 'load');
  expect(module.loaded).toBe(false);
  // Adds the ranges. Without them the module would ignore the style sheet's arrival, since it
  // retries only if it has ranges.
  module.awaitVideoEnd();
  application.players.mainPlayer.states.setPlayerState(new PlayerState(StateFlag.Ended));
  application.players.mainPlayer.cueRanges.start();
  document.head.append(looks);
  document.head.appendChild(document.createElement('link')).dispatchEvent(new Event('load'));
  expect(module.loaded).toBe(true);
});

test('the viewer’s choice of automatic playback decides about the countdown', () => {
  create({ autonav: '1' }, { rvs });
  // The second value can be true only if the first is, because `isCountdownRunning` checks
  // `isAutoplayShowing` first.
  const getState = () => [module.isAutoplayShowing(), module.isCountdownRunning()];
  application.commands.storeAutonavState(2);
  raise('crn_endscreen', 'load');
  expect(getState()).toEqual([true, true]);
  application.commands.storeAutonavState(3);
  expect(getState()).toEqual([true, false]);
  application.commands.storeAutonavState(1);
  expect(getState()).toEqual([false, false]);
  // Even a reload with state 2 stored again doesn't bring the countdown back after state 1.
  raise('crx_endscreen', 'load');
  application.commands.storeAutonavState(2);
  raise('crn_endscreen', 'load');
  expect(getState()).toEqual([false, false]);
});

test('the countdown of a second screen counts as one here', () => {
  create({}, { rvs });
  vi.spyOn(application.players, 'computePresentingPlayerType').mockReturnValue(PlayerTypes.Remote);
  // No range is entered here: the event alone changes the answer, though the end screen isn't
  // loaded.
  application.events.raiseInternalEvent('qrxnowautoplaying', 1000);
  expect(module.isAutoplayShowing()).toBe(true);
  application.events.raiseInternalEvent('qrxautoplaycanceled');
  expect(module.isAutoplayShowing()).toBe(false);
});
