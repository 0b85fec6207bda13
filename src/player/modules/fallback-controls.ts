import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { isPlainLeftClick } from '../../base/dom/normalized-event';
import { Disposable } from '../../base/events/disposable';
import type { ApplicationContext } from '../app/application-context';

/** What viewers have until the player's own controls are there: a click plays and pauses. */
export class FallbackControls extends Disposable {
  constructor(private readonly application: ApplicationContext) {
    super();
    application.rootView.keepsLastPicture = true;
    const listeners = this.registerDisposable(new DomListenerGroup(this));
    listeners.listen(application.rootView, 'click', this.onClick);
  }

  /** The player's own ones may never come. */
  showBrowserControls(): void {
    const { config, modules } = this.application;
    if (!this.isDisposed() && config.controlsMode === '1' && !modules.controlsHidden) this.setBrowserControls(true);
  }

  private setBrowserControls(on: boolean): void {
    const { rootView } = this.application;
    rootView.usesBrowserControls = on;
    rootView.updateNativeControls();
  }

  private onClick(event: MouseEvent): void {
    const { commands, config, players, rootView, startUp } = this.application;
    // The browser's controls take the clicks on the picture themselves.
    if (rootView.videoElement?.controls || config.playbackUiDisabled || !isPlainLeftClick(event)) return;
    // A link of the end screen, for instance, must not start the video again.
    const target = event.target as Element;
    if (target !== rootView.element && !target.closest('.html5-video-container')) return;
    const player = players.presentingPlayer ?? players.mainPlayer;
    if (player.states.state.isEffectivelyPlaying()) {
      commands.pausePlayback();
    } else {
      startUp.startedByViewer = true;
      commands.startPlayback();
    }
  }

  protected override releaseResources(): void {
    const { rootView } = this.application;
    const wasVisible = rootView.isVideoVisible();
    rootView.keepsLastPicture = false;
    if (wasVisible !== rootView.isVideoVisible()) rootView.updatePlayerSize();
    this.setBrowserControls(false);
    super.releaseResources();
  }
}
