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
 * What elements of a class do, wherever in the page they stand and whenever they came. One instance serves them all:
 * their settings are data attributes, and what happens is told on page-global topics.
 */
export abstract class WidgetBehavior {
  private boundHandlers: BoundHandler[] = [];
  private topicKeys: number[] = [];
  private typedTopicKeys: number[] = [];

  constructor(protected readonly name: string) {}

  /** From here on the behaviour acts. */
  abstract register(): void;

  /** Subclasses close what they have open, too. */
  unregister(): void {
    for (const { type, className, bound } of this.boundHandlers) removeWidgetHandler(type, className, bound);
    unsubscribeGlobalKeys(this.topicKeys);
    unsubscribePubSub2(this.typedTopicKeys);
    this.boundHandlers = [];
    this.topicKeys = [];
    this.typedTopicKeys = [];
  }

  /** The page asks for this and for `dispose` by topics. */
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

  /** Calls the page's function that the data attribute names. */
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
