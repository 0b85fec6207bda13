import type { DisposableLike } from '../../base/events/disposable';
import type { MenuItem } from '../../ui/menu-item';
import type { PopupPanel } from '../../ui/popup-panel';
import type { VideoData } from '../../videodata/video-data';
import type { ProgressState } from '../api/progress-state';
import type { StatsPanel } from '../app/application-context';
import type { PlayerState } from '../state/player-state';
import type { PendingTimings } from '../stats/latency-timer';
import type { CaptionRequests } from './caption-requests';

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
  getOptionNames(): string[];
  /** Reads the option when no value is given. */
  applyOption(name: string, value?: unknown): unknown;
}

export interface CaptionsModule extends LoadableModule, ModuleOptions {
  shouldLoadOnCreate(): boolean;
  getLoggingParams(): Record<string, unknown>;
  getDisplaySettings(): Record<string, unknown>;
  updateDisplaySettings(settings: Record<string, unknown>): void;
  resetDisplaySettings(): void;
  toggleCaptions(): void;
  /** The host page wants it unloaded. */
  unloadOnRequest(): void;
}

export interface EndscreenModule extends LoadableModule {
  /** To be called once the player knows the module. */
  awaitVideoEnd(): void;
  willHandleVideoEnd(): boolean;
  /** The next video is announced, whether or not its countdown runs. */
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

/** Playback on a second screen. */
export interface RemoteModule extends LoadableModule, Pick<ModuleOptions, 'applyOption'> {
  readonly presentingState: PlayerState;
  create(): void;
  getCurrentTime(): number;
  getProgressState(): ProgressState;
  sendControlCommand(name: string, ...args: unknown[]): void;
  /** Opens or closes the receiver's own statistics. */
  sendStatsDebugCommand(): void;
  hasNext(): boolean;
  hasPrevious(): boolean;
  /** What the receiver plays next. */
  getSuggestion(): VideoData | null;
  playNextOnReceiver(): void;
  playPreviousOnReceiver(): void;
}

export interface AdModule extends LoadableModule {
  readonly created: boolean;
  create(): void;
  destroy(): void;
  getAdState(): number;
  /** The video is over, and ads for that moment are still on their way. */
  isEndPending?(): boolean;
  /** The ad listens to "control_play" and "control_pause". */
  publish(event: string): void;
  getStatsParams(): Record<string, unknown> | undefined;
  /** Whether the video's title may be shown over the current ad. */
  allowsInfoBar(): boolean;
  getOptionNames(): string[];
  handleOption(name: string, value?: unknown): unknown;
}

/** The picture of a spherical video, which the viewer turns with keys, too. */
export interface SphericalView {
  isInUse(): boolean;
  /** Answers whether the view takes the key. */
  handleKeyDown(keyCode: number): boolean;
  handleKeyUp(keyCode: number): void;
}

export interface WebglModule extends LoadableModule {
  readonly view: SphericalView | null;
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
  setVisualizerOn(on: boolean): void;
}

export interface InitializedModule extends LoadableModule {
  init(): void;
}

/** The settings menu as its rows see it. Other modules add rows of their own. */
export interface SettingsMenuApi {
  addSettingsItem(item: MenuItem): void;
  /** `panel`: where the row leads. Nobody stays there. */
  removeSettingsItem(item: MenuItem, panel?: PopupPanel): void;
  pushPanel(panel: PopupPanel): void;
  goBack(): void;
  goBackToRoot(): void;
  close(): void;
}

/** What the player and its modules ask of the controls. */
export interface PlayerChromeApi {
  setControlsAllowed(allowed: boolean): void;
  wakeUpControls(): void;
  handleGlobalKeyDown(keyCode: number, shift: boolean): boolean | undefined;
  /** The player without its bars while they are shown, or always with `ignoreAutohide`. */
  getVideoAreaRect(ignoreAutohide?: boolean): { left: number; top: number; width: number; height: number };
  /** Puts a popup beside its anchor, where the bars leave room for it. */
  positionPopup(popup: HTMLElement, anchor: Element): void;
  /** Larger controls, as in fullscreen. */
  isBigMode(): boolean;
  /** The viewer uses fingers. */
  isTouchMode(): boolean;
  /** Null in a player without a control bar, and before "menusready". */
  getSettingsMenu(): SettingsMenuApi | null;
}

export interface UxModule extends InitializedModule {
  /** Made by `init`. */
  readonly layout?: PlayerChromeApi;
}

/** Makes the menus, for the controls alone, and the panel with technical facts. */
export interface MenusModule extends InitializedModule {
  createStatsPanel(): StatsPanel;
}

export interface OptionModule extends InitializedModule {
  applyOption?(name: string, value?: unknown): unknown;
}

/** One slot per module key; empty while there is no such module. `../../README.md` tells what those are that lie elsewhere. */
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

/** The module manager as the application and the API see it. */
export interface PlayerModules extends DisposableLike, PendingTimings {
  readonly slots: Readonly<ModuleSlots>;
  readonly captions: CaptionRequests;
  /** The host doesn't want to see the controls, whether or not they are there yet. */
  controlsHidden: boolean;
  /** They are there or on their way. "controlsmissing" tells when that turns out wrong. */
  readonly areControlsExpected: boolean;
  /** Creates the modules that a loaded video asks for. */
  createModulesForVideo(): void;
  loadDeferredModules(): void;
  /** Brings the controls as soon as they don't hold up the first picture. */
  loadUxModule(): void;
  /** Calls back, mostly at once, when they can take the place of what has stood in for them. */
  whenControlsMayChange(callback: () => void): void;
  /** The player's own controls are there. */
  removeFallbackControls(): void;
  /** Takes away a module that has failed, also after its start: it must not take the video along. */
  onModuleError(key: ModuleKey, error: unknown): void;
  /** What viewers open from the controls comes before they do. */
  prefetchNearbyModules(): void;
  loadRemoteModule(): void;
  /** Brings what opens over the controls. "menusready" tells when it is there. */
  loadMenus(): void;
  /** Ends the modules of one video; with `force` all of them. */
  unloadModules(force?: boolean): void;
  destroyAdModule(): void;
  /** The ad module outlives its video: starts it for this one, if that asks for ads. */
  restartAdModule(videoData: VideoData): void;
  /** Null unless the video may have a music visualizer. */
  getVisualizerModule(): VisualizerModule | null;
}
