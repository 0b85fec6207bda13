/*
 * Keeps on/off rows of the settings menu in step with the player. A shared base class listens to
 * the player events that a subclass names, and after each one asks the subclass whether the row is
 * offered and whether it is on. The row is then added with its current state, or removed. A
 * viewer's switch goes the other way, through `switchTo`, into a player module or the autoplay
 * state.
 */
import { AutonavStates, PlayerTypes } from '../../../base/values/player-numbers';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import type { SettingsMenuApi } from '../../../player/modules/module-types';
import { getModuleManager, isAutonavAllowed, isVisualizerShowing } from '../../../player/modules/player-facade';
import { PlayerListeners } from '../../../player/modules/player-listeners';
import { getLocalizedMessage } from '../../../player/view/messages';
import { ToggleMenuItem } from '../menu-items';
import { isOwnVideoPresented } from './settings-menu-item';

type ToggleEvent =
  | 'autonavchange'
  | 'onApiChange'
  | 'onPlaylistUpdate'
  | 'presentingplayerstatechange'
  | 'videodatachange'
  | 'videoplayerreset';

/** A switch in the settings menu. The row is in the menu only while there is something to switch. */
abstract class SettingsToggleItem extends ToggleMenuItem {
  constructor(
    protected readonly api: PlayerModuleApi,
    private readonly settingsMenu: SettingsMenuApi,
    labelKey: string,
    priority: number,
    events: readonly ToggleEvent[],
  ) {
    super(getLocalizedMessage(labelKey), priority);
    const playerEvents = this.registerDisposable(new PlayerListeners(api));
    for (const event of events) playerEvents.listen(event, () => this.refresh());
    this.subscribe('select', (on: boolean) => this.switchTo(on));
    // Runs inside the subclass's `super()` call, so `isOffered` and `isOn` are called before a
    // field of the subclass could have its value. They can rely on `api`, which is already set
    // here.
    this.refresh();
  }

  /**
   * Asks `isOn` only after `isOffered` has returned true, so a subclass may assume there that its
   * module exists. The same row may be added or removed several times in a row, because each
   * listed event leads here.
   */
  private refresh(): void {
    if (this.isOffered()) {
      this.setToggleChecked(this.isOn());
      this.settingsMenu.addSettingsItem(this);
    } else {
      this.settingsMenu.removeSettingsItem(this);
    }
  }

  protected abstract isOffered(): boolean;
  protected abstract isOn(): boolean;
  protected abstract switchTo(on: boolean): void;
}

export class AnnotationsToggleItem extends SettingsToggleItem {
  constructor(api: PlayerModuleApi, settingsMenu: SettingsMenuApi) {
    super(api, settingsMenu, 'ZVP_ANNOTATIONS', 5, ['videodatachange', 'onApiChange']);
  }

  private getModule() {
    return getModuleManager(this.api).slots.annotations_module;
  }

  protected isOffered(): boolean {
    return Boolean(this.getModule()) && this.api.getPresentingPlayerType() !== PlayerTypes.Remote;
  }

  protected isOn(): boolean {
    // The `!` holds because `refresh` has just found the module through `isOffered`.
    return this.getModule()!.loaded;
  }

  protected switchTo(on: boolean): void {
    if (on) this.api.loadModule('annotations_module');
    else this.api.unloadModule('annotations_module');
  }
}

/** Switches "autoplay" on or off: whether the next video starts by itself. */
export class AutoplayToggleItem extends SettingsToggleItem {
  constructor(api: PlayerModuleApi, settingsMenu: SettingsMenuApi) {
    super(api, settingsMenu, 'ZVP_AUTOPLAY', 6, [
      'presentingplayerstatechange',
      'videodatachange',
      'videoplayerreset',
      'onPlaylistUpdate',
      'autonavchange',
    ]);
  }

  protected isOffered(): boolean {
    return isOwnVideoPresented(this.api) && isAutonavAllowed(this.api);
  }

  protected isOn(): boolean {
    // Every state except `Off` counts as on, not just `On`.
    return this.api.application.players.getMainVideoData().autonavState !== AutonavStates.Off;
  }

  protected switchTo(on: boolean): void {
    this.api.raiseApiEvent('onAutonavChangeRequest', on);
    this.api.application.commands.storeAutonavState(on ? AutonavStates.On : AutonavStates.Off);
  }
}

export class VisualizerToggleItem extends SettingsToggleItem {
  constructor(api: PlayerModuleApi, settingsMenu: SettingsMenuApi) {
    super(api, settingsMenu, 'ZVP_VISUALIZER', 8, ['videodatachange', 'onApiChange']);
  }

  private getModule() {
    return getModuleManager(this.api).getVisualizerModule();
  }

  protected isOffered(): boolean {
    return Boolean(this.getModule()?.isActive());
  }

  protected isOn(): boolean {
    return isVisualizerShowing(this.api);
  }

  protected switchTo(on: boolean): void {
    const module = this.getModule();
    // The module learns the new state before it is loaded or unloaded. Loading and unloading
    // happen only if needed: switching on a module that is already loaded only sets the state.
    // Without a module, nothing happens.
    module?.setVisualizerOn(on);
    if (on && !module?.loaded) module?.load();
    else if (!on && module?.loaded) module.unload();
  }
}
