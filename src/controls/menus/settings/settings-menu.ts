import { setElementClass } from '../../../base/dom/element-classes';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import type { SettingsMenuApi } from '../../../player/modules/module-types';
import { getPlayerConfig, getPlayerRootElement } from '../../../player/modules/player-facade';
import type { MenuItem } from '../../../ui/menu-item';
import type { PopupPanel } from '../../../ui/popup-panel';
import { generateElementId } from '../../../ui/ui-component';
import { MenuListPanel } from '../menu-list-panel';
import { PanelMenu } from '../panel-menu';
import { AudioTrackMenuItem } from './audio-track-menu-item';
import { QualityMenuItem } from './quality-menu-item';
import type { SettingsButton } from './settings-button';
import { SpeedMenuItem } from './speed-menu-item';
import { SubtitlesMenuItem } from './subtitles-menu-item';
import { AnnotationsToggleItem, AutoplayToggleItem, VisualizerToggleItem } from './toggle-items';

/**
 * The menu with the settings of playback. Rows add themselves to the menu, and remove themselves if the current video
 * doesn't need them.
 */
export class SettingsMenu extends PanelMenu implements SettingsMenuApi {
  readonly rootPanel = this.registerDisposable(new MenuListPanel());
  private settingsButton: SettingsButton | null = null;
  private itemsCreated = false;

  constructor(api: PlayerModuleApi) {
    super(api, 'zvp-settings-menu');
    this.element.id = generateElementId();
    this.hide();
    this.pushPanel(this.rootPanel);
    const root = getPlayerRootElement(api).element;
    this.subscribe('show', (shown) => setElementClass(root, 'zvp-settings-shown', shown));
  }

  /** Sets the button that opens the menu. The menu hides it while there are no rows. */
  attachSettingsButton(button: SettingsButton): void {
    this.settingsButton = button;
  }

  override showAnchored(anchor: HTMLElement | null): void {
    this.createSettingsItems();
    this.rootPanel.sortByPriority();
    if (this.rootPanel.items.length) super.showAnchored(anchor);
  }

  /** Creates the rows. Called when the menu first opens, or when another module adds a row. */
  createSettingsItems(): void {
    if (this.itemsCreated) return;
    this.itemsCreated = true;
    const { api } = this;
    const { autonav, supportsPlaybackRate } = getPlayerConfig(api);
    this.registerDisposable(new QualityMenuItem(api, this));
    this.registerDisposable(new SubtitlesMenuItem(api, this));
    this.registerDisposable(new AnnotationsToggleItem(api, this));
    if (supportsPlaybackRate) this.registerDisposable(new SpeedMenuItem(api, this));
    if (autonav) this.registerDisposable(new AutoplayToggleItem(api, this));
    this.registerDisposable(new AudioTrackMenuItem(api, this));
    this.registerDisposable(new VisualizerToggleItem(api, this));
    this.updateButton();
  }

  addSettingsItem(item: MenuItem): void {
    this.createSettingsItems();
    if (this.rootPanel.items.includes(item)) return;
    if (this.isPopupShown() && this.getCurrentPanel() === this.rootPanel) this.addOnTop(item);
    else this.rootPanel.addMenuItem(item);
    this.updateButton();
  }

  /**
   * Adds a row to the open menu, at the top, so that nothing moves under the pointer. When the menu opens the next
   * time, the row is in its proper place.
   */
  private addOnTop(item: MenuItem): void {
    const list = this.rootPanel.content.element;
    const heightBelow = list.scrollHeight - list.scrollTop;
    this.rootPanel.insertMenuItem(item, 0);
    this.updateSize();
    list.scrollTop = list.scrollHeight - heightBelow;
  }

  removeSettingsItem(item: MenuItem, panel?: PopupPanel): void {
    const { items } = this.rootPanel;
    if (this.isDisposed() || !items.includes(item)) return;
    if (panel) this.leavePanel(panel);
    // Closes the menu before its last row is removed, so that the focus can return from the row to the button.
    if (items.length === 1) this.hide();
    this.rootPanel.removeMenuItem(item);
    this.updateButton();
  }

  private updateButton(): void {
    this.settingsButton?.setComponentVisible(this.rootPanel.items.length > 0);
  }
}
