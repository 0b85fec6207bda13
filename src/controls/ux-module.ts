import { logWarning } from '../base/logging/error-log';
import { isCssClassHidden } from '../media/mime-support';
import { getModuleManager, getPlayerConfig } from '../player/modules/player-facade';
import { PlayerModule } from '../player/modules/player-module';
import { DesktopChrome } from './desktop-chrome';

/** The style sheet hides these, so that the player can tell what it has brought. */
const SHEET_PROBE = 'zvp-normal-css-loaded';
const SPRITES_PROBE = 'zvp-sprite-mode-css-loaded';

/** Brings the controls into a player, which may be playing already. They stay for all its videos. */
export class UxModule extends PlayerModule {
  layout: DesktopChrome | undefined;

  override shouldUnloadOnVideoChange(): boolean {
    return false;
  }

  init(): void {
    this.load();
    if (isCssClassHidden(SHEET_PROBE)) this.createLayout();
    else this.awaitStyleSheet();
  }

  /** Without it there would be a heap of bare buttons. */
  private awaitStyleSheet(): void {
    const check = ({ target }: Event) => {
      if (!(target instanceof HTMLLinkElement) || !isCssClassHidden(SHEET_PROBE)) return;
      stop();
      this.createLayout();
    };
    const stop = () => document.removeEventListener('load', check, true);
    document.addEventListener('load', check, true);
    this.addDisposeCallback(stop);
  }

  private createLayout(): void {
    this.layout = new DesktopChrome(this);
    getModuleManager(this.api).removeFallbackControls();
    this.api.application.events.raiseInternalEvent('controlsready');
    this.checkIconMode();
  }

  private checkIconMode(): void {
    const { useSpriteIcons, isMobile } = getPlayerConfig(this.api);
    if (!useSpriteIcons || isCssClassHidden(SPRITES_PROBE)) return;
    const values = `playerInSpriteMode: true, spriteModeCssServed: false, isMobile: ${isMobile}`;
    logWarning(new Error(`Player sprite mode mismatch. ${values}`));
  }
}
