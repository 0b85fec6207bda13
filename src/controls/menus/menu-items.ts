import { getEventKeyCode, isEventDefaultPrevented } from '../../base/dom/normalized-event';
import { MenuItem, makeMenuItemTemplate } from '../../ui/menu-item';
import { UiComponent } from '../../ui/ui-component';
import { KeyCode } from '../keyboard/key-codes';

/** A menu's row that opens another panel. */
export class SubmenuItem extends MenuItem {
  constructor(priority: number) {
    super(makeMenuItemTemplate({ 'aria-haspopup': 'true' }), priority);
    this.listen('keydown', this.onKeyDown);
  }

  /** Tells screen readers whether the row opens a panel. Pass false if it acts at once. */
  setHasPopup(hasPopup: boolean): void {
    this.element.setAttribute('aria-haspopup', String(hasPopup));
  }

  private onKeyDown(event: KeyboardEvent): void {
    if (isEventDefaultPrevented(event) || getEventKeyCode(event) !== KeyCode.Right) return;
    this.element.click();
    event.preventDefault();
  }
}

/** A menu's row that is on or off. Publishes "select" with the new value when the viewer changes it. */
export class ToggleMenuItem extends MenuItem {
  private checked = false;

  constructor(label: string, priority: number) {
    const checkbox = new UiComponent({ tag: 'div', class: 'zvp-menuitem-toggle-checkbox' });
    super(makeMenuItemTemplate({ role: 'menuitemcheckbox', 'aria-checked': 'false' }), priority, label, checkbox);
    this.listen('click', this.onClick);
  }

  getValue(): boolean {
    return this.checked;
  }

  setToggleChecked(checked: boolean): void {
    this.checked = checked;
    this.element.setAttribute('aria-checked', String(checked));
  }

  private onClick(): void {
    this.setToggleChecked(!this.checked);
    this.publish('select', this.checked);
  }
}
