import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import type { PlayerModuleApi } from '../api/module-api';
import { PlayerListeners } from './player-listeners';

/** In milliseconds. Whoever still waits for a picture then wants to see something else. */
const PATIENCE = 500;

/** Calls back once, as soon as nothing can delay the first picture any more: it is there, or won't come soon. */
export class FirstPictureWait extends Disposable {
  constructor(api: PlayerModuleApi, callback: () => void) {
    super();
    const end = () => {
      if (this.isDisposed()) return;
      this.dispose();
      callback();
    };
    this.registerDisposable(new OneShotTimer(end, PATIENCE)).start();
    const playerEvents = this.registerDisposable(new PlayerListeners(api));
    playerEvents.listen('presentingplayerstatechange', ({ state }) => {
      if (state.isError() || (state.isPlaying() && !state.isBuffering())) end();
    });
  }
}
