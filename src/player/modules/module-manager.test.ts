/*
 * Leads a `ModuleManager` through the life of videos and checks when modules are created, started
 * again and dropped, and when they stop holding up playback. `createManager` builds the
 * application and hands out `openVideo`, while `enterState` plays the part of the video's state
 * changes. The sample modules record the calls they get, and scripts are addresses whose code
 * registers such a class. Registered classes are shared by the whole page, so `afterEach` has to
 * dispose of the applications and forget the classes before the next test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setPageGlobal } from '../../base/page/page-globals';
import { AppStates } from '../../base/values/player-numbers';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { VideoData } from '../../videodata/video-data';
import { PlayerModuleApi } from '../api/module-api';
import { PlayerApi } from '../api/player-api';
import { PublicPlayerApi } from '../api/public-player-api';
import { FakeApplication } from '../app/fake-application';
import { PlayerState, PlayerStateChange, StateFlag } from '../state/player-state';
import { ModuleManager } from './module-manager';
import type { ModuleKey, ModuleSlots } from './module-types';
import { forgetModule, getModuleClass, PlayerModule, registerModule } from './player-module';

/** A module with all the methods that are called when modules start. Records the calls. */
class SampleModule extends PlayerModule {
  readonly calls: string[] = [];
  init = () => this.calls.push('init');
  create = () => this.calls.push('create');
  /**
   * Because of this answer, the captions rule does not call `load` at the start. A "load" recorded
   * by a captions module was therefore asked for by someone.
   */
  shouldLoadOnCreate = () => false;
  toggleCaptions = () => this.calls.push('toggle');
  /**
   * Without a truthy value nothing is recorded. `void` drops the number that `push` returns.
   */
  applyOption = (name: string, value?: unknown) => void (value && this.calls.push(`${name}: ${value}`));
  awaitVideoEnd = () => this.calls.push('awaitVideoEnd');
  /**
   * The base method has to run too, because the WebGL rule unloads a module only if its `loaded`
   * is set.
   */
  override load(): void {
    super.load();
    this.calls.push('load');
  }
  override unload(): void {
    super.unload();
    this.calls.push('unload');
  }
}

/**
 * Stays in its slot when the video changes, while a plain `SampleModule` is disposed of. Tests use
 * it to see whether a kept module is started a second time.
 */
class LastingModule extends SampleModule {
  override shouldUnloadOnVideoChange(): boolean {
    return false;
  }
}

/**
 * Fails in its constructor, after the base class is set up, so the manager never gets an instance
 * to put into the slot.
 */
class BrokenModule extends SampleModule {
  constructor(api: PlayerModuleApi) {
    super(api);
    throw new Error('broken');
  }
}

/**
 * The cast lets one sample class be registered under any key, whatever module type that key asks
 * for.
 */
const register = (key: ModuleKey, moduleClass: unknown) => registerModule(key, moduleClass as never);

/** Returns a script address that runs `code`. The name that the manager appends becomes a comment. */
const scriptThat = (code: string) => `${location.origin}/run?${code}//`;

/**
 * Filled by `createManager`, so that a test doesn't have to dispose of its applications itself.
 */
const applications: FakeApplication[] = [];
const reported: string[] = [];

beforeEach(() => {
  reported.length = 0;
  // Errors that the player reports to the page end up in `reported`, where a test can look for
  // their messages.
  setPageGlobal('zv.logging.errors.log', (error: Error) => reported.push(error.message));
});

