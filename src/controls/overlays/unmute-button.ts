/*
 * Shows a button over a video that was started without sound, and removes it once that muting
 * ends. The event 'mutedautoplaychange' opens and closes it, and a click on it turns on the sound.
 * Impression and click are each logged at most once, however often the button comes back.
 */
import type { PlayerModuleApi } from '../../player/api/module-api';
import {
  getPlayerConfig,
  logPlayerEvent,
  logVisualElementClick,
  registerVisualElement,
  setVisualElementShown,
} from '../../player/modules/player-facade';
import { StateFlag } from '../../player/state/player-state';
import { getLocalizedMessage } from '../../player/view/messages';
import { passFocusOn } from '../../ui/focus-passing';
import { makeVolumeMutedDarkIcon } from '../../ui/icons';
import type { PlayerConfig } from '../../videodata/player-config';
import { PopupMenu } from '../popup-menu';

const FADE_MS = 100;
/** The service's number for this kind of button. */
const VISUAL_ELEMENT_TYPE = 51663;

/** Offers to turn on the sound. Shown if the browser allowed the video to start only without sound. */
export class UnmuteButton extends PopupMenu {
  /**
   * Neither flag is ever reset. This one also tells `withdraw` whether the button has been offered
   * at all.
   */
  private isImpressionLogged = false;
  private isClickLogged = false;

  constructor(api: PlayerModuleApi) {
    // Computed from the `api` parameter, since the template needs it before `super` returns.
    const animation = getAnimationClasses(getPlayerConfig(api));
    super(
      api,
      {
        tag: 'button',
        classes: ['zvp-unmute', 'zvp-popup', 'zvp-button', ...animation],
        children: [
          {
            tag: 'div',
            class: 'zvp-unmute-inner',
            children: [
              { tag: 'div', class: 'zvp-unmute-icon', children: [makeVolumeMutedDarkIcon()] },
              { tag: 'div', class: 'zvp-unmute-text', text: getLocalizedMessage('ZVP_TAP_TO_UNMUTE_SHORT') },
              animation.length ? { tag: 'div', class: 'zvp-unmute-box' } : null,
            ],
          },
        ],
      },
      FADE_MS,
    );
    const { experiments } = getPlayerConfig(api);
    if (!experiments.isEnabled('muted_autoplay_unmute_interaction_logging_killswitch')) {
      registerVisualElement(api, this.element, this, VISUAL_ELEMENT_TYPE);
    }
    this.listen('click', () => {
      api.unMute();
      this.logUnmuteClick();
    });
    this.playerEvents.listen('mutedautoplaychange', (isMuted) => (isMuted ? this.offer() : this.withdraw()));
    this.playerEvents.listen('presentingplayerstatechange', (change) => {
      // Calls `close` rather than `withdraw`, so the end of the video isn't logged as a click.
      if (api.isMutedByMutedAutoplay() && change.getStateFlagChange(StateFlag.Ended) > 0) this.close();
    });
    // A new popup counts as open, so it is closed first. It is then offered at once if the muting
    // began before the listener was added.
    this.hide();
    if (api.isMutedByMutedAutoplay()) this.offer();
  }

  private offer(): void {
    this.logUnmuteImpression();
    // Without an anchor, opening the popup neither moves the focus nor marks a button as expanded.
    this.showAnchored(null);
  }

  private withdraw(): void {
    // Sound turned on in another way counts as a click too, if the button was offered. After a
    // real click, `isClickLogged` prevents a second entry.
    if (this.isImpressionLogged) this.logUnmuteClick();
    // `close` returns the focus only to an anchor, and this popup has none.
    passFocusOn(this.element);
    this.close();
  }

  private logUnmuteImpression(): void {
    if (this.isImpressionLogged) return;
    this.isImpressionLogged = true;
    logPlayerEvent(this.api, 'mutedAutoplayImpression');
    setVisualElementShown(this.api, this.element, true);
  }

  private logUnmuteClick(): void {
    if (this.isClickLogged) return;
    this.isClickLogged = true;
    logPlayerEvent(this.api, 'mutedAutoplayClick');
    logVisualElementClick(this.api, this.element);
  }
}

/**
 * 'none' gives an empty list, which also drops the box from the template. 'expand' gives
 * 'zvp-unmute-animated' and 'zvp-unmute-expand', and an unknown variant only the first.
 */
function getAnimationClasses({ experiments }: PlayerConfig): string[] {
  const variant = experiments.getString('mweb_muted_autoplay_animation');
  if (variant === 'none') return [];
  const isKnown = variant === 'expand' || variant === 'shrink';
  return isKnown ? ['zvp-unmute-animated', `zvp-unmute-${variant}`] : ['zvp-unmute-animated'];
}
