import { Disposable } from '../../base/events/disposable';
import { logError } from '../../base/logging/error-log';
import type { CsiInfoValue } from '../../base/logging/latency-records';
import { getRemoteSessionScreenId } from '../../base/storage/stored-values';
import { OneShotTimer } from '../../base/timing/timers';
import { AppStates } from '../../base/values/player-numbers';
import type { VideoData } from '../../videodata/video-data';
import type { PlayerModuleApi } from '../api/module-api';
import type { ApplicationContext } from '../app/application-context';
import { StateFlag } from '../state/player-state';
import { CaptionRequests } from './caption-requests';
import { FallbackControls } from './fallback-controls';
import { FirstPictureWait, PICTURE_PATIENCE } from './first-picture';
import {
  deferrableModules,
  doCaptionsStart,
  isVisualizerEligible,
  type ModuleRule,
  type ModuleSituation,
  moduleRules,
  type RuledModuleKey,
  videoModules,
} from './module-conditions';
import { ModuleScriptLoader } from './module-script-loader';
import type { ModuleKey, ModuleSlots, PlayerModules, VisualizerModule } from './module-types';
import { NetworkRoomWait } from './network-room-wait';
import { getModuleClass } from './player-module';

/**
 * Milliseconds that playback waits for a module's script, or for the second screen that the viewer used on the last
 * visit.
 */
const SILENCE_LIMIT = 5000;

/** Modules for which playback may have to wait. */
const heldModules = ['ux', 'ad', ...videoModules] as const;

/**
 * Modules that load only when the viewer wants them. Their scripts are fetched ahead of time, so that this is quick.
 */
const nearbyModules = ['menus', 'captions'] as const;

