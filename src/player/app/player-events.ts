import { Disposable } from '../../base/events/disposable';
import { PubSub } from '../../base/events/pub-sub';
import type { PlayerConfig } from '../../videodata/player-config';
import type { PlayerEvent, PlayerEventMap } from './player-event-map';

/** Internal events that trusted pages get, too. */
const SHARED_EVENTS: readonly string[] = ['videodatachange', 'audiotrackchanged', 'resize', 'cardstatechange'];

/**
 * Events that report a state. If a listener causes another event of the same name, this second event is held back until
 * all listeners have got the first one.
 */
const STATE_EVENTS: readonly string[] = [
  'presentingplayerstatechange',
  'applicationplayerstatechange',
  'onStateChange',
  'onAdStateChange',
  'onPlaybackQualityChange',
  'onPlaybackRateChange',
  'onVolumeChange',
];

/** Raises player events. Events for the host page reach the page's listeners first, then the modules. */
export class PlayerEvents extends Disposable {
  /** Events for the host page ("on..." names). */
  readonly publicChannel = this.registerDisposable(new PubSub());
  /** All events, for the modules and the root view. */
  readonly internalChannel = this.registerDisposable(new PubSub<PlayerEventMap>());

  /**
   * The state events that listeners are getting at the moment, by name. Each has a list of functions: one reports the
   * event now, the next ones wait for their turn.
   */
  private readonly waiting = new Map<string, (() => void)[]>();

  constructor(private readonly config: PlayerConfig) {
    super();
  }

  raiseApiEvent<E extends PlayerEvent>(name: E, ...args: PlayerEventMap[E]): void {
    this.tellInTurn(name, () => {
      this.publicChannel.publish(name, ...args);
      this.internalChannel.publish(name, ...args);
    });
  }

  raiseInternalEvent<E extends PlayerEvent>(name: E, ...args: PlayerEventMap[E]): void {
    this.tellInTurn(name, () => {
      if (this.config.isTrustedEmbedder && SHARED_EVENTS.includes(name)) this.publicChannel.publish(name, ...args);
      this.internalChannel.publish(name, ...args);
    });
  }

  /**
   * Runs `tell`, which reports something to the listeners. If they are just getting a state of the player, waits until
   * all of them have got it.
   */
  tellAmongStates(tell: () => void): void {
    this.tellInTurn('presentingplayerstatechange', tell);
  }

  private tellInTurn(name: string, tell: () => void): void {
    const waiting = this.waiting.get(name);
    if (waiting) {
      waiting.push(tell);
      return;
    }
    if (!STATE_EVENTS.includes(name)) {
      tell();
      return;
    }
    const turns = [tell];
    this.waiting.set(name, turns);
    try {
      // This loop also runs functions that are added meanwhile, because listeners may raise the same event again.
      for (const turn of turns) turn();
    } finally {
      this.waiting.delete(name);
    }
  }
}
