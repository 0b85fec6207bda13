import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { Disposable } from '../../base/events/disposable';
import type { PlayerModuleApi } from '../api/module-api';
import { PlayerListeners } from './player-listeners';

/**
 * Events that show that the viewer is active. "click" is among them because a screen reader may fire no other event.
 */
export const viewerEvents = ['mousemove', 'pointerdown', 'keydown', 'click'];

/**
 * Calls back once, when somebody may need a module: the viewer is active on the player, or the host page asks for it.
 */
export class InterestWait extends Disposable {
  /** `names` are the module's own name and those of the events that host pages use with it. */
  constructor(api: PlayerModuleApi, callback: () => void, names: readonly string[]) {
    super();
    const end = () => {
      this.dispose();
      callback();
    };
    const { events, rootView } = api.application;
    if (names.some((name) => events.publicChannel.getCount(name))) {
      end();
      return;
    }
    this.registerDisposable(new DomListenerGroup()).listenMultipleDomEvents(rootView, viewerEvents, end);
    this.registerDisposable(new PlayerListeners(api)).listen('hostinterest', (name) => {
      if (names.includes(name)) end();
    });
  }
}
