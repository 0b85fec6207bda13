import { type RequestOptions, sendAjaxRequest } from '../../../base/net/requests';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { getPlayerConfig } from '../../../player/modules/player-facade';

/** Where a button stands. The service knows that place by name (the feature), or else by a mark of its own (the itct). */
export interface SubscriptionSource {
  readonly feature?: string | null;
  readonly itct?: string | null;
  readonly silo?: string | null;
}

interface SubscriptionClick extends SubscriptionSource {
  readonly channelId: string;
  /** Hears whether the service has agreed. */
  readonly onSettled: (isAccepted: boolean) => void;
}

export function requestSubscribe(api: PlayerModuleApi, click: SubscriptionClick): void {
  const { channelId, feature, itct, silo } = click;
  const request = feature
    ? {
        queryParams: { action_create_subscription_to_channel: 1, c: channelId },
        formParams: { feature, silo_name: silo },
      }
    : { queryParams: { action_subscribe: 1 }, formParams: { channel_ids: channelId, itct } };
  changeSubscription(api, 'SUBSCRIBE', click, request);
}

export function requestUnsubscribe(api: PlayerModuleApi, click: SubscriptionClick): void {
  const { channelId, feature, itct, silo } = click;
  const request = feature
    ? { queryParams: { action_remove_subscriptions: 1 }, formParams: { c: channelId, silo_name: silo, feature } }
    : { queryParams: { action_unsubscribe: 1 }, formParams: { channel_ids: channelId, itct } };
  changeSubscription(api, 'UNSUBSCRIBE', click, request);
}

/** All buttons of the player follow the event at once. Without a place that the service knows nothing is sent. */
function changeSubscription(
  api: PlayerModuleApi,
  event: 'SUBSCRIBE' | 'UNSUBSCRIBE',
  { feature, itct, onSettled }: SubscriptionClick,
  request: RequestOptions,
): void {
  if (!feature && !itct) return;
  sendAjaxRequest(feature ? `${getPlayerConfig(api).baseZvUrl}subscription_ajax` : '/subscription_service', {
    ...request,
    method: 'POST',
    withCredentials: !!feature,
    // Only the status of the answer counts.
    format: 'RAW',
    onSuccess: () => onSettled(true),
    onError: () => onSettled(false),
  });
  api.raiseApiEvent(event);
}
