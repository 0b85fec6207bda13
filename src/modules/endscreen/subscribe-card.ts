/*
 * Builds a card with the channel's picture, its name and a subscribe button. All of it is made
 * once, in the constructor, from the video data present at that moment; afterwards the end screen
 * module only shows and hides it.
 */
import { translateMessage } from '../../base/page/message-table';
import { SubscribeButton } from '../../controls/overlays/subscribe/subscribe-button';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { UiElement } from '../../ui/ui-component';
import { BaseEndscreen } from './base-endscreen';

/** Shown after the trailer on a channel's page. Offers to subscribe to the channel. */
export class SubscribeCardEndscreen extends BaseEndscreen {
  constructor(api: PlayerModuleApi) {
    super(api, 'subscribecard-endscreen');
    const videoData = api.getVideoData();
    const card = this.registerDisposable(
      new UiElement({
        tag: 'div',
        class: 'zvp-subscribe-card',
        children: [
          { tag: 'img', class: 'zvp-author-image', attributes: { src: '{{picture}}', alt: '' } },
          {
            tag: 'div',
            class: 'zvp-subscribe-card-right',
            children: [
              { tag: 'div', class: 'zvp-author-name', attributes: { dir: 'auto' }, text: '{{author}}' },
              { tag: 'div', class: 'html5-subscribe-button-container' },
            ],
          },
        ],
      }),
    );
    // `||` also turns an empty picture address into null, which `??` would let through.
    card.update({ picture: videoData?.profilePicture || null, author: videoData?.author });
    card.attachTo(this.element);

    // Without video data the button gets an empty channel id and starts as not subscribed.
    const button = this.registerDisposable(
      new SubscribeButton(api, {
        subscribeText: translateMessage('Subscribe'),
        unsubscribeText: translateMessage('Unsubscribe'),
        enabled: true,
        channelId: videoData?.channelId ?? '',
        subscribed: videoData?.subscribed ?? false,
        feature: 'trailer-endscreen',
        isTabStop: true,
      }),
    );
    // The card's elements can be looked up by class name, so this name must match the one in the
    // template above.
    button.attachTo(card.namedElements['html5-subscribe-button-container']);
    // Stays hidden until the module's `load` shows it.
    this.hide();
  }
}
