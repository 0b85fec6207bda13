import { PlayerTypes } from '../../../base/values/player-numbers';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import type { SettingsMenuApi } from '../../../player/modules/module-types';
import { PlayerListeners } from '../../../player/modules/player-listeners';
import { MenuItem } from '../../../ui/menu-item';
import type { PanelHeader } from '../../../ui/popup-panel';
import type { UiValue } from '../../../ui/ui-component';
import { SubmenuItem } from '../menu-items';
import { MenuListPanel } from '../menu-list-panel';

/** Ads and second screens play as they like. */
export function isOwnVideoPresented(api: PlayerModuleApi): boolean {
  const type = api.getPresentingPlayerType();
  return type !== PlayerTypes.Ad && type !== PlayerTypes.Remote;
}

/** A choice among others in its panel. The label is bound. */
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

/** A row of the settings menu with the current choice, which leads to a panel with all choices. */
export class SettingsMenuItem extends SubmenuItem {
  protected readonly playerEvents = this.registerDisposable(new PlayerListeners(this.api));
  readonly submenuPanel: MenuListPanel;
  private optionItems = new Map<string, MenuItem>();
  private selectedKey: string | undefined;

  /** `options`: a second button in the header of the panel. */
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
    // Languages have names of their own.
    this.namedElements['zvp-menuitem-content'].dir = 'auto';
    this.listen('click', this.open);
  }

  open(): void {
    this.settingsMenu.pushPanel(this.submenuPanel);
  }

  /** Puts the row into the menu, or takes it away. */
  enable(enabled: boolean): void {
    if (enabled) this.settingsMenu.addSettingsItem(this);
    else this.settingsMenu.removeSettingsItem(this, this.submenuPanel);
  }

  /** Behind the label; 0 isn't told. */
  protected showCount(count: number): void {
    const text = count ? ` (${count})` : '';
    this.setMenuLabel([this.label, { tag: 'span', class: 'zvp-menuitem-label-count', text }]);
  }

  /** Rows that are there already stay the same, so that nothing moves under the pointer. */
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
      // The app's makers follow clicks in the page's console.
      console.log('Settings:', this.label, key);
      this.handleOptionClick(key);
    });
    return item;
  }

  /** For options that don't look like a choice. */
  protected makeOption(_key: string): MenuItem {
    return makeOptionItem();
  }

  protected getOption(key: string): MenuItem | undefined {
    return this.optionItems.get(key);
  }

  /** Marks the current choice. What isn't among the options changes nothing. */
  setSelectedOption(key: string): void {
    const option = this.getOption(key);
    if (!option) return;
    this.getOption(this.selectedKey ?? '')?.element.removeAttribute('aria-checked');
    option.element.setAttribute('aria-checked', 'true');
    this.selectedKey = key;
    this.setContent(this.getOptionLabel(key));
  }

  /** What an option is called in its panel, or beside the row's own label. */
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
