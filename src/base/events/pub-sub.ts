import { throwLater } from '../timing/timers';
import { Disposable } from './disposable';

/** The topics of a publisher, each with the types of its arguments. */
export type TopicMap = { [topic: string]: unknown[] };

/** Any topics with any arguments. Used if the topics aren't known in advance, such as those of the whole page. */
// biome-ignore lint/suspicious/noExplicitAny: any callback may listen to an open topic.
export type AnyTopics = { [topic: string]: any[] };

type AnyCallback = (...args: unknown[]) => unknown;
export type TopicCallback<Args extends unknown[], Context = unknown> = (this: Context, ...args: Args) => unknown;

interface Subscription {
  key: number;
  topic: string;
  callback: AnyCallback;
  context: unknown;
}

const ignore = () => {};

/** Publish/subscribe with numbered subscriptions. Keys start at 1, so that 0 can mean "not subscribed". */
export class PubSub<Topics extends TopicMap = AnyTopics> extends Disposable {
  private lastKey = 0;
  private depth = 0;
  private readonly byKey = new Map<number, Subscription>();
  private readonly byTopic = new Map<string, Subscription[]>();
  private pendingRemovals: number[] = [];

  constructor(private readonly asynchronous = false) {
    super();
  }

  subscribe<T extends keyof Topics & string, C = unknown>(
    topic: T,
    callback: TopicCallback<Topics[T], C>,
    context?: C,
  ): number {
    const subscription = { key: ++this.lastKey, topic, callback: callback as AnyCallback, context };
    this.byKey.set(subscription.key, subscription);
    const list = this.byTopic.get(topic);
    if (list) list.push(subscription);
    else this.byTopic.set(topic, [subscription]);
    return subscription.key;
  }

  unsubscribe<T extends keyof Topics & string, C = unknown>(
    topic: T,
    callback: TopicCallback<Topics[T], C>,
    context?: C,
  ): boolean {
    const found = this.byTopic.get(topic)?.find((s) => s.callback === callback && s.context === context);
    return found ? this.unsubscribeByKey(found.key) : false;
  }

  unsubscribeByKey(key: number): boolean {
    const subscription = this.byKey.get(key);
    if (!subscription) return false;
    if (this.depth > 0) {
      // `publish` is going through the lists right now, and will remove this subscription at its end. Until then, its
      // callback does nothing.
      subscription.callback = ignore;
      this.pendingRemovals.push(key);
      return true;
    }
    this.byKey.delete(key);
    const list = this.byTopic.get(subscription.topic);
    const index = list ? list.indexOf(subscription) : -1;
    if (index >= 0) list!.splice(index, 1);
    if (list && !list.length) this.byTopic.delete(subscription.topic);
    return true;
  }

  publish<T extends keyof Topics & string>(topic: T, ...args: Topics[T]): boolean {
    const list = this.byTopic.get(topic);
    if (!list?.length) return false;
    if (this.asynchronous) {
      for (const subscription of list.slice()) {
        Promise.resolve().then(() => subscription.callback.apply(subscription.context, args));
      }
      return true;
    }
    this.depth++;
    // Calls only the subscribers that are in the list now. Those that are added during the loop wait for the next
    // `publish`.
    for (let i = 0, count = list.length; i < count && i < list.length; i++) {
      const { callback, context } = list[i];
      try {
        callback.apply(context, args);
      } catch (error) {
        // Throws the error in a later task, because it must not stop the publisher or the other subscribers.
        throwLater(error);
      }
    }
    if (--this.depth === 0 && this.pendingRemovals.length) {
      const keys = this.pendingRemovals;
      this.pendingRemovals = [];
      for (const key of keys) this.unsubscribeByKey(key);
    }
    return true;
  }

  /** Removes the subscriptions of one topic, or of all topics. */
  clear(topic?: keyof Topics & string): void {
    const lists = topic === undefined ? [...this.byTopic.values()] : [this.byTopic.get(topic) ?? []];
    for (const list of lists) {
      for (const subscription of list) {
        subscription.callback = ignore;
        this.byKey.delete(subscription.key);
      }
    }
    if (topic === undefined) this.byTopic.clear();
    else this.byTopic.delete(topic);
  }

  getCount(topic?: keyof Topics & string): number {
    return topic === undefined ? this.byKey.size : (this.byTopic.get(topic)?.length ?? 0);
  }

  protected override releaseResources(): void {
    super.releaseResources();
    this.clear();
  }
}
