import { setElementClass } from '../../base/dom/element-classes';
import { OneShotTimer } from '../../base/timing/timers';
import { SubscribeButton } from '../../controls/overlays/subscribe/subscribe-button';
import { UiElement } from '../../ui/ui-component';
import { toNumber, toRecord, toText } from './annotation';
import { CustomAnnotation } from './custom-overlay';
import { makeTextElement } from './outside-text';

/** Milliseconds that the panel stays open after the pointer or the focus has left. */
const FOLD_MS = 500;

/** The channel's watermark. Under the pointer or with the focus, it shows the channel's name and a subscribe button. */
export class BrandingAnnotation extends CustomAnnotation {
  private readonly foldTimer = this.registerDisposable(new OneShotTimer(() => this.collapseContext(), FOLD_MS));
  private isBuilt = false;

  override show(): void {
    if (this.visible) return;
    // Builds the watermark only now, because its image would load at once, even if the watermark is never shown.
    if (!this.isBuilt) this.build();
    this.isBuilt = true;
    super.show();
    this.markShown();
    this.context.logger.logAnnotationShown(this.annotation.logData);
  }

  private build(): void {
    const { data, element } = this;
    setElementClass(element, 'iv-branding', true);
    const size = { width: toNumber(data.image_width) || null, height: toNumber(data.image_height) || null };
    const name = toText(data.channel_name);
    const panel = this.registerDisposable(
      new UiElement({
        tag: 'div',
        class: 'branding-context-container-outer',
        children: [
          {
            tag: 'div',
            class: 'branding-context-container-inner',
            children: [
              makeTextElement('div', 'iv-branding-context-name', name),
              { tag: 'div', class: 'iv-branding-context-subscribe', children: [this.makeSubscribeButton()] },
            ],
          },
        ],
      }),
    );
    const image = this.registerDisposable(
      new UiElement({
        tag: 'a',
        class: 'branding-img-container',
        attributes: { href: this.action.link?.value, 'aria-label': '{{name}}' },
        children: [
          {
            tag: 'img',
            classes: ['branding-img', 'iv-click-target'],
            attributes: { src: '{{image}}', alt: '', ...size },
          },
        ],
      }),
    );
    image.update({ name, image: toText(data.image_url) });
    this.bindLinkClick(image.element, this.action);
    image.attachTo(element);
    panel.attachTo(element);
    for (const type of ['mouseover', 'focusin']) this.listen(type, this.expandContext);
    for (const type of ['mouseout', 'focusout']) this.listen(type, () => this.foldTimer.start());
  }

  private makeSubscribeButton(): SubscribeButton | null {
    const { standalone_subscribe_button_data: given, channel_id: channelId } = this.data;
    if (!given) return null;
    const button = toRecord(given);
    return this.registerDisposable(
      new SubscribeButton(this.api, {
        subscribeText: toText(button.subscribeText),
        subscribeCount: toText(button.subscribeCount),
        unsubscribeText: toText(button.unsubscribeText),
        unsubscribeCount: toText(button.unsubscribeCount),
        enabled: Boolean(button.enabled),
        classic: Boolean(button.classic),
        channelId: toText(channelId),
        subscribed: Boolean(button.subscribed),
        feature: toText(button.feature),
        itct: toText(this.action.sessionData.itct),
        signinUrl: toText(button.signinUrl),
        isTabStop: true,
      }),
    );
  }

  private expandContext(): void {
    this.foldTimer.stop();
    setElementClass(this.element, 'iv-branding-active', true);
  }

  private collapseContext(): void {
    setElementClass(this.element, 'iv-branding-active', false);
  }
}
