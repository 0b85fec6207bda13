import { Disposable } from '../../base/events/disposable';
import { logError } from '../../base/logging/error-log';
import type { CsiInfoValue } from '../../base/logging/latency-records';
import { OneShotTimer } from '../../base/timing/timers';
import type { VideoData } from '../../videodata/video-data';
import type { PlayerModuleApi } from '../api/module-api';
import type { ApplicationContext } from '../app/application-context';
import { AppStates } from '../app/player-numbers';
import { StateFlag } from '../state/player-state';
import { captionsOnByPolicy, forcesCaptions } from './captions-policy';
import { FallbackControls } from './fallback-controls';
import { FirstPictureWait, PICTURE_PATIENCE } from './first-picture';
import {
  deferrableModules,
  isVisualizerEligible,
  type ModuleRule,
  type ModuleSituation,
  moduleRules,
  type RuledModuleKey,
  videoModules,
} from './module-conditions';
import { ModuleScriptLoader } from './module-script-loader';
import type { ModuleKey, ModuleSlots, PlayerModules, VisualizerModule } from './module-types';
import { getModuleClass } from './player-module';

/** How long playback waits for a script that stays silent, or for the second screen of the last visit. */
const SILENCE_LIMIT = 5000;

/**
 * Creates the optional modules that the player and its video ask for, and disposes them. A video may wait for a module
 * before it plays: that hold is released here whenever the module doesn't come.
 */
export class ModuleManager extends Disposable implements PlayerModules {
  readonly slots: ModuleSlots = {
    captions: null,
    endscreen: null,
    webgl: null,
    zpc: null,
    zpc_clickwrap: null,
    zenicast: null,
    annotations_module: null,
    creatorendscreen: null,
    vesko: null,
    remote: null,
    visualizer: null,
    nubrel: null,
    miniplayer: null,
    ad: null,
    ux: null,
    zvo: null,
  };
  readonly pendingTicks = new Map<string, number>();
  readonly pendingInfos = new Map<string, CsiInfoValue>();

  private readonly deferModules: boolean;
  private readonly scripts: ModuleScriptLoader;
  private readonly silenceTimer = this.registerDisposable(
    new OneShotTimer(() => this.releaseSilentHolds(), SILENCE_LIMIT),
  );
  controlsHidden = false;
  /** Until the player's own controls are there. */
  private fallbackControls: FallbackControls | undefined;
  /** The next video asks for them again. */
  private areControlsMissing = false;
  /** For the modules that come after the picture. */
  private pictureWait: FirstPictureWait | undefined;

  /** `api` follows the presenting player and goes to every module but the ad module, which gets `mainApi`. */
  constructor(
    private readonly api: PlayerModuleApi,
    moduleBaseUrl: string,
    private readonly application: ApplicationContext,
    private readonly mainApi: PlayerModuleApi,
  ) {
    super();
    const { config } = application;
    this.deferModules = config.experiments.isEnabled('web_player_defer_modules');
    this.scripts = this.registerDisposable(new ModuleScriptLoader(moduleBaseUrl, config.cspNonce));
  }

  createModulesForVideo(): void {
    const { config, events, players } = this.application;
    const videoData = players.getVideoData();
    // The screen of the last page may still play: the video waits until that is known.
    const awaitsScreen = videoData.requiredModules.includes('remote');
    const isDeferred = (key: RuledModuleKey) =>
      this.deferModules && deferrableModules.includes(key) && !(awaitsScreen && key === 'remote');

    this.createAdModule();
    for (const key of videoModules) {
      if (isDeferred(key)) this.releaseHold(key);
      else if (key === 'captions' && !this.startsWithCaptions()) this.loadAfterFirstPicture(key);
      else this.loadModule(key);
    }
    if (this.areControlsMissing) this.loadUxModule();
    // The controls may be ready before the video's data, so nobody else would release a hold that comes with the data.
    else if (this.slots.ux) this.releaseHold('ux');
    this.silenceTimer.start();

    this.pictureWait?.dispose();
    // After the ads at its end a video doesn't start again, but its end screen is due.
    const hasEnded = players.presentingPlayer?.states.state.hasStateFlag(StateFlag.Ended);
    const starts = this.isStarting() || videoData.isAutoplayOrDetailPage(config);
    if (starts && !hasEnded) {
      this.pictureWait = this.registerDisposable(new FirstPictureWait(this.api, () => this.loadDeferredModules()));
    } else {
      this.loadDeferredModules();
    }
    events.raiseInternalEvent('videoready', videoData);
  }

  loadDeferredModules(): void {
    if (this.deferModules) for (const key of deferrableModules) this.loadModule(key);
  }

  loadUxModule(): void {
    this.areControlsMissing = false;
    if (moduleRules.ux.isWanted(this.getSituation())) {
      this.fallbackControls ??= this.registerDisposable(new FallbackControls(this.application));
    }
    if (this.application.players.getMainVideoData().requiredModules.includes('ux')) this.loadModule('ux');
    else this.loadAfterFirstPicture('ux');
  }

  /** The video doesn't wait for the viewer. */
  private isStarting(): boolean {
    const { players, states } = this.application;
    return states.appState !== AppStates.Cued && !players.mainPlayer.states.state.isError();
  }

  private loadAfterFirstPicture(key: RuledModuleKey): void {
    if (this.isStarting()) {
      this.registerDisposable(new FirstPictureWait(this.api, () => this.loadModule(key), PICTURE_PATIENCE));
    } else this.loadModule(key);
  }

