import { type RequestOptions, sendAjaxRequest } from '../../../base/net/requests';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { getPlayerConfig } from '../../../player/modules/player-facade';
import type { PlayerConfig } from '../../../videodata/player-config';

/**
 * Tells the service where the button is: by the name of the place (`feature`), or by a mark from the service (`itct`).
 */
export interface SubscriptionSource {
  readonly feature?: string | null;
  readonly itct?: string | null;
  readonly silo?: string | null;
}

interface SubscriptionClick extends SubscriptionSource {
  readonly channelId: string;
  /** Called with the service's decision. */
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

/**
 * Sends the request, and raises the event that makes all subscribe buttons of the player change. Does nothing without
 * `feature` and `itct`.
 */
function changeSubscription(
  api: PlayerModuleApi,
  event: 'SUBSCRIBE' | 'UNSUBSCRIBE',
  { feature, itct, onSettled }: SubscriptionClick,
  request: RequestOptions,
): void {
  const url = getSubscriptionUrl(getPlayerConfig(api), Boolean(feature), Boolean(itct));
  if (!url) return;
  sendAjaxRequest(url, {
    ...request,
    method: 'POST',
    withCredentials: !!feature,
    // Only the response's status is needed, so its text isn't parsed.
    format: 'RAW',
    onSuccess: () => onSettled(true),
    onError: () => onSettled(false),
  });
  api.raiseApiEvent(event);
}

/**
 * Returns the address for a subscription. Requests without a `feature` have a different one. Returns '' without
 * `feature` and `itct`.
 */
export function getSubscriptionUrl({ baseZvUrl }: PlayerConfig, hasFeature: boolean, hasItct: boolean): string {
  if (hasFeature) return `${baseZvUrl}subscription_ajax`;
  return hasItct ? '/subscription_service' : '';
}
