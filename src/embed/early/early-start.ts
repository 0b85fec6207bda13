import { loadStylesheet } from '../../base/net/stylesheet-loader';
import { getPlayerConfigValue } from '../../base/page/config-registry';
import { hasCore } from '../../base/page/core-calls';
import type { PlayerLaunchConfig } from '../../videodata/launch-config';
import { preloadCore } from '../core-loader';
import { startFrame } from './frame-start';
import { MissedMessages } from './missed-messages';

/**
 * Milliseconds to wait before preloading the core. Browsers compile it as soon as it arrives, which would delay the
 * first picture.
 */
const CORE_DELAY = 100;

/** Delays the player's start until the early picture shows. On slow phones, the start would delay the picture. */
export class EarlyStart {
  private isWaiting = false;

  run(startPlayer: () => void): void {
    if (this.isWaiting) return;
    const whenFree = startFrame();
    if (whenFree) this.waitFor(whenFree, startPlayer);
    else startPlayer();
  }

  private waitFor(whenFree: Promise<unknown>, startPlayer: () => void): void {
    const missed = new MissedMessages();
    const { js = '', css } = (getPlayerConfigValue() as Partial<PlayerLaunchConfig>).assets ?? {};
    if (css) loadStylesheet(css);
    const timer = setTimeout(() => hasCore() || preloadCore(js), CORE_DELAY);
    this.isWaiting = true;
    const start = () => {
      clearTimeout(timer);
      this.isWaiting = false;
      missed.sayFirstWord();
      startPlayer();
      missed.repeat();
    };
    whenFree.then(start, start);
  }
}
