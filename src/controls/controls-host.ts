import type { PlayerModuleApi } from '../player/api/module-api';
import type { PlayerChromeApi } from '../player/modules/module-types';
import type { Layer } from '../player/view/layers';
import type { UiElement, UiTemplate } from '../ui/ui-component';
import type { AutohideTracker } from './frame/autohide-tracker';
import type { LateMenus } from './frame/late-menus';
import type { PopupMenu } from './popup-menu';
import type { Tooltip } from './progress/tooltip';

/** The badge in the middle of the picture that confirms a command and tells it to screen readers. */
export interface Bezel {
  flashBezel(icon: UiTemplate, label?: string): void;
  /** `playRequested`: play, else pause. */
  flashPlayPauseBezel(playRequested: boolean): void;
  /** Volume from 0 to 100. */
  flashVolumeBezel(volume: number, lowered: boolean): void;
  flashSpeedBezel(rate: number, slower: boolean): void;
  hide(): void;
}

/** What a control sees of the frame around it. */
export interface ControlsHost extends PlayerChromeApi {
  readonly api: PlayerModuleApi;
  readonly autohide: AutohideTracker;
  readonly tooltip: Tooltip;
  readonly bezel: Bezel;
  readonly menus: LateMenus;
  /** Puts an element over the picture for as long as there are controls. In one layer, what comes later lies in front. */
  addToLayer<E extends UiElement>(layer: Layer, element: E): E;
  /** A popup that hides the bars while it is open: the playlist, the share panel, the choice of cameras. */
  setExclusivePopup(popup: PopupMenu, shown: boolean): void;
  /** A popup that keeps the controls awake while it is open. */
  trackPopupVisibility(popup: PopupMenu, open: boolean): void;
  /** The menu of right clicks hears keys as the player does. */
  followContextMenu(menu: PopupMenu): void;
  /** Closes what was opened last. Answers whether there was anything. */
  closeTopmostOverlay(): boolean;
}