  private startsWithCaptions(): boolean {
    const { config, players } = this.application;
    const videoData = players.getVideoData();
    const audioTrack = videoData.getAudioTrack();
    return captionsOnByPolicy(config, videoData, audioTrack) || forcesCaptions(videoData, audioTrack);
  }

  removeFallbackControls(): void {
    this.fallbackControls?.dispose();
  }

  loadRemoteModule(): void {
    this.loadModule('remote');
  }

  /** Creates the module if it is wanted and not there yet, and starts it as its rule says. */
  private loadModule<K extends RuledModuleKey>(key: K): void {
    // The last module that goes may bring the application back to a state that asks for others.
    if (this.isDisposed()) return;
    const rule: ModuleRule<NonNullable<ModuleSlots[K]>> = moduleRules[key];
    const isNew = !this.slots[key];
    try {
      const isWanted = (isNew || rule.startsAgain === 'when wanted') && rule.isWanted(this.getSituation());
      if (isNew) this.slots[key] = this.createModule(key, isWanted);
      const module = this.slots[key];
      if (!module) return;
      if (isNew || isWanted || rule.startsAgain === 'always') rule.start?.(module, () => this.raiseApiChange());
    } catch (error) {
      this.onModuleError(key, error);
    }
  }

  private getSituation(): ModuleSituation {
    const { config, players } = this.application;
    return { config, videoData: players.getVideoData(), presentingType: players.computePresentingPlayerType() };
  }

  private createModule<K extends RuledModuleKey>(key: K, isWanted: boolean): ModuleSlots[K] {
    if (!isWanted) {
      this.releaseHold(key);
      return null;
    }
    const moduleClass = getModuleClass(key);
    if (moduleClass) return new moduleClass(this.api) as ModuleSlots[K];
    this.scripts.loadModuleScript(key, (isRegistered) => this.onScriptSettled(key, isRegistered));
    return null;
  }

  private onScriptSettled(key: RuledModuleKey, isRegistered: boolean): void {
    if (isRegistered) this.loadModule(key);
    else this.onModuleMissing(key);
  }

  private onModuleMissing(key: ModuleKey): void {
    this.releaseHold(key);
    if (key !== 'ux') return;
    // What came of them before they failed would only be in the way.
    this.unloadModule('ux', true);
    this.areControlsMissing = true;
    this.fallbackControls?.showBrowserControls();
  }

  private createAdModule(): void {
    if (this.slots.ad) return;
    const { mainPlayer } = this.application.players;
    if (!mainPlayer.videoData.adModule) {
      this.releaseHold('ad');
      return;
    }
    const adModuleClass = getModuleClass('ad');
    if (!adModuleClass) {
      this.scripts.loadModuleScript('ad', (isRegistered) => this.onAdScriptSettled(isRegistered));
      return;
    }
    try {
      this.slots.ad = new adModuleClass(this.application, this.mainApi);
      this.slots.ad.create();
    } catch (error) {
      this.onModuleError('ad', error);
    }
  }

  /** Another video may be loading by now: it asks for itself. */
  private onAdScriptSettled(isRegistered: boolean): void {
    if (!isRegistered) this.onModuleMissing('ad');
    else if (this.application.players.mainPlayer.loading.capabilitiesKnown) this.createAdModule();
  }

  createAdModuleIfWanted(videoData: VideoData): void {
    const { ad } = this.slots;
    if (!ad || ad.created || !videoData.adModule) return;
    try {
      ad.create();
    } catch (error) {
      this.onModuleError('ad', error);
    }
  }

  destroyAdModule(): void {
    if (this.slots.ad?.created) this.slots.ad.destroy();
  }

  getVisualizerModule(): VisualizerModule | null {
    return isVisualizerEligible(this.getSituation()) ? this.slots.visualizer : null;
  }

  unloadModules(force = false): void {
    for (const key of Object.keys(this.slots) as ModuleKey[]) this.unloadModule(key, force);
  }

  private unloadModule<K extends ModuleKey>(key: K, force: boolean): void {
    const module = this.slots[key];
    if (!module) return;
    if (force || module.shouldUnloadOnVideoChange()) {
      this.slots[key] = null as ModuleSlots[K];
      try {
        module.dispose();
      } catch (error) {
        logError(error);
      }
    } else if (key !== 'ad') {
      const rule = moduleRules[key as RuledModuleKey] as ModuleRule<unknown>;
      rule.pause?.(module);
    }
  }

  /** A module that fails must not take the video along. */
  private onModuleError(key: ModuleKey, error: unknown): void {
    this.onModuleMissing(key);
    logError(error);
  }

  private releaseHold(key: ModuleKey): void {
    const { players } = this.application;
    const player = key === 'ad' ? players.mainPlayer : players.presentingPlayer;
    player?.loading.releasePlaybackHold(key);
  }

  /** A module that is there releases its hold itself; only the one for a second screen never tells that it is gone. */
  private releaseSilentHolds(): void {
    for (const key of ['ux', 'ad', ...videoModules] as const) {
      if (!this.slots[key] || key === 'remote') this.releaseHold(key);
    }
    if (!this.slots.ux?.layout) this.fallbackControls?.showBrowserControls();
  }

  /** Tells the host that other modules answer the API now. */
  private raiseApiChange(): void {
    const { config, players, events } = this.application;
    const player = config.isTrustedEmbedder && players.presentingPlayer;
    if (player) events.raiseApiEvent('onApiChange', player.playerType);
    else events.raiseApiEvent('onApiChange');
  }

  protected override releaseResources(): void {
    super.releaseResources();
    this.unloadModules(true);
  }
}
