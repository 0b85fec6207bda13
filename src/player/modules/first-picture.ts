import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import type { PlayerModuleApi } from '../api/module-api';
import { StateFlag } from '../state/player-state';
import { PlayerListeners } from './player-listeners';

/** In milliseconds. Whoever still waits for a picture then wants to see something else. */
export const PICTURE_PATIENCE = 500;

/**
 * Calls back once, as soon as nothing can delay the first picture any more, or that of the place to which the viewer has
 * jumped: it is there or, with `patience`, won't come soon.
 */
export class FirstPictureWait extends Disposable {
  constructor(api: PlayerModuleApi, callback: () => void, patience = 0) {
    super();
    const end = () => {
      if (this.isDisposed()) return;
      this.dispose();
      callback();
    };
    if (patience) this.registerDisposable(new OneShotTimer(end, patience)).start();
    const playerEvents = this.registerDisposable(new PlayerListeners(api));
    playerEvents.listen('presentingplayerstatechange', ({ state }) => {
      const isOver = state.hasStateFlag(StateFlag.Ended) || (patience && state.isError());
      if (isOver || (state.isPlaying() && !state.isAwaitingPicture())) end();
    });
  }
}
