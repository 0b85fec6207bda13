import { Disposable } from './disposable';
import { type AnyTopics, PubSub, type TopicCallback, type TopicMap } from './pub-sub';

/**
 * Base of the player's own models: raises typed events to its subscribers until it is disposed.
 * `Topics` maps each event name to the arguments that it carries.
 */
export class EventPublisher<Topics extends TopicMap = AnyTopics> extends Disposable {
  private readonly pubSub: PubSub<Topics>;

  constructor(asynchronous = false) {
    super();
    this.pubSub = this.registerDisposable(new PubSub<Topics>(asynchronous));
  }

  /** Answers the subscription's key, 0 once disposed. */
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
