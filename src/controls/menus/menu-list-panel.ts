import type { MenuItem } from '../../ui/menu-item';
import { type PanelHeader, PopupPanel } from '../../ui/popup-panel';
import { PublishingUiElement } from '../../ui/ui-component';

/** A panel with a list of rows. Whoever creates a row must dispose it. */
export class MenuListPanel extends PopupPanel {
  /** The rows, in the order in which they are shown. */
  readonly items: MenuItem[] = [];

  constructor(header?: PanelHeader) {
    super(new PublishingUiElement({ tag: 'div', class: 'zvp-panel-menu', attributes: { role: 'menu' } }), header);
    this.registerDisposable(this.content);
  }

  /** Focuses the chosen row, or the first visible one. */
  override focus(): void {
    const chosen = this.items.find(({ element }) => element.getAttribute('aria-checked') === 'true');
    (chosen ?? this.items.find(({ visible }) => visible))?.focus();
  }

  /** Inserts a row by its priority, highest first. Ignores a second row with the same priority. */
  addMenuItem(item: MenuItem): void {
    if (this.items.some(({ priority }) => priority === item.priority)) return;
    const index = this.items.findIndex(({ priority }) => priority < item.priority);
    this.insertMenuItem(item, index < 0 ? this.items.length : index);
  }

  sortByPriority(): void {
    const sorted = [...this.items].sort((a, b) => b.priority - a.priority);
    if (sorted.some((item, i) => item !== this.items[i])) this.setMenuItems(sorted);
  }

  /** Adds a row at the end, whatever its priority. */
  appendMenuItem(item: MenuItem): void {
    this.insertMenuItem(item, this.items.length);
  }

  insertMenuItem(item: MenuItem, index: number): void {
    this.items.splice(index, 0, item);
    item.attachTo(this.content.element, index);
    item.subscribe('size-change', this.onItemSizeChange, this);
    this.publish('size-change');
  }

  removeMenuItem(item: MenuItem): void {
    const index = this.items.indexOf(item);
    if (index < 0) return;
    const hadFocus = item.element.contains(document.activeElement);
    this.items.splice(index, 1);
    item.unsubscribe('size-change', this.onItemSizeChange, this);
    item.detachComponentElement();
    if (hadFocus) this.focus();
    this.publish('size-change');
  }

  /**
   * Shows these rows, in this order, and no others. If the focused row is among them, it keeps the focus. If not,
   * another row gets it.
   */
  setMenuItems(items: readonly MenuItem[]): void {
    const focused = this.items.find(({ element }) => element.contains(document.activeElement));
    for (const item of this.items.splice(0)) {
      item.unsubscribe('size-change', this.onItemSizeChange, this);
      item.detachComponentElement();
    }
    for (const item of items) this.appendMenuItem(item);
    if (focused) (items.includes(focused) ? focused : this).focus();
    this.publish('size-change');
  }

  private onItemSizeChange(): void {
    this.publish('size-change');
  }
}
