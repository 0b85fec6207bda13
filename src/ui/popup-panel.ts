import { PublishingUiElement } from './ui-component';

export type PanelTopics = {
  /** Published when the panel's content may have a new size. */
  'size-change': [];
  /** Published when the viewer wants to return to the previous panel. */
  back: [];
};

export interface PanelHeader {
  title: string;
  /** A second button, at the right end of the header. */
  options?: { label: string; onClick: () => void };
}

/**
 * One page of a menu. Its header has a button that leads back to the previous page, and stays in place while the
 * content scrolls.
 */
export class PopupPanel extends PublishingUiElement<PanelTopics> {
  /** Doesn't dispose `content`: whoever has created it must do that. */
  constructor(
    readonly content: PublishingUiElement,
    header?: PanelHeader,
  ) {
    super({
      tag: 'div',
      class: 'zvp-panel',
      children: [
        header && {
          tag: 'div',
          class: 'zvp-panel-header',
          children: [
            { tag: 'button', classes: ['zvp-button', 'zvp-panel-title'], text: '{{title}}' },
            header.options && { tag: 'button', classes: ['zvp-button', 'zvp-panel-options'], text: '{{options}}' },
          ],
        },
        content,
      ],
    });
    content.subscribe('size-change', () => this.publish('size-change'));
    if (!header) return;
    const { title, options } = header;
    this.update({ title, options: options?.label });
    this.listenOn(this.namedElements['zvp-panel-title'], 'click', () => this.publish('back'));
    if (options) this.listenOn(this.namedElements['zvp-panel-options'], 'click', () => options.onClick());
  }

  override focus(): void {
    this.content.focus();
  }
}
