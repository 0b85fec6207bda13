import { adoptPageGlobal, getPageGlobal } from '../page/page-globals';
import { PubSub } from './pub-sub';

/**
 * The methods that this code uses of the page's shared instance. Another build of this code may have created the
 * instance: no other methods are certain to exist in it.
 */
export type SharedInstance = Pick<PubSub, 'subscribe' | 'unsubscribeByKey' | 'publish' | 'clear'>;
export type TopicKeys = number | string | readonly (number | string)[];

type Flags = Record<string, boolean>;

/**
 * A publish/subscribe instance that all scripts of the page share, and tables with the keys of its subscriptions. They
 * are page globals: the first script creates them, and they are read anew at each use.
 */
export class SharedPubSub {
  constructor(private readonly prefix: string) {
    adoptPageGlobal<SharedInstance>(`${prefix}Instance`, () => new PubSub());
    for (const table of ['SubscribedKeys', 'TopicToKeys']) adoptPageGlobal(prefix + table, () => ({}));
  }

  getInstance(): SharedInstance | undefined {
    return getPageGlobal(`${this.prefix}Instance`);
  }

  /**
   * Subscribes to a topic. `deliver` gets the subscription's key and the published arguments. Returns the key, or 0 if
   * there is no instance.
   */
  subscribe(topic: string, deliver: (key: number, args: unknown[]) => void): number {
    const instance = this.getInstance();
    if (!instance) return 0;
    const key: number = instance.subscribe(topic, (...args) => deliver(key, args));
    this.getTable<Flags>('SubscribedKeys')[key] = true;
    const topicKeys = this.getTable<Record<string, number[]>>('TopicToKeys');
    (topicKeys[topic] ??= []).push(key);
    return key;
  }

  isSubscribed(key: number): boolean {
    return Boolean(this.getTable<Flags>('SubscribedKeys')[key]);
  }

  isMarked(table: 'IsSynchronous' | 'IsAsync', topic: string): boolean {
    return Boolean(this.getTable<Flags>(table)[topic]);
  }

  unsubscribe(keys: TopicKeys): void {
    const instance = this.getInstance();
    if (!instance) return;
    for (const item of Array.isArray(keys) ? keys : [keys]) {
      const key = Number.parseInt(item, 10);
      instance.unsubscribeByKey(key);
      delete this.getTable<Flags>('SubscribedKeys')[key];
    }
  }

  /** Removes the subscriptions of one topic, or of all topics. */
  clear(topic?: string): void {
    const instance = this.getInstance();
    if (!instance) return;
    instance.clear(topic);
    const topicKeys = this.getTable<Record<string, number[]>>('TopicToKeys');
    for (const cleared of topic === undefined ? Object.keys(topicKeys) : [topic]) {
      for (const key of topicKeys[cleared] ?? []) delete this.getTable<Flags>('SubscribedKeys')[key];
      if (topicKeys[cleared]) topicKeys[cleared].length = 0;
    }
  }

  getTable<T>(name: string): T {
    return adoptPageGlobal(this.prefix + name, () => ({}) as T);
  }
}
