/*
 * Shows a status text with an icon over the player while the presenting player is the remote one,
 * and fades it out otherwise. Each state change of the presenting player leads to `followState`,
 * which sets the style classes, fills in the text from `describeStatus` and starts the fade. The
 * constructor runs the same step once, so an overlay created during remote playback is right from
 * the start.
 */
import { setElementClass } from '../../base/dom/element-classes';
import { translateMessage } from '../../base/page/message-table';
import { PlayerTypes } from '../../base/values/player-numbers';
import { PlayerElement } from '../../controls/player-element';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getPlayerRootElement, getPresentingPlayerState } from '../../player/modules/player-facade';
import { type PlayerState, StateFlag } from '../../player/state/player-state';
import { substitutePlaceholders } from '../../player/view/messages';
import { FadeAnimation } from '../../ui/fade-animation';
import { makeCastOnIcon } from '../../ui/icons';
import type { Receiver } from './client/second-screen-client';

const FADE_MS = 250;

/** Shows over the still picture on which screen the video plays. */
export class RemoteStatusOverlay extends PlayerElement {
  private readonly fade = this.registerDisposable(new FadeAnimation(this, FADE_MS));

  constructor(api: PlayerModuleApi) {
    super(api, {
      tag: 'div',
      class: 'zvp-remote',
      children: [
        {
          tag: 'div',
          class: 'zvp-remote-display-status',
          children: [
            { tag: 'div', class: 'zvp-remote-display-status-icon', children: [makeCastOnIcon()] },
            {
              tag: 'div',
              class: 'zvp-remote-display-status-text',
              attributes: { dir: 'auto' },
              text: '{{statustext}}',
            },
          ],
        },
      ],
    });
    this.playerEvents.listen('presentingplayerstatechange', ({ state }) => this.followState(state));
    this.followState(getPresentingPlayerState(api));
  }

  private followState(state: PlayerState): void {
    const { api, fade } = this;
    const isOnScreen = api.getPresentingPlayerType() === PlayerTypes.Remote;
    setElementClass(getPlayerRootElement(api).element, 'zvp-plays-on-screen', isOnScreen);
    // Leaves before the receiver is read, since its name is needed only during remote playback.
    // The old text stays in place while the overlay fades out.
    if (!isOnScreen) {
      fade.hide();
      return;
    }
    setElementClass(this.element, 'zvp-remote-on-error', state.isError());
    const { name } = api.getOption('remote', 'currentReceiver') as Receiver;
    this.updateValue('statustext', describeStatus(state, name));
    fade.show();
  }
}

export function describeStatus(state: PlayerState, screenName: string): string {
  return substitutePlaceholders(chooseText(state), { RECEIVER_NAME: screenName });
}

/**
 * The error check comes first, so an error is shown whatever other flags are set. Paused counts as
 * playing, and the remaining states, such as unstarted, give the "Connected" text. The placeholder
 * is part of the message key and is replaced only after translation.
 */
function chooseText(state: PlayerState): string {
  if (state.isError()) return translateMessage('Error on $RECEIVER_NAME');
  if (state.isPlaying() || state.hasStateFlag(StateFlag.Paused)) return translateMessage('Playing on $RECEIVER_NAME');
  return translateMessage('Connected to $RECEIVER_NAME');
}
