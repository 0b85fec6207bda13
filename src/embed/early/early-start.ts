/*
 * Runs the given start at once if `startFrame` has nothing to wait for. Otherwise holds it until
 * that promise settles, and meanwhile loads the stylesheet and, after `CORE_DELAY`, preloads the
 * core.
 */
import { loadStylesheet } from '../../base/net/stylesheet-loader';
import { getPlayerConfigValue } from '../../base/page/config-registry';
import type { PlayerLaunchConfig } from '../../videodata/launch-config';
import { CORE_DELAY, preloadCore } from '../core-preload';
import { startFrame } from './frame-start';
import { MissedMessages } from './missed-messages';

/** Delays the player's start until the early picture shows. On slow phones, the start would delay the picture. */
export class EarlyStart {
  private isWaiting = false;

  run(startPlayer: () => void): void {
    // Drops repeated calls during the wait, so the first call's callback is the one that runs.
    if (this.isWaiting) return;
    const whenFree = startFrame();
    if (whenFree) this.waitFor(whenFree, startPlayer);
    else startPlayer();
  }

  private waitFor(whenFree: Promise<unknown>, startPlayer: () => void): void {
    const missed = new MissedMessages();
    const { css } = (getPlayerConfigValue() as Partial<PlayerLaunchConfig>).assets ?? {};
    if (css) loadStylesheet(css);
    const timer = setTimeout(preloadCore, CORE_DELAY);
    this.isWaiting = true;
    const start = () => {
      clearTimeout(timer);
      this.isWaiting = false;
      missed.sayFirstWord();
      startPlayer();
      missed.repeat();
    };
    // Starts after a rejection too: a failed early picture must not keep the player from starting.
    whenFree.then(start, start);
  }
}
