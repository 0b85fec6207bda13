import { Throttle } from '../../base/timing/call-limits';
import { type PlayerState, StateFlag } from '../../player/state/player-state';
import { FadeAnimation } from '../../ui/fade-animation';
import type { UiTemplate } from '../../ui/ui-component';
import type { Storyboard } from '../../videodata/storyboard';
import type { ControlsHost } from '../controls-host';
import { PlayerElement } from '../player-element';

/** The previews appear after this delay, so that a mere click doesn't show them. */
const SHOW_DELAY_MS = 200;
const FADE_MS = 100;
const PREFETCH_INTERVAL_MS = 250;

/**
 * Base class of previews that show small pictures of the video (its "storyboard") while the viewer drags the play head.
 */
export abstract class DragPreview extends PlayerElement {
  protected storyboard: Storyboard | null = null;
  protected playerSize = { width: 0, height: 0 };
  private subscription = 0;
  private readonly fade = this.registerDisposable(new FadeAnimation(this, FADE_MS));
  private readonly prefetchThrottle = this.registerDisposable(
    new Throttle(() => this.storyboard && this.prefetch(this.storyboard), PREFETCH_INTERVAL_MS),
  );

  constructor(
    protected readonly host: ControlsHost,
    template: UiTemplate,
  ) {
    super(host.api, template);
    this.playerEvents.listen('presentingplayerstatechange', ({ state }) => this.followState(state));
    this.playerEvents.listen('progresssync', () => this.draw());
    this.playerEvents.listen('appresize', (size) => {
      this.playerSize = size;
      this.forgetPictures();
      this.draw();
    });
  }

  followState(state: PlayerState): void {
    if (state.hasStateFlag(StateFlag.SeekPending)) this.start();
    else if (!this.visible || !this.outlastsDrag(state)) this.fade.hide();
  }

  /** Draws the picture of the time to which the viewer drags. */
  protected abstract drawCurrent(storyboard: Storyboard): void;
  /** Makes the next drawing replace all pictures, because their size has changed or sharper ones are loaded. */
  protected abstract forgetPictures(): void;
  /** Requests sharper versions of the visible pictures. */
  protected abstract prefetch(storyboard: Storyboard): void;

  protected outlastsDrag(_state: PlayerState): boolean {
    return false;
  }

  private start(): void {
    const storyboard = this.api.getVideoData()?.getStoryboard();
    if (!storyboard?.levels.length) return;
    // `show` must come first: it ends a preview that is still fading out.
    this.fade.show(SHOW_DELAY_MS);
    if (storyboard === this.storyboard) return;
    this.stop();
    this.storyboard = storyboard;
    this.playerSize = this.api.getPlayerSize();
    this.subscription = storyboard.subscribe('l', () => {
      this.forgetPictures();
      this.draw();
    });
    this.draw();
  }

  private draw(): void {
    if (!this.storyboard) return;
    this.drawCurrent(this.storyboard);
    this.prefetchThrottle.fire();
  }

  private stop(): void {
    if (!this.storyboard) return;
    this.storyboard.unsubscribeByKey(this.subscription);
    this.storyboard = null;
    this.prefetchThrottle.stop();
    this.forgetPictures();
  }

  override hide(): void {
    super.hide();
    this.stop();
  }

  protected override releaseResources(): void {
    this.stop();
    super.releaseResources();
  }
}
