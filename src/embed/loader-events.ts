import { publishGlobalTopic } from '../base/events/global-topics';
import { PubSub } from '../base/events/pub-sub';
import { getPageGlobal, pageWindow } from '../base/page/page-globals';
import { runInTask } from '../base/timing/prompt-timer';
import type { ApiListener, PlayerMethod } from './embed-player-api';

/** The element's own subscription methods. They take the name of a page function. */
export interface ElementEvents {
  addEventListener?: PlayerMethod;
  removeEventListener?: PlayerMethod;
}

/** What the player announces to the rest of the page, as global topics. */
const announcements: readonly [event: string, topic: string][] = [
  ['WATCH_LATER_VIDEO_ADDED', 'WATCH_LATER_VIDEO_ADDED'],
  ['WATCH_LATER_VIDEO_REMOVED', 'WATCH_LATER_VIDEO_REMOVED'],
  ['onAdAnnounce', 'a11y-announce'],
];

/**
 * The events of whichever player is there: subscriptions outlive it. Each event comes through one page function and is
 * published in a task of its own, so that no subscriber holds the player up.
 */
export class LoaderEvents extends PubSub {
  /** Page functions by event. */
  private readonly callbackNames = new Map<string, string>();
  private readonly namedListeners = new Map<string, PlayerMethod>();
  /** In their order, which browsers don't keep for timers that were set in different tasks. */
  private readonly deliveries: (() => void)[] = [];
  private source: ElementEvents | undefined;

  constructor(private readonly loaderKey: string) {
    super();
    for (const [event, topic] of announcements) {
      this.addListener(event, (value: unknown) => publishGlobalTopic(topic, value));
    }
  }

  /** Answers the function that was subscribed. */
  addListener(event: string, listener: ApiListener): PlayerMethod | undefined {
    const callback = this.resolveListener(listener);
    if (!callback || this.isDisposed()) return undefined;
    // The loader itself publishes "onReady".
    if (event !== 'onReady' && !this.callbackNames.has(event)) this.createCallback(event);
    this.subscribe(event, callback);
    return callback;
  }

  removeListener(event: string, listener: ApiListener): void {
    const callback = this.resolveListener(listener);
    if (callback) this.unsubscribe(event, callback);
  }

  connect(source: ElementEvents): void {
    this.source = source;
    this.callbackNames.forEach((name, event) => {
      source.addEventListener?.(event, name);
    });
  }

  /** Events that wait for their task are dropped with the player. */
  disconnect(): void {
    this.callbackNames.forEach((name, event) => {
      this.source?.removeEventListener?.(event, name);
    });
    this.source = undefined;
    this.deliveries.length = 0;
  }

  /** The same name always gives the same function, so that it can be removed again. */
  private resolveListener(listener: ApiListener): PlayerMethod | undefined {
    if (typeof listener === 'function') return listener as PlayerMethod;
    if (typeof listener !== 'string') return undefined;
    let callback = this.namedListeners.get(listener);
    if (!callback) {
      callback = (...args) => getPageGlobal<PlayerMethod>(listener)?.(...args);
      this.namedListeners.set(listener, callback);
    }
    return callback;
  }

  private createCallback(event: string): void {
    const name = `zvPlayer${event}${this.loaderKey}`;
    this.callbackNames.set(event, name);
    pageWindow[name] = (value: unknown) => {
      this.deliveries.push(() => this.publish(event, value));
      runInTask(() => this.deliveries.shift()?.());
    };
    this.source?.addEventListener?.(event, name);
  }

  protected override releaseResources(): void {
    this.disconnect();
    this.callbackNames.forEach((name) => {
      pageWindow[name] = null;
    });
    this.namedListeners.clear();
    super.releaseResources();
  }
}
