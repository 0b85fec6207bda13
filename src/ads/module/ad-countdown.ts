/*
 * Counts down the seconds to an ad break in a text over the video, driven by the player's events.
 * "adnotify" stores the break's time and starts listening to the playback progress, and each
 * "progresssync" then renews the text. The text fades out when the break's time comes, but the
 * progress listener stays until "discardadnotify".
 */
import { getCurrentCsn } from '../../base/logging/screen-state';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { getLocalizedMessage } from '../../player/view/messages';
import { FadeAnimation } from '../../ui/fade-animation';
import { UiElement } from '../../ui/ui-component';

const HIDE_DELAY = 150;

/** Shows "Ad in 5s" before a break. */
export class AdNotificationCountdown extends UiElement {
  private adBreakTime = -1;
  /**
   * Key of the progress listener, or 0 while there is none.
   */
  private progressKey = 0;
  private readonly events = this.registerDisposable(new PlayerListeners(this.api));
  private readonly fade = this.registerDisposable(new FadeAnimation(this, HIDE_DELAY));

  constructor(private readonly api: PlayerModuleApi) {
    super({ tag: 'div', class: 'zvp-ad-notification-container', text: '{{content}}' });
    this.events.listen('adnotify', (adBreakTime) => this.announce(adBreakTime));
    this.events.listen('discardadnotify', () => this.discard());
  }

  /**
   * Shows the countdown. `adBreakTime`: the break's time in the video in seconds, or -1 for a break after the video.
   */
  private announce(adBreakTime: number): void {
    const { api } = this;
    this.adBreakTime = adBreakTime === -1 ? api.getDuration(PlayerTypes.Main) : adBreakTime;
    // A second "adnotify" without a discard in between keeps the existing listener and only
    // changes the time it counts to.
    this.progressKey ||= this.events.listen('progresssync', () => this.updateText());
    const clientScreenNonce = getCurrentCsn();
    if (clientScreenNonce) {
      api.application.hostApi.logToGel('adNotify', {
        clientScreenNonce,
        adMediaTimeSec: this.adBreakTime,
        timeToAdBreakSec: this.getSecondsLeft(),
      });
    }
    // The text is set before it fades in. If the break's time has already come, nothing is shown.
    if (this.updateText()) this.fade.show();
  }

  private getSecondsLeft(): number {
    // Rounds up, so that the text doesn't reach 0 before the break: with a break at 30 and the
    // video at 25.4, 4.6 seconds are left and 5 is shown.
    return Math.ceil(this.adBreakTime - this.api.getCurrentTime(PlayerTypes.Main));
  }

  /** Shows the seconds until the break. Returns false if the time of the break has come. */
  private updateText(): boolean {
    const seconds = this.getSecondsLeft();
    if (seconds > 0) this.setContent(getLocalizedMessage('ZVP_AD_NOTIFICATION', { X_SECONDS: seconds }));
    else this.fade.hide();
    return seconds > 0;
  }

  private discard(): void {
    this.events.unlisten(this.progressKey);
    this.progressKey = 0;
    this.fade.hide();
  }
}
