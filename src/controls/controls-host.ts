import type { PlayerModuleApi } from '../player/api/module-api';
import type { PlayerChromeApi } from '../player/modules/module-types';
import type { Layer } from '../player/view/layers';
import type { UiElement, UiTemplate } from '../ui/ui-component';
import type { AutohideTracker } from './frame/autohide-tracker';
import type { LateMenus } from './frame/late-menus';
import type { PopupMenu } from './popup-menu';
import type { Tooltip } from './progress/tooltip';

/** The badge in the middle of the picture that confirms a command. Screen readers read it out. */
export interface Bezel {
  flashBezel(icon: UiTemplate, label?: string): void;
  /** `playRequested`: true for play, false for pause. */
  flashPlayPauseBezel(playRequested: boolean): void;
  /** Volume from 0 to 100. */
  flashVolumeBezel(volume: number, lowered: boolean): void;
  flashSpeedBezel(rate: number, slower: boolean): void;
  hide(): void;
}

/** The part of `DesktopChrome` that its controls may use. */
export interface ControlsHost extends PlayerChromeApi {
  readonly api: PlayerModuleApi;
  readonly autohide: AutohideTracker;
  readonly tooltip: Tooltip;
  readonly bezel: Bezel;
  readonly menus: LateMenus;
  /** Puts an element over the picture, until the controls are disposed. Within a layer, later elements lie in front. */
  addToLayer<E extends UiElement>(layer: Layer, element: E): E;
  /** Reports a popup that hides the bars while it is open: the playlist, the share panel, the choice of cameras. */
  setExclusivePopup(popup: PopupMenu, shown: boolean): void;
  /** Reports a popup that keeps the controls visible while it is open. */
  trackPopupVisibility(popup: PopupMenu, open: boolean): void;
  /** Makes the player's keyboard shortcuts work in the context menu, too. */
  followContextMenu(menu: PopupMenu): void;
  /** Closes the menu or panel that was opened last. Returns whether one was open. */
  closeTopmostOverlay(): boolean;
}
