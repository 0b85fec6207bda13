import { getDataAttribute, setDataAttribute } from '../../../base/dom/element-data';
import {
  type GlobalTopicCallback,
  subscribeGlobalTopic,
  unsubscribeGlobalKeys,
} from '../../../base/events/global-topics';
import {
  type PubSub2Data,
  type PubSub2Topic,
  subscribePubSub2,
  unsubscribePubSub2,
} from '../../../base/events/typed-topics';
import { getPageGlobal } from '../../../base/page/page-globals';
import { findAtOrAbove } from './element-functions';
import { addWidgetHandler, removeWidgetHandler, type WidgetHandler } from './event-registry';

interface BoundHandler {
  type: string;
  className: string;
  handler: WidgetHandler;
  bound: WidgetHandler;
}

/**
 * The behaviour of all elements with a class, even if they were added to the page later. One instance serves them all:
 * their settings are data attributes, and events are published as page-global topics.
 */
export abstract class WidgetBehavior {
  private boundHandlers: BoundHandler[] = [];
  private topicKeys: number[] = [];
  private typedTopicKeys: number[] = [];

  constructor(protected readonly name: string) {}

  /** Starts to handle events of the elements with the widget's class. */
  abstract register(): void;

  /** Stops handling events. Subclasses also close what they have opened. */
  unregister(): void {
    for (const { type, className, bound } of this.boundHandlers) removeWidgetHandler(type, className, bound);
    unsubscribeGlobalKeys(this.topicKeys);
    unsubscribePubSub2(this.typedTopicKeys);
    this.boundHandlers = [];
    this.topicKeys = [];
    this.typedTopicKeys = [];
  }

  /**
   * Called when the page publishes the topic "zv-uix-init-…" with the widget's class. `dispose` has such a topic, too.
   */
  init(): void {}

  dispose(): void {}

  getClassName(suffix?: string): string {
    return ['zv-uix', this.name, suffix].filter(Boolean).join('-');
  }

  getRoot(element: Element): HTMLElement | null {
    return findAtOrAbove(element, this.getClassName());
  }

  addBehavior(type: string, handler: WidgetHandler, suffix?: string): void {
    const className = this.getClassName(suffix);
    if (this.findBoundHandler(type, className, handler)) return;
    const bound = handler.bind(this);
    this.boundHandlers.push({ type, className, handler, bound });
    addWidgetHandler(type, className, bound);
  }

  removeBehavior(type: string, handler: WidgetHandler, suffix?: string): void {
    const className = this.getClassName(suffix);
    const found = this.findBoundHandler(type, className, handler);
    if (!found) return;
    this.boundHandlers.splice(this.boundHandlers.indexOf(found), 1);
    removeWidgetHandler(type, className, found.bound);
  }

  subscribeTopic(topic: string, callback: GlobalTopicCallback): void {
    this.topicKeys.push(subscribeGlobalTopic(topic, callback, this));
  }

  subscribeTypedTopic<Data extends PubSub2Data>(topic: PubSub2Topic<Data>, callback: (data: Data) => void): void {
    this.typedTopicKeys.push(subscribePubSub2(topic, callback, this));
  }

  getData(element: Element | null, name: string): string | undefined {
    return getDataAttribute(element, name);
  }

  setData(element: Element, name: string, value: unknown): void {
    setDataAttribute(element, name, value);
  }

  /** Calls the function of the page whose name is in this data attribute. */
  runDataCallback(element: Element, name: string, ...args: unknown[]): void {
    const callback = getPageGlobal(this.getData(element, name) || '');
    if (typeof callback === 'function') callback.call(undefined, element, ...args);
  }

  private findBoundHandler(type: string, className: string, handler: WidgetHandler): BoundHandler | undefined {
    return this.boundHandlers.find(
      (other) => other.type === type && other.className === className && other.handler === handler,
    );
  }
}
