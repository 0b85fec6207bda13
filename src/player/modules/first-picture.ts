import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import type { PlayerModuleApi } from '../api/module-api';
import { StateFlag } from '../state/player-state';
import { PlayerListeners } from './player-listeners';

/** Milliseconds after which the controls and the end screen no longer wait for the first picture. */
export const PICTURE_PATIENCE = 500;

/**
 * Calls back once, when the video shows its first picture or, after a seek, the picture at the new position. With
 * `patience`, calls back after that many milliseconds even without a picture.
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
