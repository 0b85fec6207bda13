/*
 * Flashes a badge with an icon and a label in answer to commands such as pause or a change of
 * volume. The methods for the single commands choose icon and label and pass them to `flashBezel`,
 * which hides the element and starts `showTimer`. When that ends, `show` starts `hideTimer`, which
 * hides the badge again.
 */
import { OneShotTimer } from '../../base/timing/timers';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getPresentingPlayerState } from '../../player/modules/player-facade';
import { StateFlag } from '../../player/state/player-state';
import { getLocalizedMessage } from '../../player/view/messages';
import {
  makeFastForwardIcon,
  makeFastRewindIcon,
  makePauseIcon,
  makePlayIcon,
  makeStopIcon,
  makeVolumeHighIcon,
  makeVolumeLowIcon,
  makeVolumeMutedIcon,
} from '../../ui/icons';
import type { UiTemplate } from '../../ui/ui-component';
import type { Bezel } from '../controls-host';
import { PlayerElement } from '../player-element';

/** The element is hidden for this long between two flashes, which restarts its animation. */
const GONE_MS = 10;
/** Duration of the animation in the style sheet. */
const FLASH_MS = 500;

export class StatusBezel extends PlayerElement implements Bezel {
  private readonly showTimer = this.registerDisposable(new OneShotTimer(this.show, GONE_MS, this));
  private readonly hideTimer = this.registerDisposable(new OneShotTimer(this.hide, FLASH_MS, this));

  constructor(api: PlayerModuleApi) {
    super(api, {
      tag: 'div',
      class: 'zvp-bezel',
      attributes: { role: 'status', 'aria-label': '{{label}}' },
      children: [{ tag: 'div', class: 'zvp-bezel-icon', text: '{{icon}}' }],
    });
    this.hide();
  }

  override show(): void {
    super.show();
    this.hideTimer.start();
  }

  /**
   * Stops both timers, so a call during the gap also cancels the flash that is about to appear,
   * and an old `hideTimer` can't cut a new flash short.
   */
  override hide(): void {
    this.showTimer.stop();
    this.hideTimer.stop();
    super.hide();
  }

  flashBezel(icon: UiTemplate, label = ''): void {
    this.update({ label, icon: this.buildTemplateElement(icon) });
    // Must come before the start of `showTimer`, because `hide` stops that timer.
    this.hide();
    this.showTimer.start();
  }

  /**
   * A request to play flashes nothing while the player is unstarted. A live video without DVR gets
   * the stop icon and label instead of those for pause.
   */
  flashPlayPauseBezel(playRequested: boolean): void {
    if (!playRequested) {
      if (this.api.getVideoData()?.isLiveWithoutDvr()) this.flashBezel(makeStopIcon(), getLocalizedMessage('ZVP_STOP'));
      else this.flashBezel(makePauseIcon(), getLocalizedMessage('ZVP_PAUSE'));
    } else if (!getPresentingPlayerState(this.api).hasStateFlag(StateFlag.Unstarted)) {
      this.flashBezel(makePlayIcon(), getLocalizedMessage('ZVP_PLAY'));
    }
  }

  /**
   * The label rounds down, so 40.7 is told as 40%. `lowered` only chooses between the two icons;
   * at 0 it doesn't matter.
   */
  flashVolumeBezel(volume: number, lowered: boolean): void {
    if (volume <= 0) {
      this.flashBezel(makeVolumeMutedIcon(), getLocalizedMessage('ZVP_SCREENREADER_VOLUME_MUTED'));
      return;
    }
    const label = `${Math.floor(volume)}% ${getLocalizedMessage('ZVP_SCREENREADER_VOLUME_SETTING')}`;
    this.flashBezel(lowered ? makeVolumeLowIcon() : makeVolumeHighIcon(), label);
  }

  flashSpeedBezel(rate: number, slower: boolean): void {
    const label = getLocalizedMessage('ZVP_PLAYBACK_SPEED_CHANGED', { RATE: rate });
    this.flashBezel(slower ? makeFastRewindIcon() : makeFastForwardIcon(), label);
  }
}
