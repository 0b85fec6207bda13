import { Disposable } from '../../base/events/disposable';
import type { PlayerModuleApi } from '../api/module-api';
import type { PlayerEventMap } from '../app/player-event-map';

/** The subscriptions of one module or control to the player's events. All of them end when this object is disposed. */
export class PlayerListeners extends Disposable {
  private readonly keys = new Set<number>();

  constructor(private readonly api: PlayerModuleApi) {
    super();
  }

  /** Subscribes to the event. Returns a key for `unlisten`. */
  listen<E extends keyof PlayerEventMap>(event: E, handler: (...args: PlayerEventMap[E]) => unknown): number {
    const key = this.channel.subscribe(event, handler);
    this.keys.add(key);
    return key;
  }

  unlisten(key: number): void {
    if (this.keys.delete(key)) this.channel.unsubscribeByKey(key);
  }

  private get channel() {
    return this.api.application.events.internalChannel;
  }

  protected override releaseResources(): void {
    for (const key of [...this.keys]) this.unlisten(key);
    super.releaseResources();
  }
}