afterEach(() => {
  // `splice(0)` empties the list while handing out its items, so the next test doesn't dispose of
  // them again.
  for (const application of applications.splice(0)) application.dispose();
  // Every key that a test registers has to be in this list. A class left behind would give a later
  // test its module without a script.
  for (const key of ['ux', 'captions', 'webgl', 'remote', 'vesko', 'zvo', 'endscreen', 'ad'] as const) {
    forgetModule(key);
  }
  setPageGlobal('zv.logging.errors.log', undefined);
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * Returns a manager that belongs to its application and is disposed of with it. `openVideo` sets
 * the new video and the names of the modules that hold up its playback before it asks for the
 * modules, because the manager decides by both. `getHolds` reads the property anew on each call,
 * so it also sees a list that has replaced the first.
 */
function createManager(args: PlayerArgs, baseUrl = '') {
  const application = new FakeApplication(args);
  applications.push(application);
  const api = new PlayerModuleApi(application);
  const manager = application.registerDisposable(new ModuleManager(api, baseUrl, application, api));
  const { mainPlayer } = application.players;
  const openVideo = (videoArgs: PlayerArgs, ...holds: string[]) => {
    mainPlayer.videoData = new VideoData(videoArgs);
    mainPlayer.loading.playbackHolds = holds;
    manager.createModulesForVideo();
  };
  return { manager, application, openVideo, getHolds: () => mainPlayer.loading.playbackHolds };
}

/**
 * Only raises the event, with a blank state as the previous one. The player's own `states.state`
 * stays as it is, so a test that depends on it has to set it too.
 */
function enterState({ events }: FakeApplication, flags: number): void {
  const change = new PlayerStateChange(new PlayerState(flags), new PlayerState());
  events.raiseInternalEvent('presentingplayerstatechange', change);
}

test('a module comes with its script, which all players of the page share', async () => {
  setPageGlobal('bringSample', () => register('vesko', SampleModule));
  const baseUrl = scriptThat('bringSample()');
  const players = [createManager({}, baseUrl), createManager({}, baseUrl)];
  // Both managers ask before the script has had a chance to run, and still there is one element.
  for (const { openVideo } of players) openVideo({ vesko_module: '1' });
  const getScripts = () => Array.from(document.scripts).filter(({ src }) => src === `${baseUrl}vesko.js`);
  expect(getScripts()).toHaveLength(1);
  for (const { manager } of players) {
    await expect.poll(() => manager.slots.vesko).toBeInstanceOf(SampleModule);
  }
  // Both players have their module by now, so the shared element can go although the second
  // manager lives on.
  players[0].manager.dispose();
  expect(getScripts()).toHaveLength(0);
});

test.for<[name: string, baseUrl: string, error: string, moduleClass?: unknown]>([
  ['no address for scripts', '', 'Unable to load player module vesko.js.'],
  ['a script that does not load', 'blob:null/', 'Unable to load player module vesko.js.'],
  ['a script without the module', scriptThat(''), 'Unable to load player module vesko.js.'],
  ['a module that fails', '', 'broken', BrokenModule],
])('playback does not wait after %s', async ([, baseUrl, error, moduleClass]) => {
  // With a class registered no script is needed, and the constructor's error is what gets
  // reported.
  if (moduleClass) register('vesko', moduleClass);
  const { manager, openVideo, getHolds } = createManager({ controls: '0' }, baseUrl);
  // The second round shows that a failure leaves nothing behind that would hold up the next video.
  for (let video = 0; video < 2; video++) {
    openVideo({ vesko_module: '1' }, 'vesko');
    await expect.poll(getHolds).toEqual([]);
  }
  expect(reported).toContain(error);
  expect(manager.slots.vesko).toBeNull();
});

test('playback waits only shortly for a second screen or a script that does not answer', () => {
  vi.useFakeTimers();
  register('remote', LastingModule);
  const { manager, openVideo, getHolds } = createManager({ el: 'embedded', rel: '0' }, scriptThat(''));
  for (let video = 0; video < 2; video++) {
    openVideo({ vesko_module: '1', ad_module: '1' }, 'remote', 'vesko', 'ad');
    expect(getHolds()).toEqual(['remote', 'vesko', 'ad']);
    // The test never yields to the event loop, so no script can arrive in the meantime. Only the
    // timers can release the holds.
    vi.advanceTimersByTime(10_000);
    expect(getHolds()).toEqual([]);
  }
  // The module was kept for the second video, and its rule has no `startsAgain`, so two videos
  // lead to one `create`.
  expect((manager.slots.remote as unknown as SampleModule).calls).toEqual(['create']);
});

test('the ads come with their script for the video that asks for them, which may be a later one', async () => {
  const baseUrl = scriptThat('bringAds()');
  setPageGlobal('bringAds', () => register('ad', LastingModule));
  const { manager, application, openVideo, getHolds } = createManager({}, baseUrl);
  const { loading } = application.players.mainPlayer;
  const getScripts = () => Array.from(document.scripts).filter(({ src }) => src === `${baseUrl}ad.js`);
  openVideo({}, 'ad');
  // Without `ad_module` the hold is released at once, and no script is requested.
  expect([getHolds(), getScripts().length]).toEqual([[], 0]);

  openVideo({ ad_module: '1' }, 'ad');
  // Another video takes over while the script is still on its way. The class then arrives, but it
  // must not lead to a module, as nobody has called `createModulesForVideo` for this video.
  application.players.mainPlayer.videoData = new VideoData({ ad_module: '1' });
  await expect.poll(() => getModuleClass('ad')).toBeDefined();
  // Nothing signals that a module will not come, so the test gives a wrong one some time to
  // appear.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(manager.slots.ad).toBeNull();
  // With this set and the class registered, the module is created before `openVideo` returns, so
  // the next check needs no polling.
  loading.capabilitiesKnown = true;
  openVideo({ ad_module: '1' }, 'ad');
  expect((manager.slots.ad as unknown as SampleModule).calls).toEqual(['create']);

  // A second screen shows its own ads.
  application.slots.remote = { loaded: true } as ModuleSlots['remote'];
  openVideo({ ad_module: '1' }, 'ad');
  expect(getHolds()).toEqual([]);
  // The slot holds a bare object without methods, so it is emptied before the application is
  // disposed of.
  application.slots.remote = null;
});

test.each([
  ['were ready before the data', {}],
  ['never come in this client', { c: 'WEB_NUBREL' }],
])('controls that %s hold nothing up', (_, args) => {
  register('ux', LastingModule);
  const { manager, application, openVideo, getHolds } = createManager(args);
  application.states.setAppState(AppStates.Cued);
  manager.loadUxModule();
  // The arguments ask for neither "ad" nor "zpc", so these holds have to go as well. The one for
  // "ux" goes because the controls exist already or, in the second row, because their rule refuses
  // this client.
  openVideo({}, 'ux', 'ad', 'zpc');
  expect(getHolds()).toEqual([]);
});

/** `start` is what happens to the video. `delay` is the number of milliseconds after which the controls are created. */
test.for<[start: string, delay: number, isCued: boolean, requires: boolean, flags: number]>([
  ['a video waits for the viewer', 0, true, false, 0],
  ['a video waits for the controls', 0, false, true, 0],
  ['the first picture comes', 0, false, false, StateFlag.Playing],
  ['no picture comes', 500, false, false, StateFlag.Playing | StateFlag.Buffering],
])('once %s, the controls come after %i ms', ([, delay, isCued, requires, flags]) => {
  vi.useFakeTimers();
  register('ux', LastingModule);
  const { manager, application } = createManager({});
  const { mainPlayer } = application.players;
  mainPlayer.videoData = new VideoData({});
  if (requires) mainPlayer.videoData.requiredModules.push('ux');
  if (isCued) application.states.setAppState(AppStates.Cued);
  manager.loadUxModule();
  // Rows without flags expect the controls from `loadUxModule` itself. In the others they must be
  // missing until the state changes.
  if (flags) {
    expect(manager.slots.ux).toBeNull();
    enterState(application, flags);
  }
  if (delay) {
    // With a delay of 500, the controls are still missing after 499 ms and have to be there one
    // millisecond later.
    vi.advanceTimersByTime(delay - 1);
    expect(manager.slots.ux).toBeNull();
    vi.advanceTimersByTime(1);
  }
  expect(manager.slots.ux).toBeInstanceOf(LastingModule);
});

test.each([
  ['until playback can do without it', 2000, true],
  ['not for ever', 30_000, false],
])('on a slow network the controls wait, but %s', (_, delay, getsRoom) => {
  vi.useFakeTimers();
  register('ux', LastingModule);
  const { manager, application } = createManager({});
  const { players } = application;
  const loader = { grantRoomFor: () => false };
  // Inherits everything from the main player except `resources`, whose loader refuses to make
  // room. The main player itself stays unchanged.
  players.presentingPlayer = Object.create(players.mainPlayer, { resources: { value: { loader } } });
  manager.loadUxModule();
  enterState(application, StateFlag.Playing);
  // In the first row the controls are missing at 1999 ms, then room is granted and they have to
  // come within the next second. In the second row room is still refused at 29,999 ms, and they
  // come by 30,999 ms all the same.
  vi.advanceTimersByTime(delay - 1);
  expect(manager.slots.ux).toBeNull();
  if (getsRoom) loader.grantRoomFor = () => true;
  vi.advanceTimersByTime(1000);
  // Done before the check, so that the application is disposed of without this player even if the
  // check fails.
  players.presentingPlayer = null;
  expect(manager.slots.ux).toBeInstanceOf(LastingModule);
});

test('controls that do not come are done without, and asked for again with the next video', async () => {
  const { manager, application, openVideo, getHolds } = createManager({});
  application.states.setAppState(AppStates.Cued);
  // No class is registered and no script address is given, so these controls can't come.
  openVideo({ video_id: 'zvSampleAll' }, 'ux');
  manager.loadUxModule();
  expect(getHolds()).toEqual([]);
  const { rootView, players } = application;
  await expect.poll(() => manager.areControlsExpected).toBe(false);
  // Elements over the picture handle their own clicks.
  rootView.element.appendChild(document.createElement('a')).click();
  // The click on the link bubbles up to the root element, so the handler there has to tell it from
  // a click on the picture.
  expect(players.mainPlayer.states.state.isEffectivelyPlaying()).toBe(false);
  rootView.element.click();
  expect(players.mainPlayer.states.state.isEffectivelyPlaying()).toBe(true);

  // From here on the class exists, so the request that comes with the next video succeeds.
  register('ux', LastingModule);
  openVideo({});
  enterState(application, StateFlag.Playing);
  expect(manager.slots.ux).toBeInstanceOf(LastingModule);
  // Called directly, because `init` of the sample controls does nothing but record its call.
  manager.removeFallbackControls();
  expect(rootView.keepsLastPicture).toBe(false);
});

test('a new video ends the modules of the last one', () => {
  register('ux', LastingModule);
  register('webgl', LastingModule);
  register('vesko', SampleModule);
  register('zvo', LastingModule);
  const { manager, application, openVideo } = createManager({ fflags: 'enable_webgl_noop=true' });
  application.states.setAppState(AppStates.Cued);
  manager.loadUxModule();
  openVideo({ is_zvo_interstitial: '1', vesko_module: '1' });
  // Keeps the instances, because the slot of a dropped module is emptied below and its calls are
  // still needed.
  const { ux, webgl, vesko, zvo } = manager.slots as unknown as Record<string, SampleModule>;

  manager.unloadModules();
  expect(manager.slots).toMatchObject({ ux, webgl, vesko: null, zvo });
  expect(vesko.isDisposed()).toBe(true);
  openVideo({});
  // "ux" has no `startsAgain`, so it is started once. "webgl" is unloaded by its `pause` and
  // loaded again, because the experiment wants it for flat videos too. "zvo" starts again although
  // the second video doesn't ask for it, as its rule says "always".
  expect([ux.calls, webgl.calls, vesko.calls, zvo.calls]).toEqual([
    ['init'],
    ['load', 'unload', 'load'],
    [],
    ['init', 'init'],
  ]);

  // Reaches the kept modules as well. The WebGL module was loaded again for the second video, so
  // it is unloaded once more.
  manager.dispose();
  expect([ux, webgl, zvo].every((module) => module.isDisposed())).toBe(true);
  expect(webgl.calls).toEqual(['load', 'unload', 'load', 'unload']);
});

/**
 * Makes modules wait for the `occasion` of their rule and not just for the first picture.
 */
const deferring = { fflags: 'web_player_defer_modules=true' };

/** `at` is the second of the video at which the end screen has to load. By default it loads after the first picture. */
test.for<[name: string, args: PlayerArgs, at?: number, flags?: number]>([
  ['of a short video', { length_seconds: '8' }],
  ['of a long one', { length_seconds: '60' }, 30],
  ['of one that ends early', { length_seconds: '600', start: '0', end: '60' }, 30],
  ['for a viewer who jumps there', { length_seconds: '60' }, 50, StateFlag.Playing | StateFlag.Seeking],
  ['for one who jumps behind it', { length_seconds: '60' }, 60, StateFlag.Playing | StateFlag.Ended],
])('the end screen %s comes when the end is near, never before the picture', ([, args, at, flags]) => {
  register('endscreen', SampleModule);
  const { manager, application, openVideo, getHolds } = createManager(deferring);
  const { cueRanges, seeking, states } = application.players.mainPlayer;
  let time = 0;
  seeking.getCurrentTime = () => time as ReturnType<typeof seeking.getCurrentTime>;
  // Moves the video by hand. Time and state have to be set first, because evaluating the cue
  // ranges is what notices that a range has been reached.
  const goTo = (seconds: number, newFlags: number) => {
    time = seconds;
    states.state = new PlayerState(newFlags);
    cueRanges.evaluateCueRanges();
  };
  openVideo(args, 'endscreen');
  cueRanges.start();
  // While the video is still buffering there is no picture. The hold is gone nevertheless, since
  // playback must not wait for a module that is put off.
  enterState(application, StateFlag.Playing | StateFlag.Buffering);
  expect([manager.slots.endscreen, getHolds()]).toEqual([null, []]);
  enterState(application, StateFlag.Playing);
  // A video of 8 seconds is near its end from the beginning, so its row has no time and the module
  // comes with the first picture. The other rows all end at second 60, with the module due from
  // second 30, so 29.9 is still too early.
  if (at !== undefined) {
    goTo(29.9, StateFlag.Playing);
    expect(manager.slots.endscreen).toBeNull();
    goTo(at, flags ?? StateFlag.Playing);
  }
  // After a jump there may be no picture yet. Then reaching the range isn't enough, and the module
  // comes with the next picture.
  if (states.state.isAwaitingPicture()) {
    expect(manager.slots.endscreen).toBeNull();
    enterState(application, StateFlag.Playing);
  }
  expect(manager.slots.endscreen).toBeInstanceOf(SampleModule);
});

/** The module for second screens loads only for these viewers and host pages. */
test.for<[who: string, act: (application: FakeApplication) => void]>([
  ['a viewer who moves the mouse', ({ rootView }) => rootView.element.dispatchEvent(new MouseEvent('mousemove'))],
  ['a viewer who presses a key', ({ rootView }) => rootView.element.dispatchEvent(new KeyboardEvent('keydown'))],
  ['a host that listens', (app) => new PublicPlayerApi(app).addEventListener('onQrxReceiversChange', () => {})],
  [
    'a host that reads an option',
    (application) => {
      const hostApi = new PlayerApi(application);
      Object.assign(application, { hostApi });
      hostApi.getOption('remote', 'receivers');
    },
  ],
])('second screens come for %s', ([, act]) => {
  register('remote', LastingModule);
  const { application, manager, openVideo } = createManager({ ...deferring, el: 'embedded' });
  openVideo({});
  enterState(application, StateFlag.Playing);
  // Neither a module that reads the option nor a listener for another event counts as interest, so
  // the slot has to stay empty after both.
  new PlayerModuleApi(application).getOption('remote', 'receivers');
  new PublicPlayerApi(application).addEventListener('onStateChange', () => {});
  expect(manager.slots.remote).toBeNull();
  act(application);
  expect(manager.slots.remote).toBeInstanceOf(LastingModule);
});

test('second screens come at once for a host that listened before the picture, and for a tab that used one', () => {
  register('remote', LastingModule);
  const { application, manager, openVideo } = createManager({ ...deferring, el: 'embedded' });
  // Added before there is a video. The interest has to be remembered, but it doesn't make the
  // module come before the picture.
  new PublicPlayerApi(application).addEventListener('onQrxReceiversChange', () => {});
  openVideo({});
  expect(manager.slots.remote).toBeNull();
  enterState(application, StateFlag.Playing);
  expect(manager.slots.remote).toBeInstanceOf(LastingModule);

  const other = createManager({ ...deferring, el: 'embedded' });
  // The class is registered already, so an empty slot here means that the manager is waiting, not
  // that the module failed.
  other.manager.loadRemoteModule();
  expect(other.manager.slots.remote).toBeNull();
  // A module that the video requires is created at once, without a picture or any sign of
  // interest.
  other.application.players.getVideoData().requiredModules.push('remote');
  other.manager.loadRemoteModule();
  expect(other.manager.slots.remote).toBeInstanceOf(LastingModule);
});

test('videos that are cued one after the other leave a single wait for a second screen', () => {
  const { application, manager } = createManager({ ...deferring, el: 'embedded' });
  const { internalChannel } = application.events;
  manager.loadRemoteModule();
  // Taken after the first call, which sets up the one wait that is allowed. If each call left its
  // own behind, the count for "hostinterest" below would be 4.
  const count = internalChannel.getCount();
  for (let i = 0; i < 3; i++) manager.loadRemoteModule();
  expect(internalChannel.getCount('hostinterest')).toBe(1);
  expect(internalChannel.getCount()).toBe(count);
});

test('captions wait for the first picture, unless they start switched on', () => {
  register('captions', SampleModule);
  const { manager, application, openVideo } = createManager({});
  const ttsurl = 'https://www.zuvio.com/api/timedtext';
  openVideo({ ttsurl });
  expect(manager.slots.captions).toBeNull();
  enterState(application, StateFlag.Playing);
  expect(manager.slots.captions).toBeInstanceOf(SampleModule);
  // The sample is not kept, so this empties the slot. Otherwise the last check would find the old
  // module.
  manager.unloadModules();
  // The keyword switches the captions on, so the module has to be there when `openVideo` returns,
  // with no state change in between.
  openVideo({ ttsurl, keywords: 'zv:cc=on' });
  expect(manager.slots.captions).toBeInstanceOf(SampleModule);
});

test.for<[who: string, act: (host: PlayerApi, manager: ModuleManager) => void, calls: string[]]>([
  ['a viewer who only moves the mouse', (host) => host.application.rootView.element.click(), []],
  ['a press', (_, { captions }) => captions.toggle(), ['toggle']],
  [
    'a press that is taken back',
    ({ application }, { captions }) => {
      // The click alone brings the module. The two presses cancel each other out, so nothing is
      // left to be done once it is there.
      application.rootView.element.click();
      captions.toggle();
      captions.toggle();
    },
    [],
  ],
  [
    'a host that chooses a language, the second one for good',
    (host) => {
      // The requests are kept until the module exists. The second "track" replaces the first and
      // goes to the end of the line, so "fontSize" is applied before "track: fr", and "de" is
      // never applied.
      host.loadModule('captions');
      host.setOption('captions', 'track', 'de');
      host.setOption('captions', 'fontSize', 1);
      host.setOption('captions', 'track', 'fr');
    },
    ['load', 'fontSize: 1', 'track: fr'],
  ],
])('captions come for %s, and do what was asked before', async ([, act, calls]) => {
  setPageGlobal('bringCaptions', () => register('captions', SampleModule));
  register('ux', LastingModule);
  const { application, manager, openVideo } = createManager({ ...deferring, rel: '0' }, scriptThat('bringCaptions()'));
  const host = new PlayerApi(application);
  // Connects the host's API and the manager through the application, so that what the host asks
  // for reaches this manager.
  Object.assign(application, { hostApi: host, modules: manager });
  openVideo({ ttsurl: 'https://www.zuvio.com/api/timedtext' });
  enterState(application, StateFlag.Playing);
  const getScripts = () => Array.from(document.scripts).filter(({ src }) => src.includes('bringCaptions'));
  // The captions count as available before their script has even been requested.
  expect([manager.captions.areAvailable(), getScripts().length]).toEqual([true, 0]);
  act(host, manager);
  await expect.poll(() => manager.slots.captions).toBeInstanceOf(SampleModule);
  expect((manager.slots.captions as unknown as SampleModule).calls).toEqual(calls);
});

test.for([false, true])(
  'what is asked of a video without captions is not kept for the next (asked early: %s)',
  (isEarly) => {
    register('captions', SampleModule);
    register('ux', LastingModule);
    const { application, manager, openVideo } = createManager({ ...deferring, rel: '0' });
    const { loading } = application.players.mainPlayer;
    // Asked before the capabilities are known, so the request can't be turned down yet. It has to
    // be dropped once the video proves to have no captions.
    if (isEarly) manager.captions.ask('load', (captions) => captions.load());
    loading.capabilitiesKnown = true;
    openVideo({});
    if (!isEarly) manager.captions.ask('load', (captions) => captions.load());
    openVideo({ ttsurl: 'https://www.zuvio.com/api/timedtext' });
    enterState(application, StateFlag.Playing);
    // The class is registered and the picture is there, so a request that had survived would have
    // created the module by now.
    expect(manager.slots.captions).toBeNull();
  },
);

/**
 * On a TV nobody moves a pointer, which would load the captions. The browser's own controls need the tracks at once.
 */
test.for<PlayerArgs>([{ c: 'TVHTML5' }, { controls: '1', use_native_controls: '1' }])(
  'captions come with the picture for %o',
  (args) => {
    register('captions', SampleModule);
    // Although putting off is switched on, `canWait` answers false for both rows, for the first
    // because of the TV client and for the second because of the controls mode. No pointer moves
    // and no host asks for anything here.
    const { application, manager, openVideo } = createManager({ ...deferring, ...args });
    openVideo({ ttsurl: 'https://www.zuvio.com/api/timedtext' });
    enterState(application, StateFlag.Playing);
    expect(manager.slots.captions).toBeInstanceOf(SampleModule);
  },
);
