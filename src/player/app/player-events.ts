import { Disposable } from '../../base/events/disposable';
import { PubSub } from '../../base/events/pub-sub';
import type { PlayerConfig } from '../../videodata/player-config';
import type { PlayerEvent, PlayerEventMap } from './player-event-map';

/** Internal events that a trusted page hears, too. */
const SHARED_EVENTS: readonly string[] = ['videodatachange', 'audiotrackchanged', 'resize', 'cardstatechange'];

/** Raises player events. API events reach the host's listeners first, then the modules'. */
export class PlayerEvents extends Disposable {
  /** Host-facing API events ("on..." names). */
  readonly publicChannel = this.registerDisposable(new PubSub());
  /** Internal player events, heard by modules and the root view. */
  readonly internalChannel = this.registerDisposable(new PubSub<PlayerEventMap>());

  constructor(private readonly config: PlayerConfig) {
    super();
  }

  raiseApiEvent<E extends PlayerEvent>(name: E, ...args: PlayerEventMap[E]): void {
    this.publicChannel.publish(name, ...args);
    this.internalChannel.publish(name, ...args);
  }

  raiseInternalEvent<E extends PlayerEvent>(name: E, ...args: PlayerEventMap[E]): void {
    if (this.config.isTrustedEmbedder && SHARED_EVENTS.includes(name)) this.publicChannel.publish(name, ...args);
    this.internalChannel.publish(name, ...args);
  }
}
