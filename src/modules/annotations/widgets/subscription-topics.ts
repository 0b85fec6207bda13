/*
 * Defines the messages between the subscribe buttons and the page's subscription service. Two
 * topics carry requests to the service, and the others report its progress and results by channel
 * id. Each topic is tied to the payload class that its subscribers receive.
 */
import { PubSub2Data, PubSub2Topic } from '../../../base/events/typed-topics';

/** Identifies who published a request, for the page's subscription service. */
type Source = string | null;

export class SubscribePayload extends PubSub2Data {
  constructor(
    channelId?: string,
    unused: null = null,
    clickTracking?: string,
    parentUrl?: string,
    source: Source = null,
  ) {
    // Subscribers may read these arguments by position, so their order must stay as it is.
    super(2, [channelId, unused, clickTracking, parentUrl, source]);
  }
}

export class UnsubscribePayload extends PubSub2Data {
  constructor(
    channelId?: string,
    subscriptionId?: string,
    unused: null = null,
    readonly element: Element | null = null,
    clickTracking?: string,
    parentUrl?: string,
    readonly source: Source = null,
  ) {
    // The subscription id is at index 1 and the button at index 3.
    super(1, [channelId, subscriptionId, unused, element, clickTracking, parentUrl, source]);
  }
}

/**
 * Unlike in the requests, the channel id is required here, because buttons are found by it.
 */
export class SubscriptionChannelPayload extends PubSub2Data {
  constructor(readonly channelId: string) {
    super(1, [channelId]);
  }
}

export class SubscribeSuccessPayload extends PubSub2Data {
  constructor(
    readonly channelId: string,
    readonly subscriptionId?: string,
    details?: unknown,
  ) {
    super(1, [channelId, subscriptionId, details]);
  }
}

/**
 * Must stand above the topics, which call it while the module loads.
 */
const makeChannelTopic = (name: string) => new PubSub2Topic(name, SubscriptionChannelPayload);

/**
 * The mark lets a bundler drop a topic that nothing imports.
 */
export const SUBSCRIBE = /* @__PURE__ */ new PubSub2Topic('subscription-subscribe', SubscribePayload);
export const UNSUBSCRIBE = /* @__PURE__ */ new PubSub2Topic('subscription-unsubscribe', UnsubscribePayload);
export const SUBSCRIBE_LOADING = /* @__PURE__ */ makeChannelTopic('subscription-subscribe-loading');
export const SUBSCRIBE_LOADED = /* @__PURE__ */ makeChannelTopic('subscription-subscribe-loaded');
export const SUBSCRIBE_SUCCESS = /* @__PURE__ */ new PubSub2Topic(
  'subscription-subscribe-success',
  SubscribeSuccessPayload,
);
/** The service uses this name, with its spelling mistake. */
export const UNSUBSCRIBE_LOADING = /* @__PURE__ */ makeChannelTopic('subscription-unsubscirbe-loading');
/**
 * Spelled differently from the loading topic, so don't derive one name from the other.
 */
export const UNSUBSCRIBE_LOADED = /* @__PURE__ */ makeChannelTopic('subscription-unsubscribe-loaded');
export const UNSUBSCRIBE_SUCCESS = /* @__PURE__ */ makeChannelTopic('subscription-unsubscribe-success');
