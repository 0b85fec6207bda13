/*
 * Builds a sound button from `muteToggleTemplate` and turns clicks into requests: a click raises
 * an event chosen by `isMuted`, and the button's look changes once the owner answers with
 * `setMuted`.
 */
import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { translateMessage } from '../../../base/page/message-table';
import { UiElement } from '../../../ui/ui-component';
import { muteToggleTemplate } from './overlay-templates';

/** A button to mute or unmute the ad. It changes its icon only when the owner calls `setMuted`. */
export class MuteToggleButton extends EventDispatcher {
  private readonly ui = this.registerDisposable(new UiElement(muteToggleTemplate()));
  readonly element = this.ui.element;
  private isMuted = false;
  private readonly sources = this.registerDisposable(new ListenerGroup(this));

  constructor() {
    super();
    // Needed here because the template contains both icons and `setMuted(false)` returns early on
    // a new button, so nothing else would hide the muted icon or set the first label.
    this.updateMuteIcons();
    this.sources.listen(this.element, 'click', () =>
      this.dispatchEvent(this.isMuted ? 'videoUnmuteClicked' : 'videoMuteClicked'),
    );
  }

  setMuted(isMuted: boolean): void {
    if (isMuted === this.isMuted) return;
    this.isMuted = isMuted;
    this.updateMuteIcons();
  }

  private updateMuteIcons(): void {
    const { videoAdUiMutedIcon, videoAdUiUnmutedIcon } = this.ui.namedElements;
    videoAdUiMutedIcon.style.display = this.isMuted ? 'block' : 'none';
    videoAdUiUnmutedIcon.style.display = this.isMuted ? 'none' : 'block';
    this.element.setAttribute('aria-label', translateMessage(this.isMuted ? 'Unmute' : 'Mute'));
  }
}
