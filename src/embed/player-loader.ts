import { getDataAttribute, getNextDomId } from '../base/dom/element-data';
import { Disposable } from '../base/events/disposable';
import { publishGlobalTopic } from '../base/events/global-topics';
import { logError } from '../base/logging/error-log';
import { cancelScriptCallback } from '../base/net/script-loader';
import { loadStylesheet } from '../base/net/stylesheet-loader';
import { callCore, createFunctionName, hasCore } from '../base/page/core-calls';
import { nowMs } from '../base/page/page-clock';
import { adoptPageGlobal, getPageGlobal, setPageGlobal } from '../base/page/page-globals';
import { runInTask } from '../base/timing/prompt-timer';
import { clearGuardedTimeout, setGuardedTimeout, type TimerHandle } from '../base/timing/timers';
import { runStartStep } from '../media/early-picture';
import { PlayerLaunchConfig } from '../videodata/launch-config';
import { loadCore } from './core-loader';
import { ElementMethods, type PlayerElement } from './element-methods';
import type { ApiListener, PlayerApi, PlayerMethod } from './embed-player-api';
import { LoaderEvents } from './loader-events';

const pollInterval = 50;
/** The error code that the host page gets if this device can't play the video. */
const playerFailure = 5;

type CreateFunction = (root: HTMLElement, config: PlayerLaunchConfig) => Disposable | undefined;

/** Creates the player in an element of the page, and replaces it if a new configuration needs another one. */
export class PlayerLoader extends Disposable {
  /** The player as the page uses it: always the same object. While there is a player, it has the player's methods. */
  readonly api = {} as PlayerApi;
  private readonly loaderMethods: Pick<PlayerApi, string>;
  private readonly events: LoaderEvents;
  private readonly methods = new ElementMethods();
  private givenConfig: PlayerLaunchConfig | undefined;
  /** A copy of `givenConfig`. The loader changes only this copy. */
  private config = new PlayerLaunchConfig();
  private elementId = '';
  private playerType: 'html5' | undefined;
  private isReady = false;
  /** Whether a player is being created, and doesn't have its methods yet. */
  private isCreating = false;
  private onPlayerReady: ((api: PlayerApi) => void) | undefined;
  /** Creates the player once its script has loaded. Undefined if no script is awaited. */
  private pendingCreation: (() => void) | undefined;
  /** The player that was created last. Its element may enter the page only a task later, if an early picture shows. */
  private application: Disposable | undefined;
  /** The element of a player that was removed from the page, and may be used again. */
  private keptElement: PlayerElement | undefined;
  private pollTimer: TimerHandle | undefined;

  constructor(
    private readonly root: HTMLElement,
    private readonly key: string,
  ) {
    super();
    this.events = new LoaderEvents(key);
    this.loaderMethods = {
      addEventListener: (event: string, listener: ApiListener) => this.addEventListener(event, listener),
      removeEventListener: (event: string, listener: ApiListener) => this.events.removeListener(event, listener),
      destroy: () => this.dispose(),
      getLastError: () => this.methods.lastError,
      getPlayerType: () => this.playerType ?? (this.findElement() ? 'html5' : undefined),
      getCurrentVideoConfig: () => this.givenConfig,
      loadNewVideoConfig: (config: Partial<PlayerLaunchConfig>) => this.loadNewVideoConfig(config),
      isReady: () => this.isReady,
    };
    Object.assign(this.api, this.loaderMethods);
  }

  loadNewVideoConfig(config: Partial<PlayerLaunchConfig>): void {
    if (this.isDisposed()) return;
    this.givenConfig = config instanceof PlayerLaunchConfig ? config : new PlayerLaunchConfig(config);
    this.config = this.givenConfig.clone();
    this.chooseElementId();
    Object.assign(this.config.args, { enablejsapi: '1', playerapiid: this.key });
    this.takeReadyCallback();
    const { width, height } = this.config.attrs;
    if (width) this.root.style.width = toCssLength(width);
    if (height) this.root.style.height = toCssLength(height);
    this.create();
    if (this.isReady) this.startVideo();
  }

