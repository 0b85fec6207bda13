import { type RequestOptions, sendAjaxRequest } from '../../../base/net/requests';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { getPlayerConfig } from '../../../player/modules/player-facade';
import type { PlayerConfig } from '../../../videodata/player-config';

/** Tells the service where the viewer clicked: by name (the feature), or else by the service's own mark (the itct). */
type SubscriptionRequest = (
  api: PlayerModuleApi,
  channelId: string,
  feature?: string | null,
  itct?: string | null,
  silo?: string | null,
  onSettled?: SettledCallback,
) => void;

type SettledCallback = (isAccepted: boolean) => void;

export const requestSubscribe: SubscriptionRequest = (api, channelId, feature, itct, silo, onSettled) => {
  const request = feature
    ? {
        queryParams: { action_create_subscription_to_channel: 1, c: channelId },
        formParams: { feature, silo_name: silo },
      }
    : { queryParams: { action_subscribe: 1 }, formParams: { channel_ids: channelId, itct } };
  const url = getSubscriptionUrl(getPlayerConfig(api), Boolean(feature), Boolean(itct));
  changeSubscription(api, 'SUBSCRIBE', url, { ...request, withCredentials: Boolean(feature) }, onSettled);
};

export const requestUnsubscribe: SubscriptionRequest = (api, channelId, feature, itct, silo, onSettled) => {
  const request = feature
    ? { queryParams: { action_remove_subscriptions: 1 }, formParams: { c: channelId, silo_name: silo, feature } }
    : { queryParams: { action_unsubscribe: 1 }, formParams: { channel_ids: channelId, itct } };
  const url = getSubscriptionUrl(getPlayerConfig(api), Boolean(feature), Boolean(itct));
  changeSubscription(api, 'UNSUBSCRIBE', url, { ...request, withCredentials: Boolean(feature) }, onSettled);
};

/** Empty where neither is given: then nothing is sent. */
export function getSubscriptionUrl({ baseZvUrl }: PlayerConfig, hasFeature: boolean, hasItct: boolean): string {
  if (hasFeature) return `${baseZvUrl}subscription_ajax`;
  return hasItct ? '/subscription_service' : '';
}

/** All buttons of the player follow the event at once. */
function changeSubscription(
  api: PlayerModuleApi,
  event: 'SUBSCRIBE' | 'UNSUBSCRIBE',
  url: string,
  request: RequestOptions,
  onSettled?: SettledCallback,
): void {
  if (!url) return;
  sendAjaxRequest(url, {
    ...request,
    method: 'POST',
    // Only the status of the answer counts.
    format: 'RAW',
    onSuccess: () => onSettled?.(true),
    onError: () => onSettled?.(false),
  });
  api.raiseApiEvent(event);
}
