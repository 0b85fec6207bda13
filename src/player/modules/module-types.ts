import type { DisposableLike } from '../../base/events/disposable';
import type { MenuItem } from '../../ui/menu-item';
import type { PopupPanel } from '../../ui/popup-panel';
import type { VideoData } from '../../videodata/video-data';
import type { ProgressState } from '../api/progress-state';
import type { StatsPanel } from '../app/application-context';
import type { PlayerState } from '../state/player-state';
import type { PendingTimings } from '../stats/latency-timer';
import type { CaptionRequests } from './caption-requests';

/** Members that every optional module has. */
export interface LoadableModule extends DisposableLike {
  readonly loaded: boolean;
  load(): void;
  unload(): void;
  shouldUnloadOnVideoChange(): boolean;
  getDebugInfo(): Record<string, unknown>;
}

/** A module with options that the API reads and sets. */
export interface ModuleOptions {
  getOptionNames(): string[];
  /** Sets the option. Without a value, returns the option's current one. */
  applyOption(name: string, value?: unknown): unknown;
}

export interface CaptionsModule extends LoadableModule, ModuleOptions {
  shouldLoadOnCreate(): boolean;
  getLoggingParams(): Record<string, unknown>;
  getDisplaySettings(): Record<string, unknown>;
  updateDisplaySettings(settings: Record<string, unknown>): void;
  resetDisplaySettings(): void;
  toggleCaptions(): void;
  /** Unloads the captions because the host page has asked for this. */
  unloadOnRequest(): void;
}

export interface EndscreenModule extends LoadableModule {
  /** Starts to wait for the end of the video. Called right after the module was created. */
  awaitVideoEnd(): void;
  willHandleVideoEnd(): boolean;
  /** Whether the next video is announced on the end screen, with or without a countdown. */
  isAutoplayShowing(): boolean;
  isCountdownRunning(): boolean;
}

export interface AnnotationsModule extends LoadableModule, ModuleOptions {
  hasCards(): boolean;
  isDrawerOpen(): boolean;
  setDrawerOpen(open: boolean, flag?: boolean, reason?: string): void;
  subscribe(event: string, handler: () => void): number;
}

export interface CreatorEndscreenModule extends LoadableModule, ModuleOptions {}

/** Plays the video on a second screen, such as a TV set. */
export interface RemoteModule extends LoadableModule, Pick<ModuleOptions, 'applyOption'> {
  readonly presentingState: PlayerState;
  create(): void;
  getCurrentTime(): number;
  getProgressState(): ProgressState;
  sendControlCommand(name: string, ...args: unknown[]): void;
  /** Shows or hides the statistics panel on the second screen. */
  sendStatsDebugCommand(): void;
  hasNext(): boolean;
  hasPrevious(): boolean;
  /** Returns the video that the second screen plays next. */
  getSuggestion(): VideoData | null;
  playNextOnReceiver(): void;
  playPreviousOnReceiver(): void;
}

export interface AdModule extends LoadableModule {
  readonly created: boolean;
  create(): void;
  destroy(): void;
  getAdState(): number;
  /** Whether the video has ended, but the ads at its end are still to come. */
  isEndPending?(): boolean;
  /** Sends "control_play" or "control_pause" to the ad. */
  publish(event: string): void;
  getStatsParams(): Record<string, unknown> | undefined;
  /** Whether the title of the main video may be shown over the current ad. */
  allowsInfoBar(): boolean;
  getOptionNames(): string[];
  handleOption(name: string, value?: unknown): unknown;
}

/** The view of a spherical video, which the viewer can also turn with keys. */
export interface SphericalView {
  isInUse(): boolean;
  /** Turns the view if this is one of the keys for turning it. Returns false for any other key. */
  handleKeyDown(keyCode: number): boolean;
  handleKeyUp(keyCode: number): void;
}

export interface WebglModule extends LoadableModule {
  readonly view: SphericalView | null;
  /** Whether the module has changed the media element so much that another player needs a new one. */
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
  setVisualizerOn(on: boolean): void;
}

export interface InitializedModule extends LoadableModule {
  init(): void;
}

/** The settings menu, for modules that add rows to it. */
export interface SettingsMenuApi {
  addSettingsItem(item: MenuItem): void;
  /** Removes the row from the menu. `panel` is the row's submenu: if it is open, the menu closes it. */
  removeSettingsItem(item: MenuItem, panel?: PopupPanel): void;
  pushPanel(panel: PopupPanel): void;
  goBack(): void;
  goBackToRoot(): void;
  close(): void;
}

