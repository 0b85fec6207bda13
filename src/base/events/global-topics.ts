import { logError } from '../logging/error-log';
import { setGuardedTimeout } from '../timing/timers';
import { type SharedInstance, SharedPubSub, type TopicKeys } from './shared-pub-sub';

const topics = /* @__PURE__ */ new SharedPubSub('zvPubsubPubsub');

// biome-ignore lint/suspicious/noExplicitAny: what a page-global topic carries is between its publisher and subscribers.
export type GlobalTopicCallback = (this: any, ...args: any[]) => unknown;

/** Returns the publish/subscribe instance that all scripts of the page share. */
export function getGlobalPubSub(): SharedInstance | undefined {
  return topics.getInstance();
}

/**
 * Calls back when any script of the page publishes the topic, usually in a later task. Returns the subscription's key,
 * or 0 on failure.
 */
export function subscribeGlobalTopic(topic: string, callback: GlobalTopicCallback, context: unknown = window): number {
  return topics.subscribe(topic, (key, args) => {
    const run = () => {
      if (topics.isSubscribed(key)) callback.apply(context, args);
    };
    try {
      if (topics.isMarked('IsSynchronous', topic)) run();
      else setGuardedTimeout(run, 0);
    } catch (error) {
      logError(error);
    }
  });
}

export function subscribeGlobalTopicOnce(topic: string, callback: GlobalTopicCallback): number {
  const key = subscribeGlobalTopic(topic, function (this: unknown, ...args) {
    try {
      callback.apply(this, args);
    } finally {
      unsubscribeGlobalKeys(key);
    }
  });
  return key;
}

export function unsubscribeGlobalKeys(keys: TopicKeys): void {
  topics.unsubscribe(keys);
}

export function publishGlobalTopic(topic: string, ...args: unknown[]): boolean {
  return topics.getInstance()?.publish(topic, ...args) ?? false;
}

/** Publishes a topic, and runs its subscribers before it returns. */
export function publishGlobalTopicSync(topic: string, ...args: unknown[]): void {
  const synchronous = topics.getTable<Record<string, boolean>>('IsSynchronous');
  synchronous[topic] = true;
  try {
    publishGlobalTopic(topic, ...args);
  } finally {
    delete synchronous[topic];
  }
}

export function clearGlobalTopics(topic?: string): void {
  topics.clear(topic);
}
