import { Disposable } from '../../base/events/disposable';
import { nowMs } from '../../base/page/page-clock';
import { OneShotTimer } from '../../base/timing/timers';
import type { PlayerRegistry } from '../app/player-registry';
import { StateFlag } from '../state/player-state';
import { getScriptBytes } from './built-scripts';
import type { ModuleKey } from './module-types';

const CHECK_MS = 200;
const PATIENCE_MS = 30_000;

/**
 * Calls back when scripts can load without interrupting the video, which may be at once. Calls back after 30 seconds in
 * any case.
 */
export class NetworkRoomWait extends Disposable {
  private readonly start = nowMs();
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.check(), CHECK_MS));

  constructor(
    private readonly players: PlayerRegistry,
    private readonly modules: readonly ModuleKey[],
    /** Returns whether all the modules have loaded or are loading by now, so that there is no reason to wait. */
    private readonly areComing: () => boolean,
    private readonly callback: () => void,
  ) {
    super();
    this.check();
  }

  private check(): void {
    const { presentingPlayer: player } = this.players;
    // Doesn't wait during a pause: loading can't interrupt a paused video, and its viewer will soon need the controls.
    const isPaused = player?.states.state.hasStateFlag(StateFlag.Paused);
    const bytes = this.modules.reduce((sum, key) => sum + getScriptBytes(key), 0);
    const hasRoom = isPaused || this.areComing() || player?.resources.loader?.grantRoomFor(bytes) !== false;
    if (hasRoom || nowMs() - this.start > PATIENCE_MS) this.callback();
    else this.timer.start();
  }
}