  private chooseElementId(): void {
    const { attrs } = this.config;
    let id = String(attrs.id || this.elementId);
    if (id === 'video-player') id = this.key;
    else if (id === this.root.id) id += '-player';
    attrs.id = id;
    this.elementId = id;
  }

  /** Finds the global function to call when the player is ready. Only the first configuration can name one. */
  private takeReadyCallback(): void {
    const { args } = this.config;
    const name = String(args.jsapicallback || 'onZuvioPlayerReady');
    this.onPlayerReady ??= (api) => getPageGlobal<PlayerMethod>(name)?.(api);
    args.jsapicallback = null;
  }

  private create(): void {
    if (this.isCreating) return;
    const element = this.findElement();
    const isScriptCurrent = this.isScriptCurrent(element);
    if (isScriptCurrent && element) {
      this.playerType = 'html5';
      if (!this.isReady) this.waitForApi();
      return;
    }
    this.clear(element, isScriptCurrent);
    this.playerType = 'html5';
    if (isScriptCurrent && this.keptElement) {
      this.root.appendChild(this.keptElement);
      this.waitForApi();
      return;
    }
    this.isCreating = true;
    if (isScriptCurrent) this.createPlayer();
    else this.loadPlayerScript();
  }

  private isScriptCurrent(element: PlayerElement | undefined): boolean {
    if (!getPageGlobal(createFunctionName)) return false;
    return !element || getDataAttribute(element, 'version') === this.config.assets.js;
  }

  private loadPlayerScript(): void {
    const { js = '', css } = this.config.assets;
    const create = () => {
      if (this.pendingCreation !== create) return;
      this.pendingCreation = undefined;
      this.createPlayer();
    };
    this.pendingCreation = create;
    if (css) loadStylesheet(css);
    const onLoaded = () => runStartStep(create);
    loadCore(js, onLoaded);
    // If the page has no core yet, the core itself also runs the callback, as soon as it can. The browser fires "load"
    // only some milliseconds later.
    if (!hasCore()) callCore('run', onLoaded);
    // Removes the old script's function for creating players. So no player is created until the new script has loaded.
    if (this.pendingCreation !== undefined && this.mustDestroyOldVersion()) setPageGlobal(createFunctionName, null);
  }

  private mustDestroyOldVersion(): boolean {
    return String(this.config.args.fflags).includes('player_destroy_old_version=true');
  }

  private createPlayer(): void {
    // The new player loads the video by itself, and destroys an earlier player in the same element. So the earlier
    // player's element can't be used again.
    this.keptElement = undefined;
    this.config.loaded = true;
    try {
      this.application = getPageGlobal<CreateFunction>(createFunctionName)!(this.root, this.config.clone());
    } catch (error) {
      this.isCreating = false;
      throw error;
    }
    this.waitForApi();
  }

  private findElement(): PlayerElement | undefined {
    if (!this.elementId) return undefined;
    const element =
      document.getElementById(this.elementId) ?? this.root.querySelector(`#${CSS.escape(this.elementId)}`);
    return (element as PlayerElement | null) ?? undefined;
  }

  private waitForApi(delay = 0): void {
    clearGuardedTimeout(this.pollTimer);
    if (this.isDisposed()) return;
    const element = this.findElement();
    if (!element || !callMethod(element, 'getApiInterface')) {
      // If the creation has failed, stops waiting. The next configuration may then create a player.
      if (this.application?.isDisposed()) this.isCreating = false;
      else this.pollTimer = setGuardedTimeout(() => this.waitForApi(pollInterval), delay);
      return;
    }
    this.isCreating = false;
    this.expose(element);
  }

