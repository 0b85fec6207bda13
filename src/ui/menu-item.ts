import { PublishingUiElement, type UiTemplate, type UiValue } from './ui-component';

/** One row of a menu. Publishes "size-change" whenever its content may have another size. */
export class MenuItem extends PublishingUiElement {
  constructor(
    template: UiTemplate,
    /** Rows with a higher priority stand above the others. */
    readonly priority: number,
    label?: UiValue,
    content?: UiValue,
  ) {
    super(template);
    if (label) this.setMenuLabel(label);
    if (content) this.setContent(content);
  }

  setMenuLabel(label: UiValue): void {
    this.updateValue('label', label);
  }

  override updateValue(name: string, value: UiValue): void {
    super.updateValue(name, value);
    this.publish('size-change');
  }
}

/**
 * Makes a menu's row. Its two texts, "label" and "content", can be changed later. Unlike other rows, a link needs no
 * tab index to get the focus.
 */
export function makeMenuItemTemplate(
  attributes: NonNullable<UiTemplate['attributes']> = {},
  classes: readonly string[] = [],
  isLink = false,
): UiTemplate {
  return {
    tag: isLink ? 'a' : 'div',
    classes: [...classes, 'zvp-menuitem'],
    attributes: { role: 'menuitem', tabindex: isLink ? null : '0', ...attributes },
    children: [
      { tag: 'div', class: 'zvp-menuitem-label', text: '{{label}}' },
      { tag: 'div', class: 'zvp-menuitem-content', text: '{{content}}' },
    ],
  };
}
