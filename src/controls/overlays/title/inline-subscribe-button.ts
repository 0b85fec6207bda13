import { setElementClass } from '../../../base/dom/element-classes';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { getLocalizedMessage } from '../../../player/view/messages';
import { areIconsSprites } from '../../../ui/icon-mode';
import { makeLargePlayIcon } from '../../../ui/icons';
import type { UiTemplate } from '../../../ui/ui-component';
import { SubscriptionToggle } from '../subscribe/subscription-toggle';

const NAME = 'zvp-inline-subscribe-button';

/** A subscribe button that fits into a line of text. */
export class InlineSubscribeButton extends SubscriptionToggle {
  constructor(api: PlayerModuleApi, channelId: string, feature: string, subscribed: boolean) {
    const template = {
      tag: 'button',
      classes: ['zvp-button', NAME],
      attributes: { 'aria-pressed': '{{pressed}}' },
      children: [makePart('subscribe', 'ZVP_SUBSCRIBE'), makePart('unsubscribe', 'ZVP_SUBSCRIBED')],
    };
    super(api, template, channelId, { feature });
    // Listens on the whole button, because a click by keyboard doesn't reach its parts.
    this.listen('click', this.toggleSubscription);
    this.followSubscription(subscribed);
  }

  protected override showSubscribed(subscribed: boolean): void {
    setElementClass(this.element, `${NAME}-subscribed`, subscribed);
    this.updateValue('pressed', subscribed);
  }
}

/** Both parts have the same label: the button's `aria-pressed` already says whether the viewer has subscribed. */
function makePart(name: 'subscribe' | 'unsubscribe', textKey: string): UiTemplate {
  const text = getLocalizedMessage(textKey);
  return {
    tag: 'div',
    class: `${NAME}-${name}`,
    attributes: { title: text, 'aria-label': getLocalizedMessage('ZVP_SUBSCRIBE') },
    children: [
      areIconsSprites()
        ? null
        : { tag: 'div', class: `${NAME}-icon`, children: [makeLargePlayIcon('zvp-zuvio-logo-bg')] },
      { tag: 'div', class: `${NAME}-text`, text },
    ],
  };
}