  private expose(element: PlayerElement): void {
    const { args, loaded } = this.config;
    // Whether the video has failed while the player was created. Nobody could listen then, so the error is published
    // below.
    const hasFailed = loaded && callMethod(element, 'isNotServable', args.video_id);
    this.reset();
    this.isReady = true;
    const names = ['getApiInterface', 'getInternalApiInterface'].map((list) => callMethod(element, list) as string[]);
    for (const name of names[0].concat(names[1] ?? [])) this.api[name] ??= this.methods.wrap(element, name);
    this.events.connect({
      addEventListener: this.methods.wrap(element, 'addEventListener'),
      removeEventListener: this.methods.wrap(element, 'removeEventListener'),
    });
    this.startVideo();
    this.onPlayerReady?.(this.api);
    this.events.publish('onReady', this.api);
    if (hasFailed) this.events.publish('onError', playerFailure);
  }

  /**
   * Loads the video into a player that is used again. Does nothing for a new player, which has loaded the video by
   * itself.
   */
  private startVideo(): void {
    const { args, loaded } = this.config;
    if (loaded) return;
    this.config.loaded = true;
    if (args.autoplay === '0') this.api.cueVideoByPlayerVars?.(args);
    else this.api.loadVideoByPlayerVars?.(args);
  }

  private addEventListener(event: string, listener: ApiListener): void {
    const callback = this.events.addListener(event, listener);
    if (callback && event === 'onReady' && this.isReady) runInTask(() => callback(this.api));
  }

  private reset(): void {
    this.isReady = false;
    this.events.disconnect();
    for (const name of Object.keys(this.api)) this.api[name] = undefined;
    Object.assign(this.api, this.loaderMethods);
  }

  private clear(element = this.findElement(), isScriptCurrent = this.isScriptCurrent(element)): void {
    callCore('recordCsiTick', 'dcp', nowMs());
    this.cancelCreation();
    this.reset();
    this.playerType = undefined;
    this.config.loaded = false;
    if (element) {
      const isKept = isScriptCurrent || !this.mustDestroyOldVersion();
      this.keptElement = isKept ? element : undefined;
      if (!isKept) callMethod(element, 'destroy');
    }
    this.root.textContent = '';
  }

  private cancelCreation(): void {
    if (this.pendingCreation) cancelScriptCallback(this.config.assets.js ?? '', this.pendingCreation);
    this.pendingCreation = undefined;
    clearGuardedTimeout(this.pollTimer);
    if (this.isCreating) this.application?.dispose();
    this.isCreating = false;
  }

  protected override releaseResources(): void {
    this.clear();
    try {
      if (this.keptElement) callMethod(this.keptElement, 'destroy');
    } catch (error) {
      logError(error);
    }
    this.keptElement = undefined;
    this.givenConfig = undefined;
    this.events.dispose();
    super.releaseResources();
  }
}

function callMethod(element: PlayerElement, name: string, ...args: unknown[]): unknown {
  const method = element[name];
  return typeof method === 'function' ? method.apply(element, args) : undefined;
}

/** Returns the size as CSS wants it: "px" is added to a number without a unit. */
function toCssLength(size: unknown): string {
  return Number.isNaN(Number(size)) ? String(size) : `${size}px`;
}

/** Returns all loaders of the page by their keys. */
const getLoaders = () => adoptPageGlobal<Record<string, PlayerLoader>>('zv.player.loaders_', () => ({}));

/** Passes the configuration to the element's loader. If the element has none yet, creates one. */
export function loadPlayer(root: HTMLElement, config: Partial<PlayerLaunchConfig>): PlayerApi {
  const key = (root.dataset.loaderKey ??= `${getKeyPrefix()}_${getNextDomId()}`);
  const loaders = getLoaders();
  const existing = loaders[key];
  if (existing) {
    existing.loadNewVideoConfig(config);
    return existing.api;
  }
  const loader = new PlayerLoader(root, key);
  loaders[key] = loader;
  loader.addDisposeCallback(() => delete loaders[key]);
  publishGlobalTopic('player-added', loader.api);
  runInTask(() => loader.loadNewVideoConfig(config));
  return loader.api;
}

function getKeyPrefix(): string {
  return adoptPageGlobal('zv.player.uid_', () => `player_uid_${Math.floor(Math.random() * 1e9)}`);
}
