import { Disposable } from '../../base/events/disposable';
import { PubSub } from '../../base/events/pub-sub';
import type { PlayerConfig } from '../../videodata/player-config';
import type { PlayerEvent, PlayerEventMap } from './player-event-map';

/** Internal events that trusted pages get, too. */
const SHARED_EVENTS: readonly string[] = ['videodatachange', 'audiotrackchanged', 'resize', 'cardstatechange'];

/** A listener of these events may cause the next one. It is held back until all listeners have got the first. */
const STATE_EVENTS: readonly string[] = [
  'presentingplayerstatechange',
  'applicationplayerstatechange',
  'onStateChange',
  'onAdStateChange',
  'onPlaybackQualityChange',
  'onPlaybackRateChange',
  'onVolumeChange',
];

/** Raises player events. Events for the host reach its listeners first, then the modules. */
export class PlayerEvents extends Disposable {
  /** Events for the host page ("on..." names). */
  readonly publicChannel = this.registerDisposable(new PubSub());
  /** All events, for the modules and the root view. */
  readonly internalChannel = this.registerDisposable(new PubSub<PlayerEventMap>());

  /** The state events that are being raised, by name, each with the calls that raise it. */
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
   * Runs `tell` at once or, if listeners are still getting a state of the player, after that. States that `tell`
   * reports reach the listeners last.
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
      // Listeners may add to this array while it is read.
      for (const turn of turns) turn();
    } finally {
      this.waiting.delete(name);
    }
  }
}
