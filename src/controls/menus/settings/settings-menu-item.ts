import { PlayerTypes } from '../../../base/values/player-numbers';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import type { SettingsMenuApi } from '../../../player/modules/module-types';
import { PlayerListeners } from '../../../player/modules/player-listeners';
import { MenuItem } from '../../../ui/menu-item';
import type { PanelHeader } from '../../../ui/popup-panel';
import type { UiValue } from '../../../ui/ui-component';
import { SubmenuItem } from '../menu-items';
import { MenuListPanel } from '../menu-list-panel';

/**
 * Returns whether the player shows the video that the menu's settings change. False while an ad or another screen
 * plays.
 */
export function isOwnVideoPresented(api: PlayerModuleApi): boolean {
  const type = api.getPresentingPlayerType();
  return type !== PlayerTypes.Ad && type !== PlayerTypes.Remote;
}

/** Creates a row for one choice in a panel. `setMenuLabel` sets its text. */
export function makeOptionItem(): MenuItem {
  return new MenuItem(
    {
      tag: 'div',
      class: 'zvp-menuitem',
      attributes: { tabindex: '0', role: 'menuitemradio' },
      children: [{ tag: 'div', class: 'zvp-menuitem-label', attributes: { dir: 'auto' }, text: '{{label}}' }],
    },
    0,
  );
}

/** A row of the settings menu. It shows the current choice, and opens a panel with all choices. */
export class SettingsMenuItem extends SubmenuItem {
  protected readonly playerEvents = this.registerDisposable(new PlayerListeners(this.api));
  readonly submenuPanel: MenuListPanel;
  private optionItems = new Map<string, MenuItem>();
  private selectedKey: string | undefined;

  /** `options` describes a second button in the header of the panel. */
  constructor(
    private readonly label: string,
    priority: number,
    protected readonly api: PlayerModuleApi,
    protected readonly settingsMenu: SettingsMenuApi,
    options?: PanelHeader['options'],
  ) {
    super(priority);
    this.submenuPanel = this.registerDisposable(new MenuListPanel({ title: label, options }));
    this.setMenuLabel(label);
    // Lets the browser find out the direction of the text, because the choice may be the name of a language that is
    // written from right to left.
    this.namedElements['zvp-menuitem-content'].dir = 'auto';
    this.listen('click', this.open);
  }

  open(): void {
    this.settingsMenu.pushPanel(this.submenuPanel);
  }

  /** Adds the row to the menu, or removes it. */
  enable(enabled: boolean): void {
    if (enabled) this.settingsMenu.addSettingsItem(this);
    else this.settingsMenu.removeSettingsItem(this, this.submenuPanel);
  }

  /** Shows a number behind the row's label, such as the number of caption tracks. 0 isn't shown. */
  protected showCount(count: number): void {
    const text = count ? ` (${count})` : '';
    const countLabel = this.buildTemplateElement({ tag: 'span', class: 'zvp-menuitem-label-count', text });
    this.setMenuLabel([this.label, countLabel]);
  }

  /** Sets the choices. Rows that exist already are kept, so that nothing moves under the pointer. */
  setSubmenuOptions(keys: readonly string[]): void {
    const previous = this.optionItems;
    this.optionItems = new Map(keys.map((key) => [key, previous.get(key) ?? this.createOption(key)]));
    const items: MenuItem[] = [];
    this.optionItems.forEach((item, key) => {
      item.setMenuLabel(this.getOptionLabel(key, true));
      items.push(item);
    });
    const shown = this.submenuPanel.items;
    if (items.length !== shown.length || items.some((item, i) => item !== shown[i])) {
      this.submenuPanel.setMenuItems(items);
    }
    previous.forEach((item, key) => {
      if (!this.optionItems.has(key)) item.dispose();
    });
  }

  private createOption(key: string): MenuItem {
    const item = this.makeOption(key);
    item.listen('click', () => {
      // The app's developers look for this line in the console.
      console.log('Settings:', this.label, key);
      this.handleOptionClick(key);
    });
    return item;
  }

  /** Creates the row for an option. Subclasses override this for options that aren't choices, such as links. */
  protected makeOption(_key: string): MenuItem {
    return makeOptionItem();
  }

  protected getOption(key: string): MenuItem | undefined {
    return this.optionItems.get(key);
  }

  /** Marks the current choice. Does nothing if the key isn't among the options. */
  setSelectedOption(key: string): void {
    const option = this.getOption(key);
    if (!option) return;
    this.getOption(this.selectedKey ?? '')?.element.removeAttribute('aria-checked');
    option.element.setAttribute('aria-checked', 'true');
    this.selectedKey = key;
    this.setContent(this.getOptionLabel(key));
  }

  /** Returns an option's text: for the panel, or for the row of the settings menu, which shows the current choice. */
  protected getOptionLabel(key: string, _isInPanel = false): UiValue {
    return key;
  }

  protected handleOptionClick(key: string): void {
    const option = this.getOption(key);
    if (option && option.element.getAttribute('aria-disabled') !== 'true') this.onOptionSelected(key);
  }

  protected onOptionSelected(key: string): void {
    this.publish('select', key);
  }

  protected override releaseResources(): void {
    this.enable(false);
    this.optionItems.forEach((item) => {
      item.dispose();
    });
    super.releaseResources();
  }
}
