import type { DisposableLike } from '../../base/disposable';
import type { VideoData } from '../../videodata/video-data';
import type { PlayerState } from '../state/player-state';
import type { PendingTimings } from '../stats/latency-timer';

/** What every optional module of the player answers. */
export interface LoadableModule extends DisposableLike {
  readonly loaded: boolean;
  load(): void;
  unload(): void;
  shouldUnloadOnVideoChange(): boolean;
  getDebugInfo(): Record<string, unknown>;
}

/** A module with options that the API reads and sets. */
export interface ModuleOptions {
  getOptions(): string[];
  /** Reads the option when no value is given. */
  option(name: string, value?: unknown): unknown;
}

export interface CaptionsModule extends LoadableModule, ModuleOptions {
  shouldLoadOnCreate(): boolean;
  getStatsFields(): Record<string, unknown>;
  getUserSettings(): Record<string, unknown>;
  updateUserSettings(settings: Record<string, unknown>): void;
  resetUserSettings(): void;
}

export interface EndscreenModule extends LoadableModule {
  willHandleVideoEnd(): boolean;
  isAutoplayShowing(): boolean;
}

export interface AnnotationsModule extends LoadableModule, ModuleOptions {
  hasCards(): boolean;
  isDrawerOpen(): boolean;
  setDrawerOpen(open: boolean, flag?: boolean, reason?: string): void;
  subscribe(event: string, handler: () => void): number;
}

export interface CreatorEndscreenModule extends LoadableModule, ModuleOptions {}

/** Playback on a second screen. */
export interface RemoteModule extends LoadableModule, ModuleOptions {
  create(): void;
  getPlayerState(): PlayerState;
  getCurrentTime(): number;
  getProgressState(): Record<string, unknown>;
  sendCommand(name: string, ...args: unknown[]): void;
  /** Opens or closes the receiver's own statistics. */
  sendStatsDebugCommand(): void;
  hasNext(): boolean;
  hasPrevious(): boolean;
  nextVideo(): void;
  previousVideo(): void;
}

export interface AdModule extends LoadableModule {
  readonly created: boolean;
  create(): void;
  destroy(): void;
  getAdState(): number;
  sendCommand(name: string): void;
  getStatsFields(): Record<string, unknown>;
  option?(name: string, value?: unknown): unknown;
}

export interface WebglModule extends LoadableModule {
  /** The module has taken the media element over, so that a new player needs a new one. */
  needsNewElement(): boolean;
  getRenderInfo(): Record<string, unknown>;
  getProperties(): Record<string, unknown>;
  setProperties(properties: Record<string, unknown>): void;
}

export interface VisualizerModule extends LoadableModule {
  activate(): void;
  deactivate(): void;
  isActive(): boolean;
  isVisualizerOn(): boolean;
}

export interface InitializedModule extends LoadableModule {
  init(): void;
}

/** The controls' answers that the player itself asks for. */
export interface PlayerChromeApi {
  setControlsVisible(visible: boolean): void;
  wakeUpControls(): void;
  handleGlobalKeyDown(keyCode: number, shift: boolean): boolean | undefined;
  getContentBounds(force?: boolean): { left: number; top: number; width: number; height: number };
}

export interface UxModule extends InitializedModule {
  readonly chrome: PlayerChromeApi;
}

export interface OptionModule extends InitializedModule {
  option?(name: string, value?: unknown): unknown;
}

/** One slot per module key; empty while there is no such module. */
export interface ModuleSlots {
  captions: CaptionsModule | null;
  endscreen: EndscreenModule | null;
  webgl: WebglModule | null;
  zpc: LoadableModule | null;
  zpc_clickwrap: LoadableModule | null;
  zenicast: OptionModule | null;
  annotations_module: AnnotationsModule | null;
  creatorendscreen: CreatorEndscreenModule | null;
  vesko: (LoadableModule & { forceUpdate?(): void }) | null;
  remote: RemoteModule | null;
  visualizer: VisualizerModule | null;
  nubrel: OptionModule | null;
  miniplayer: InitializedModule | null;
  ad: AdModule | null;
  ux: UxModule | null;
  zvo: InitializedModule | null;
}

export type ModuleKey = keyof ModuleSlots;

/** The module manager as the application and the API see it. */
export interface PlayerModules extends DisposableLike, PendingTimings {
  readonly slots: Readonly<ModuleSlots>;
  /** Creates the modules that a loaded video asks for. */
  createModulesForVideo(): void;
  loadDeferredModules(): void;
  /** Creates the controls, where the player has any. */
  loadUxModule(): void;
  loadRemoteModule(): void;
  /** Ends the modules of one video; with `force` all of them. */
  unloadModules(force?: boolean): void;
  destroyAdModule(): void;
  /** Creates an ad module that exists but isn't created yet, when the main video asks for ads. */
  createAdModuleIfWanted(videoData: VideoData): void;
  /** Null unless the video may have a music visualizer. */
  getVisualizerModule(): VisualizerModule | null;
}
