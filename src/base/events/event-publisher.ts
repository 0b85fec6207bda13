import { Disposable } from './disposable';
import { type AnyTopics, PubSub, type TopicCallback, type TopicMap } from './pub-sub';

/** Base class of the player's objects with events. `Topics` maps each event's name to the types of its arguments. */
export class EventPublisher<Topics extends TopicMap = AnyTopics> extends Disposable {
  private readonly pubSub: PubSub<Topics>;

  constructor(asynchronous = false) {
    super();
    this.pubSub = this.registerDisposable(new PubSub<Topics>(asynchronous));
  }

  /** Adds a listener. Returns the subscription's key, or 0 if this object is disposed. */
  subscribe<T extends keyof Topics & string, C = unknown>(
    topic: T,
    callback: TopicCallback<Topics[T], C>,
    context?: C,
  ): number {
    return this.isDisposed() ? 0 : this.pubSub.subscribe(topic, callback, context);
  }

  unsubscribe<T extends keyof Topics & string, C = unknown>(
    topic: T,
    callback: TopicCallback<Topics[T], C>,
    context?: C,
  ): boolean {
    return !this.isDisposed() && this.pubSub.unsubscribe(topic, callback, context);
  }

  unsubscribeByKey(key: number): boolean {
    return !this.isDisposed() && this.pubSub.unsubscribeByKey(key);
  }

  publish<T extends keyof Topics & string>(topic: T, ...args: Topics[T]): boolean {
    return !this.isDisposed() && this.pubSub.publish(topic, ...args);
  }
}
