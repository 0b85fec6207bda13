/*
 * Shows a button with an "on" and an "off" part and sends the viewer's choice to the service
 * without waiting for the answer. A click, or the owner's call after an unsubscribe, goes through
 * `setChannelNotifications`, which changes the display first and then posts the request. The
 * answer goes to `choice`, which reads the shown state and can set it again through its two
 * callbacks.
 */
import { setElementClass } from '../../../base/dom/element-classes';
import { sendAjaxRequest } from '../../../base/net/requests';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { logVisualElementClick, registerVisualElement } from '../../../player/modules/player-facade';
import { getLocalizedMessage } from '../../../player/view/messages';
import { makeNotificationsActiveIcon, makeNotificationsInactiveIcon } from '../../../ui/icons';
import { UiElement, type UiTemplate } from '../../../ui/ui-component';
import { ServiceChoice } from '../service-choice';

const BELL_TYPE = 36927;

/** Turns notifications about all new videos of a channel on or off. Only subscribers see this button. */
export class NotificationBellButton extends UiElement {
  private enabled = false;
  private readonly choice = new ServiceChoice(
    () => this.enabled,
    (enabled) => this.showEnabled(enabled),
  );

  constructor(
    api: PlayerModuleApi,
    private channelId: string,
  ) {
    super({
      tag: 'button',
      classes: ['zvp-button', 'zvp-title-notifications'],
      attributes: { 'aria-pressed': '{{pressed}}' },
      children: [
        makePart('on', 'ZVP_SUBSCRIBE_NOTIFY_ON', makeNotificationsActiveIcon()),
        makePart('off', 'ZVP_SUBSCRIBE_NOTIFY_OFF', makeNotificationsInactiveIcon()),
      ],
    });
    registerVisualElement(api, this.element, this, BELL_TYPE);
    this.listen('click', () => {
      logVisualElementClick(api, this.element);
      this.setChannelNotifications(!this.enabled);
    });
    // Fills the `pressed` placeholder, so that `aria-pressed` is "false" from the start.
    this.showEnabled(false);
  }

  /** Shows notifications as off for a new channel, because the viewer's choice for it isn't known. */
  setChannel(channelId: string): void {
    // Data for the same channel may arrive again, for example with a changed `subscribed`. The
    // state on display must survive that.
    if (channelId === this.channelId) return;
    this.channelId = channelId;
    this.choice.forget();
    this.showEnabled(false);
  }

  setChannelNotifications(enabled: boolean): void {
    // Must come before `showEnabled`: until then, `enabled` still holds the previous state, which
    // `choice` can read.
    const settle = this.choice.begin(enabled);
    this.showEnabled(enabled);
    sendAjaxRequest('/subscription_ajax?action_update_subscription_preferences=1', {
      method: 'POST',
      format: 'RAW',
      formParams: { channel_id: this.channelId, receive_all_updates: String(enabled) },
      onSuccess: () => settle(true),
      onError: () => settle(false),
    });
  }

  /**
   * Apart from the initial value, `enabled` is written only here, so the field, the class and
   * `aria-pressed` agree.
   */
  private showEnabled(enabled: boolean): void {
    this.enabled = enabled;
    setElementClass(this.element, 'zvp-notifications-enabled', enabled);
    this.updateValue('pressed', enabled);
  }
}

function makePart(state: 'on' | 'off', titleKey: string, icon: UiTemplate): UiTemplate {
  return {
    tag: 'div',
    class: `zvp-title-notifications-${state}`,
    attributes: { title: getLocalizedMessage(titleKey), 'aria-label': getLocalizedMessage('ZVP_SUBSCRIBE_NOTIFY') },
    children: [icon],
  };
}
