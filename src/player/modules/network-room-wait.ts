import { Disposable } from '../../base/events/disposable';
import { OneShotTimer } from '../../base/timing/timers';
import type { PlayerRegistry } from '../app/player-registry';
import { StateFlag } from '../state/player-state';

const CHECK_MS = 500;
const PATIENCE_MS = 30_000;

/** Servers compress scripts, as far as the browser tells. Those that the page has stand for those to come. */
function getTransferShare(): number {
  const scripts = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
  let encoded = 0;
  let decoded = 0;
  for (const { encodedBodySize, decodedBodySize, initiatorType } of scripts) {
    if (initiatorType !== 'script') continue;
    encoded += encodedBodySize;
    decoded += decodedBodySize;
  }
  return encoded / decoded || 1;
}

/** Calls back, possibly at once, when scripts can come without making the video stop, but doesn't wait for ever. */
export class NetworkRoomWait extends Disposable {
  private readonly start = Date.now();
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.check(), CHECK_MS));

  constructor(
    private readonly players: PlayerRegistry,
    private readonly scriptBytes: number,
    private readonly callback: () => void,
  ) {
    super();
    this.check();
  }

  private check(): void {
    const { presentingPlayer: player } = this.players;
    // A paused video can't stop, and its viewer is about to want the controls.
    const isPaused = player?.states.state.hasStateFlag(StateFlag.Paused);
    const hasRoom = isPaused || player?.resources.loader?.grantRoomFor(this.scriptBytes * getTransferShare()) !== false;
    if (hasRoom || Date.now() - this.start > PATIENCE_MS) this.callback();
    else this.timer.start();
  }
}