/** Creates the optional modules that the player and its video need, and disposes them. */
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
    menus: null,
    zvo: null,
  };
  readonly captions = new CaptionRequests(
    this.slots,
    this.application.events,
    () => moduleRules.captions.isWanted(this.getSituation()),
    () => this.loadModule('captions'),
    () => this.mayCaptionsCome(),
  );
  readonly pendingTicks = new Map<string, number>();
  readonly pendingInfos = new Map<string, CsiInfoValue>();

  private readonly deferModules: boolean;
  private readonly scripts: ModuleScriptLoader;
  private readonly silenceTimer = this.registerDisposable(new OneShotTimer(() => this.onSilence(), SILENCE_LIMIT));
  controlsHidden = false;
  areControlsExpected = false;
  isScreenAwaited = getRemoteSessionScreenId() !== null;
  /** Stands in for the player's own controls until they have loaded. */
  private fallbackControls: FallbackControls | undefined;
  /**
   * Owns everything that waits for the right moment to load a module for the current video. Disposed with the next
   * video.
   */
  private waits = this.registerDisposable(new Disposable());

  /**
   * `api` always stands for the player that is shown at the moment. Every module gets this object, except for the ad
   * module, which gets `mainApi`.
   */
  constructor(
    private readonly api: PlayerModuleApi,
    moduleBaseUrl: string,
    private readonly application: ApplicationContext,
    private readonly mainApi: PlayerModuleApi,
  ) {
    super();
    const { config } = application;
    this.deferModules = config.experiments.isEnabled('web_player_defer_modules');
    this.scripts = this.registerDisposable(
      new ModuleScriptLoader(moduleBaseUrl, config.cspNonce, (key, isRegistered) =>
        this.onScriptSettled(key, isRegistered),
      ),
    );
  }

  createModulesForVideo(): void {
    const { config, events, players } = this.application;
    const videoData = players.getVideoData();
    if (!this.mayCaptionsCome()) this.captions.withdrawAll();
    this.createAdModule();
    for (const key of videoModules) {
      if (this.isDeferred(key)) continue;
      if (key === 'captions' && !doCaptionsStart(this.api)) this.loadAfterFirstPicture(key);
      else this.loadModule(key);
    }
    if (!this.slots.ux) this.loadUxModule();
    for (const key of heldModules) this.updateHold(key);
    this.silenceTimer.start();

    this.endWaits();
    // If the video has ended, loads its end screen now: after the ads at its end, the video doesn't start again.
    const hasEnded = players.presentingPlayer?.states.state.hasStateFlag(StateFlag.Ended);
    const starts = this.isStarting() || videoData.isAutoplayOrDetailPage(config);
    if (starts && !hasEnded) {
      this.waits.registerDisposable(new FirstPictureWait(this.api, () => this.loadDeferredModules()));
    } else {
      this.loadDeferredModules();
    }
    events.raiseInternalEvent('videoready', videoData);
  }

  /**
   * Whether the main video may have captions: it has some, or its data hasn't loaded yet. This also works during an ad.
   */
  private mayCaptionsCome(): boolean {
    const { mainPlayer } = this.application.players;
    const situation = { ...this.getSituation(), videoData: mainPlayer.videoData };
    return !mainPlayer.loading.capabilitiesKnown || moduleRules.captions.isWanted(situation);
  }

  loadDeferredModules(): void {
    if (this.deferModules) for (const key of deferrableModules) this.loadInTime(key);
  }

  /**
   * Whether the module loads after the first picture. A module that the video requires loads at once, because playback
   * waits for it.
   */
  private isDeferred(key: RuledModuleKey): boolean {
    const { requiredModules } = this.application.players.getVideoData();
    if (!this.deferModules || !deferrableModules.includes(key) || requiredModules.includes(key)) return false;
    return moduleRules[key].canWait?.(this.api) ?? true;
  }

  /** Loads the module at the moment that its rule in `moduleRules` names, or now if there is no reason to wait. */
  private loadInTime(key: RuledModuleKey): void {
    const { occasion } = moduleRules[key];
    const isAskedFor = key === 'captions' && this.captions.areWaiting();
    if (!occasion || isAskedFor || !this.isDeferred(key)) this.loadModule(key);
    else this.waits.registerDisposable(occasion(this.api, () => this.loadModule(key)));
  }

  loadUxModule(): void {
    this.areControlsExpected = moduleRules.ux.isWanted(this.getSituation());
    if (this.areControlsExpected) {
      this.fallbackControls ??= this.registerDisposable(new FallbackControls(this.api));
    }
    if (this.application.players.getMainVideoData().requiredModules.includes('ux')) this.loadModule('ux');
    else this.loadAfterFirstPicture('ux');
  }

  /** Whether the video starts by itself, without waiting for the viewer. */
  private isStarting(): boolean {
    const { players, states } = this.application;
    return states.appState !== AppStates.Cued && !players.mainPlayer.states.state.isError();
  }

  private loadAfterFirstPicture(key: RuledModuleKey): void {
    if (this.isStarting()) {
      // On a slow network, loading a module would interrupt the video. So this waits until the network has room for it.
      const load = () => this.whenRoomFor([key], () => this.loadModule(key));
      this.registerDisposable(new FirstPictureWait(this.api, load, PICTURE_PATIENCE));
    } else this.loadModule(key);
  }

  private whenRoomFor(modules: readonly ModuleKey[], load: () => void): void {
    const areComing = () => modules.every((key) => this.slots[key] || this.scripts.isOnItsWay(key));
    this.registerDisposable(new NetworkRoomWait(this.application.players, modules, areComing, load));
  }

  whenControlsMayChange(callback: () => void): void {
    if (this.fallbackControls) this.fallbackControls.whenFree(callback);
    else callback();
  }

  removeFallbackControls(): void {
    this.fallbackControls?.dispose();
  }

  prefetchNearbyModules(): void {
    this.whenRoomFor(nearbyModules, () => {
      for (const key of nearbyModules) {
        if (moduleRules[key].isWanted(this.getSituation())) this.scripts.prefetchModuleScript(key);
      }
    });
  }

  private endWaits(): void {
    this.waits.dispose();
    this.waits = this.registerDisposable(new Disposable());
  }

  /** Loads the module for second screens. A cued video loads its other modules only when it starts. */
  loadRemoteModule(): void {
    this.endWaits();
    this.loadInTime('remote');
  }

  loadMenus(): void {
    this.loadModule('menus');
  }

  /** Creates the module if it is wanted and doesn't exist yet, and starts it in the way that its rule defines. */
  private loadModule<K extends RuledModuleKey>(key: K): void {
    // When the player is disposed, the application's state may change once more. That must not load modules.
    if (this.isDisposed()) return;
    const rule: ModuleRule<NonNullable<ModuleSlots[K]>> = moduleRules[key];
    const isNew = !this.slots[key];
    try {
      const isWanted = (isNew || rule.startsAgain === 'when wanted') && rule.isWanted(this.getSituation());
      if (isNew && isWanted) this.slots[key] = this.createModule(key);
      const module = this.slots[key];
      if (!module) return;
      if (isNew || isWanted || rule.startsAgain === 'always') rule.start?.(module, () => this.raiseApiChange());
      if (key === 'captions') this.captions.passTo(this.slots.captions!);
    } catch (error) {
      this.onModuleError(key, error);
    }
  }

  private getSituation(): ModuleSituation {
    const { config, players } = this.application;
    return { config, videoData: players.getVideoData(), presentingType: players.computePresentingPlayerType() };
  }

  /**
   * Creates the module if its script has loaded. If not, loads the script and returns null: `loadModule` is called
   * again when the script has loaded.
   */
  private createModule<K extends RuledModuleKey>(key: K): ModuleSlots[K] {
    const moduleClass = getModuleClass(key);
    if (moduleClass) return new moduleClass(this.api) as ModuleSlots[K];
    this.scripts.loadModuleScript(key);
    return null;
  }

  private onScriptSettled(key: ModuleKey, isRegistered: boolean): void {
    if (!isRegistered) {
      this.onModuleMissing(key);
    } else if (key === 'ad') {
      // If another video is loading by now, the ad module is created together with that video.
      if (!this.application.players.mainPlayer.loading.capabilitiesKnown) return;
      this.createAdModule();
    } else {
      this.loadModule(key);
      // Without their style sheet, the controls have no `layout`. They are then treated as if they had failed to load.
      if (key === 'ux' && !this.slots.ux?.layout) this.fallbackControls?.onLoss();
    }
    this.updateHold(key);
  }

  private onModuleMissing(key: ModuleKey): void {
    if (key !== 'ux') return;
    // Removes what the controls may have created before they failed.
    this.unloadModule('ux', true);
    this.fallbackControls?.onLoss();
    this.stopExpectingControls();
  }

  private stopExpectingControls(): void {
    this.areControlsExpected = false;
    this.application.events.raiseInternalEvent('controlsmissing');
  }

  private createAdModule(): void {
    const { players, states } = this.application;
    // While a second screen plays, it also shows the ads, and nothing here waits for them.
    if (states.isRemotePlaybackLoaded()) {
      this.releaseHold('ad');
      return;
    }
    if (this.slots.ad) return;
    const { mainPlayer } = players;
    if (!mainPlayer.videoData.adModule) return;
    const adModuleClass = getModuleClass('ad');
    if (!adModuleClass) {
      this.scripts.loadModuleScript('ad');
      return;
    }
    try {
      this.slots.ad = new adModuleClass(this.application, this.mainApi);
      this.slots.ad.create();
    } catch (error) {
      this.onModuleError('ad', error);
    }
  }

  restartAdModule(videoData: VideoData): void {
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

  onModuleError(key: ModuleKey, error: unknown): void {
    this.onModuleMissing(key);
    this.releaseHold(key);
    logError(error);
  }

  /** Lets playback start, unless it has to wait for this module. `isTimeUp` ends most waits. */
  private updateHold(key: ModuleKey, isTimeUp = false): void {
    // A loaded module itself lets playback start when it is ready. Playback doesn't wait for loaded controls, nor for a
    // second screen that doesn't answer in time.
    const mustWait = this.slots[key]
      ? key !== 'ux' && !(key === 'remote' && isTimeUp)
      : this.scripts.isOnItsWay(key) && !isTimeUp;
    if (!mustWait) this.releaseHold(key);
  }

  private releaseHold(key: ModuleKey): void {
    const { players } = this.application;
    const player = key === 'ad' ? players.mainPlayer : players.presentingPlayer;
    player?.loading.releasePlaybackHold(key);
  }

  private onSilence(): void {
    this.isScreenAwaited = false;
    for (const key of heldModules) this.updateHold(key, true);
    if (!this.slots.ux && this.areControlsExpected) this.stopExpectingControls();
  }

  /** Tells the host page that the options of the API may have changed. */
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
