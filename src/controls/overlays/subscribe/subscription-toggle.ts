import type { PlayerModuleApi } from '../../../player/api/module-api';
import type { UiTemplate } from '../../../ui/ui-component';
import { PlayerElement } from '../../player-element';
import { ServiceChoice } from '../service-choice';
import { requestSubscribe, requestUnsubscribe, type SubscriptionSource } from './subscription-requests';

/**
 * Base class of buttons that subscribe to a channel or unsubscribe. All these buttons in a player change at the same
 * time.
 */
export abstract class SubscriptionToggle extends PlayerElement {
  protected subscribed = false;
  private readonly choice = new ServiceChoice(
    () => this.subscribed,
    (subscribed) => this.api.raiseApiEvent(subscribed ? 'SUBSCRIBE' : 'UNSUBSCRIBE'),
  );

  constructor(
    api: PlayerModuleApi,
    template: UiTemplate,
    public channelId: string,
    private readonly source: SubscriptionSource,
  ) {
    super(api, template);
  }

  protected abstract showSubscribed(subscribed: boolean): void;

  protected followSubscription(subscribed: boolean): void {
    this.playerEvents.listen('SUBSCRIBE', () => this.markSubscribed());
    this.playerEvents.listen('UNSUBSCRIBE', () => this.markUnsubscribed());
    this.setSubscribed(subscribed);
  }

  /**
   * Sets the button's channel, and whether the viewer has subscribed. Must be called when the video changes, or when
   * the service sends new data.
   */
  setChannel(channelId: string, subscribed: boolean): void {
    this.channelId = channelId;
    this.choice.forget();
    this.setSubscribed(subscribed);
  }

  markSubscribed(): void {
    this.setSubscribed(true);
  }

  markUnsubscribed(): void {
    this.setSubscribed(false);
  }

  private setSubscribed(subscribed: boolean): void {
    this.subscribed = subscribed;
    this.showSubscribed(subscribed);
  }

  protected toggleSubscription(): void {
    const { api, channelId, source, subscribed } = this;
    const request = subscribed ? requestUnsubscribe : requestSubscribe;
    request(api, { ...source, channelId, onSettled: this.choice.begin(!subscribed) });
  }
}