/** Methods of the controls that the player and its modules use. */
export interface PlayerChromeApi {
  setControlsAllowed(allowed: boolean): void;
  wakeUpControls(): void;
  handleGlobalKeyDown(keyCode: number, shift: boolean): boolean | undefined;
  /** Returns the part of the player that no control bar covers. Hidden bars only count if `ignoreAutohide` is set. */
  getVideoAreaRect(ignoreAutohide?: boolean): { left: number; top: number; width: number; height: number };
  /** Places a popup beside its anchor, where the control bars leave room for it. */
  positionPopup(popup: HTMLElement, anchor: Element): void;
  /** Whether the controls are larger than usual, as in fullscreen. */
  isBigMode(): boolean;
  /** Whether the viewer uses a touch screen. */
  isTouchMode(): boolean;
  /** Returns the settings menu. Null in a player without a control bar, and before the event "menusready". */
  getSettingsMenu(): SettingsMenuApi | null;
}

export interface UxModule extends InitializedModule {
  /** The methods of the controls. Undefined until the controls can be used, which is some time after `init`. */
  readonly layout?: PlayerChromeApi;
}

/** Creates the menus of the controls, and the panel with technical facts. */
export interface MenusModule extends InitializedModule {
  createStatsPanel(): StatsPanel;
}

export interface OptionModule extends InitializedModule {
  applyOption?(name: string, value?: unknown): unknown;
}

/**
 * The optional modules by name. A slot is null while its module doesn't exist. `../../README.md` describes the modules
 * whose scripts aren't in this repository.
 */
export interface ModuleSlots {
  captions: CaptionsModule | null;
  endscreen: EndscreenModule | null;
  webgl: WebglModule | null;
  zpc: LoadableModule | null;
  zpc_clickwrap: LoadableModule | null;
  zenicast: OptionModule | null;
  annotations_module: AnnotationsModule | null;
  creatorendscreen: CreatorEndscreenModule | null;
  vesko: (LoadableModule & { forceUpdate?(): void; isShowing?(): boolean }) | null;
  remote: RemoteModule | null;
  visualizer: VisualizerModule | null;
  nubrel: OptionModule | null;
  miniplayer: InitializedModule | null;
  ad: AdModule | null;
  ux: UxModule | null;
  menus: MenusModule | null;
  zvo: InitializedModule | null;
}

export type ModuleKey = keyof ModuleSlots;

/** The module manager, as the application and the API use it. */
export interface PlayerModules extends DisposableLike, PendingTimings {
  readonly slots: Readonly<ModuleSlots>;
  readonly captions: CaptionRequests;
  /** Whether the host page has hidden the controls. This also applies to controls that load later. */
  controlsHidden: boolean;
  /** Whether the controls have loaded, or will load. The event "controlsmissing" fires if this becomes false. */
  readonly areControlsExpected: boolean;
  /**
   * Whether the second screen of an earlier page may still play. Until this is known, videos wait. The remote module
   * sets this to false when it knows.
   */
  isScreenAwaited: boolean;
  /** Creates the modules that a loaded video asks for. */
  createModulesForVideo(): void;
  loadDeferredModules(): void;
  /** Loads the controls, as soon as this doesn't delay the first picture. */
  loadUxModule(): void;
  /** Calls back when the controls may replace the fallback controls. Usually this is at once. */
  whenControlsMayChange(callback: () => void): void;
  /** Removes the simple controls that are shown at first. Called when the real controls can be used. */
  removeFallbackControls(): void;
  /**
   * Logs an error of a module, and lets the video play without it. Modules also call this for errors after their start.
   */
  onModuleError(key: ModuleKey, error: unknown): void;
  /** Fetches the scripts of the menus and the captions before the viewer opens them. */
  prefetchNearbyModules(): void;
  loadRemoteModule(): void;
  /** Loads the menus of the controls. The event "menusready" fires when they can be used. */
  loadMenus(): void;
  /** Disposes or pauses the modules of the last video. With `force`, disposes all modules. */
  unloadModules(force?: boolean): void;
  destroyAdModule(): void;
  /** Starts the ad module again if the new video has ads. The module itself stays from one video to the next. */
  restartAdModule(videoData: VideoData): void;
  /** Returns null unless the video may have a music visualizer. */
  getVisualizerModule(): VisualizerModule | null;
}
