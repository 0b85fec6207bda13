import { logError, logWarning } from '../base/logging/error-log';
import { TaskSteps } from '../base/timing/task-steps';
import { getModuleManager, getPlayerConfig } from '../player/modules/player-facade';
import { PlayerModule } from '../player/modules/player-module';
import { DesktopChrome } from './desktop-chrome';
import { findFreeMediaSession, MediaSessionBridge } from './frame/media-session-bridge';
import { isCssClassHidden, whenStyled } from './style-sheet-wait';

/**
 * The style sheet that contains the icons as images hides elements with this class. So the player can tell whether it
 * is loaded.
 */
const SPRITES_PROBE = 'zvp-sprite-mode-css-loaded';

/** Adds the controls to a player, which may already be playing. The controls stay when another video is loaded. */
export class UxModule extends PlayerModule {
  layout: DesktopChrome | undefined;

  override shouldUnloadOnVideoChange(): boolean {
    return false;
  }

  init(): void {
    this.load();
    whenStyled(this, () => getModuleManager(this.api).whenControlsMayChange(() => this.createLayout()));
  }

  private createLayout(): void {
    if (this.isDisposed()) return;
    const modules = getModuleManager(this.api);
    const layout = new DesktopChrome(this);
    const steps = [...layout.steps, () => this.useLayout(layout)];
    this.registerDisposable(new TaskSteps(steps, (error) => modules.onModuleError('ux', error)));
  }

  /**
   * Replaces the simple controls, which were shown until now, with the finished ones, so that the viewer sees only one
   * change.
   */
  private useLayout(layout: DesktopChrome): void {
    const modules = getModuleManager(this.api);
    layout.start();
    this.layout = layout;
    modules.removeFallbackControls();
    this.api.application.events.raiseInternalEvent('controlsready');
    const unseenParts = [
      () => this.addMediaSession(),
      () => modules.prefetchNearbyModules(),
      () => this.checkIconMode(),
    ];
    this.registerDisposable(new TaskSteps(unseenParts, logError));
  }

  private addMediaSession(): void {
    const { experiments } = getPlayerConfig(this.api);
    const session = experiments.isEnabled('disable_mediasession2') ? null : findFreeMediaSession();
    if (session) this.registerDisposable(new MediaSessionBridge(this.api, session));
  }

  private checkIconMode(): void {
    const { useSpriteIcons, isMobile } = getPlayerConfig(this.api);
    if (!useSpriteIcons || isCssClassHidden(SPRITES_PROBE)) return;
    const values = `playerInSpriteMode: true, spriteModeCssServed: false, isMobile: ${isMobile}`;
    logWarning(new Error(`Player sprite mode mismatch. ${values}`));
  }
}
