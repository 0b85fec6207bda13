import { Disposable } from '../events/disposable';
import {
  type DomEventHandler,
  type ListenerTarget,
  listenDomEvent,
  listenDomEventOnce,
  unlistenDomEvent,
} from './dom-events';

/**
 * Removes listeners of `listenDomEvent` together with their owner. Only modules outside this repository use this class.
 */
export class KeyedListenerGroup extends Disposable {
  private keys: string[] = [];

  /** `context` is the value of `this` in the handlers. */
  constructor(private readonly context: unknown = window) {
    super();
  }

  listen(target: ListenerTarget, type: string, handler: DomEventHandler, context?: unknown): string {
    return this.remember(listenDomEvent(target, type, handler.bind(context ?? this.context)));
  }

  listenOnce(target: ListenerTarget, type: string, handler: DomEventHandler, context?: unknown): string {
    return this.remember(listenDomEventOnce(target, type, handler.bind(context ?? this.context)));
  }

  unlisten(key: string): void {
    unlistenDomEvent(key);
    this.keys = this.keys.filter((ownKey) => ownKey !== key);
  }

  removeAllKeyedListeners(): void {
    unlistenDomEvent(this.keys);
    this.keys = [];
  }

  private remember(key: string): string {
    this.keys.push(key);
    return key;
  }

  protected override releaseResources(): void {
    this.removeAllKeyedListeners();
    super.releaseResources();
  }
}
