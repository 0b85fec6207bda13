import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { Disposable } from '../../base/events/disposable';
import type { PlayerModuleApi } from '../api/module-api';
import { PlayerListeners } from './player-listeners';

/** A click may come alone, from a screen reader for instance. */
const viewerEvents = ['mousemove', 'pointerdown', 'keydown', 'click'];
const RECEIVERS_CHANGE = 'onQrxReceiversChange';

/** Calls back once somebody may want a second screen: the viewer is active on the player, or the host page asks. */
export class InterestWait extends Disposable {
  constructor(api: PlayerModuleApi, callback: () => void) {
    super();
    const end = () => {
      this.dispose();
      callback();
    };
    const { events, rootView } = api.application;
    if (events.publicChannel.getCount(RECEIVERS_CHANGE)) {
      end();
      return;
    }
    this.registerDisposable(new DomListenerGroup()).listenMultipleDomEvents(rootView, viewerEvents, end);
    this.registerDisposable(new PlayerListeners(api)).listen('hostinterest', (name) => {
      if (name === 'remote' || name === RECEIVERS_CHANGE) end();
    });
  }
}
