import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setPageGlobal } from '../../base/page/page-globals';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { VideoData } from '../../videodata/video-data';
import { PlayerModuleApi } from '../api/module-api';
import { FakeApplication } from '../app/fake-application';
import { PlayerState, PlayerStateChange, StateFlag } from '../state/player-state';
import { ModuleManager } from './module-manager';
import type { ModuleKey } from './module-types';
import { forgetModule, PlayerModule, registerModule } from './player-module';

/** Does whatever any module is asked at its start, and writes it down. */
class SampleModule extends PlayerModule {
  readonly calls: string[] = [];
  init = () => this.calls.push('init');
  create = () => this.calls.push('create');
  override load(): void {
    super.load();
    this.calls.push('load');
  }
  override unload(): void {
    super.unload();
    this.calls.push('unload');
  }
}

class LastingModule extends SampleModule {
  override shouldUnloadOnVideoChange(): boolean {
    return false;
  }
}

class BrokenModule extends SampleModule {
  constructor(api: PlayerModuleApi) {
    super(api);
    throw new Error('broken');
  }
}

const register = (key: ModuleKey, moduleClass: unknown) => registerModule(key, moduleClass as never);

/** A script address that runs `code`; the name that the manager appends becomes a comment. */
const scriptThat = (code: string) => `data:text/javascript,${code}//`;

const applications: FakeApplication[] = [];
const reported: string[] = [];

beforeEach(() => {
  reported.length = 0;
  setPageGlobal('zv.logging.errors.log', (error: Error) => reported.push(error.message));
});

afterEach(() => {
  for (const application of applications.splice(0)) application.dispose();
  for (const key of ['ux', 'webgl', 'remote', 'vesko', 'zvo', 'endscreen'] as const) forgetModule(key);
  setPageGlobal('zv.logging.errors.log', undefined);
  vi.restoreAllMocks();
  vi.useRealTimers();
});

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

test('a module comes with its script, which all players of the page share', async () => {
  setPageGlobal('bringSample', () => register('vesko', SampleModule));
  const baseUrl = scriptThat('bringSample()');
  const players = [createManager({}, baseUrl), createManager({}, baseUrl)];
  for (const { openVideo } of players) openVideo({ vesko_module: '1' });
  const getScripts = () => Array.from(document.scripts).filter(({ src }) => src === `${baseUrl}vesko.js`);
  expect(getScripts()).toHaveLength(1);
  for (const { manager } of players) {
    await expect.poll(() => manager.slots.vesko).toBeInstanceOf(SampleModule);
  }
  players[0].manager.dispose();
  expect(getScripts()).toHaveLength(0);
});

test.for<[name: string, baseUrl: string, error: string, moduleClass?: unknown]>([
  ['no address for scripts', '', 'Unable to load player module vesko.js.'],
  ['a script that does not load', 'blob:null/', 'Unable to load player module vesko.js.'],
  ['a script without the module', scriptThat(''), 'Unable to load player module vesko.js.'],
  ['a module that fails', '', 'broken', BrokenModule],
])('playback does not wait after %s', async ([, baseUrl, error, moduleClass]) => {
  if (moduleClass) register('vesko', moduleClass);
  const { manager, openVideo, getHolds } = createManager({ controls: '0' }, baseUrl);
  for (let video = 0; video < 2; video++) {
    openVideo({ vesko_module: '1' }, 'vesko');
    await expect.poll(getHolds).toEqual([]);
  }
  expect(reported.filter((message) => message === error)).toHaveLength(2);
  expect(manager.slots.vesko).toBeNull();
});

test('playback waits only shortly for a second screen or a script that does not answer', () => {
  vi.useFakeTimers();
  register('remote', LastingModule);
  const { manager, openVideo, getHolds } = createManager({ el: 'embedded', rel: '0' }, scriptThat(''));
  for (let video = 0; video < 2; video++) {
    openVideo({ vesko_module: '1' }, 'remote', 'vesko');
    expect(getHolds()).toEqual(['remote', 'vesko']);
    vi.advanceTimersByTime(10_000);
    expect(getHolds()).toEqual([]);
  }
  expect((manager.slots.remote as unknown as SampleModule).calls).toEqual(['create']);
});

test('controls that were ready before the data hold nothing up', () => {
  register('ux', LastingModule);
  const { manager, openVideo, getHolds } = createManager({});
  manager.loadUxModule();
  openVideo({}, 'ux', 'ad', 'zpc');
  expect(getHolds()).toEqual([]);
});

test('a new video ends the modules of the last one', () => {
  register('ux', LastingModule);
  register('webgl', LastingModule);
  register('vesko', SampleModule);
  register('zvo', LastingModule);
  const { manager, openVideo } = createManager({ fflags: 'enable_webgl_noop=true' });
  manager.loadUxModule();
  openVideo({ is_zvo_interstitial: '1', vesko_module: '1' });
  const { ux, webgl, vesko, zvo } = manager.slots as unknown as Record<string, SampleModule>;

  manager.unloadModules();
  expect(manager.slots).toMatchObject({ ux, webgl, vesko: null, zvo });
  expect(vesko.isDisposed()).toBe(true);
  openVideo({});
  expect([ux.calls, webgl.calls, vesko.calls, zvo.calls]).toEqual([
    ['init'],
    ['load', 'unload', 'load'],
    [],
    ['init', 'init'],
  ]);

  manager.dispose();
  expect([ux, webgl, zvo].every((module) => module.isDisposed())).toBe(true);
  expect(webgl.calls).toEqual(['load', 'unload', 'load', 'unload']);
});

test('modules that can wait come with the first picture of a long video', () => {
  register('endscreen', SampleModule);
  const { manager, application, openVideo, getHolds } = createManager({ fflags: 'web_player_defer_modules=true' });
  const enter = (flags: number) => {
    const change = new PlayerStateChange(new PlayerState(flags), new PlayerState());
    application.events.raiseInternalEvent('presentingplayerstatechange', change);
  };
  openVideo({ autoplay: '1', length_seconds: '60' }, 'endscreen');
  enter(StateFlag.Playing | StateFlag.Buffering);
  expect([manager.slots.endscreen, getHolds()]).toEqual([null, []]);
  enter(StateFlag.Playing);
  expect(manager.slots.endscreen).toBeInstanceOf(SampleModule);
});
