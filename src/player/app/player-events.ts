import { Disposable } from '../../base/events/disposable';
import { PubSub } from '../../base/events/pub-sub';
import type { PlayerConfig } from '../../videodata/player-config';
import type { PlayerEvent, PlayerEventMap } from './player-event-map';

/** Internal events that a trusted page hears, too. */
const SHARED_EVENTS: readonly string[] = ['videodatachange', 'audiotrackchanged', 'resize', 'cardstatechange'];

/** Whoever hears of a state or a value may bring about the next one. It waits until everybody has heard the first. */
const STATE_EVENTS: readonly string[] = [
  'presentingplayerstatechange',
  'applicationplayerstatechange',
  'onStateChange',
  'onAdStateChange',
  'onPlaybackQualityChange',
  'onPlaybackRateChange',
  'onVolumeChange',
];

/** Raises player events. API events reach the host's listeners first, then the modules'. */
export class PlayerEvents extends Disposable {
  /** Host-facing API events ("on..." names). */
  readonly publicChannel = this.registerDisposable(new PubSub());
  /** Internal player events, heard by modules and the root view. */
  readonly internalChannel = this.registerDisposable(new PubSub<PlayerEventMap>());

  /** Names of the states that are being told, each with those that wait for their turn. */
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

  /** Runs at once or, while a player's state is being told, after it. States that `tell` brings about follow. */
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
      // More may come meanwhile.
      for (const turn of turns) turn();
    } finally {
      this.waiting.delete(name);
    }
  }
}
