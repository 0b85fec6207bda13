/*
 * Shows the line while an ad is presented and scales it at each progress event.
 */
import { PlayerTypes } from '../../base/values/player-numbers';
import { SeekRange } from '../../base/values/seek-range';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getPlayerConfig } from '../../player/modules/player-facade';
import { PlayerElement } from '../player-element';

/**
 * Serves as class name and as key in `namedElements`, so both stay equal.
 */
const BAR = 'zvp-ad-persistent-progress-bar';

/** A thin line that shows how much of an ad has been played, even while the controls are hidden. */
export class PersistentAdProgressBar extends PlayerElement {
  constructor(api: PlayerModuleApi) {
    super(api, { tag: 'div', class: `${BAR}-container`, children: [{ tag: 'div', class: BAR }] });
    this.hide();
    // Without listeners, the line stays hidden for good on this client.
    if (getPlayerConfig(api).isLiveTvWebClient()) return;
    this.playerEvents.listen('presentingplayerstatechange', () => this.followPlayer());
    this.playerEvents.listen('progresssync', () => this.visible && this.draw());
    this.followPlayer();
  }

  private followPlayer(): void {
    const isAd = this.api.getPresentingPlayerType() === PlayerTypes.Ad;
    // Drawn before it appears, so that the last ad's progress isn't seen for a moment.
    if (isAd && !this.visible) this.draw();
    this.setComponentVisible(isAd);
  }

  private draw(): void {
    const { seekableStart, seekableEnd, current } = this.api.getProgressState(PlayerTypes.Ad);
    // At 5 in a range from 0 to 20 this gives 0.25, a quarter of the full width.
    const fraction = new SeekRange(seekableStart, seekableEnd).getFractionInRange(current, 0);
    this.namedElements[BAR].style.transform = `scaleX(${fraction})`;
  }
}
