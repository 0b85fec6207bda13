import { publishGlobalTopic } from '../base/events/global-topics';
import { PubSub } from '../base/events/pub-sub';
import { getPageGlobal, pageWindow } from '../base/page/page-globals';
import { runInTask } from '../base/timing/prompt-timer';
import type { ApiListener, PlayerMethod } from './embed-player-api';

/**
 * Methods of the player's element. Their arguments are an event and the name of a global function, which the player
 * then calls.
 */
export interface ElementEvents {
  addEventListener?: PlayerMethod;
  removeEventListener?: PlayerMethod;
}

/** Events of the player that are also published as global topics, for the rest of the page. */
const announcements: readonly [event: string, topic: string][] = [
  ['WATCH_LATER_VIDEO_ADDED', 'WATCH_LATER_VIDEO_ADDED'],
  ['WATCH_LATER_VIDEO_REMOVED', 'WATCH_LATER_VIDEO_REMOVED'],
  ['onAdAnnounce', 'a11y-announce'],
];

/**
 * The player's events. If the player is replaced, subscriptions stay. Subscribers are called in a separate task, so
 * that they don't delay the player.
 */
export class LoaderEvents extends PubSub {
  /** For each event, the name of the global function that the player calls. */
  private readonly callbackNames = new Map<string, string>();
  private readonly namedListeners = new Map<string, PlayerMethod>();
  /**
   * Events to publish, oldest first. This queue keeps their order: browsers may mix timers that were set in different
   * tasks.
   */
  private readonly deliveries: (() => void)[] = [];
  private source: ElementEvents | undefined;

  constructor(private readonly loaderKey: string) {
    super();
    for (const [event, topic] of announcements) {
      this.addListener(event, (value: unknown) => publishGlobalTopic(topic, value));
    }
  }

  /** Returns the function that was subscribed, or undefined if `listener` isn't valid. */
  addListener(event: string, listener: ApiListener): PlayerMethod | undefined {
    const callback = this.resolveListener(listener);
    if (!callback || this.isDisposed()) return undefined;
    // "onReady" doesn't come from the player: `PlayerLoader` publishes it.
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

  /** Removes the listeners from the player, and drops events that aren't published yet. */
  disconnect(): void {
    this.callbackNames.forEach((name, event) => {
      this.source?.removeEventListener?.(event, name);
    });
    this.source = undefined;
    this.deliveries.length = 0;
  }

  /**
   * Returns the listener as a function, or undefined if it isn't valid. The same name always gives the same function,
   * so that the listener can be removed again.
   */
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
