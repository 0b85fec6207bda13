import { getFirstAvailableProperty } from '../../base/dom/vendor-properties';
import { exitFullscreen, getFullscreenElement, isFullscreenEnabled } from '../../base/page/fullscreen-interface';
import { isBrisaBrowser, userAgentContains } from '../../base/page/user-agent';
import { isSameRect, type Size } from '../../base/values/geometry';
import { FullscreenMode } from '../state/player-visibility';
import type { ApplicationContext, Rect } from './application-context';

/** A window that covers less than this share of the screen counts as floating above other applications. */
const FLOATING_WINDOW_SHARE = 0.33;

const REQUESTS = ['requestFullscreen', 'webkitRequestFullscreen', 'mozRequestFullScreen', 'msRequestFullscreen'];

type Orientation = 'portrait' | 'landscape';

/**
 * The type of `screen.orientation`, with the method `lock` that TypeScript's own type lacks. Some browsers don't have
 * this method.
 */
interface LockableOrientation {
  readonly type: string;
  lock?(orientation: Orientation): Promise<void> | undefined;
  unlock(): void;
}

/** Follows the fullscreen state and the size of the player, and locks the screen's orientation to fit the picture. */
export class Fullscreen {
  private mode: FullscreenMode = FullscreenMode.None;
  private isOrientationLocked = false;
  private lastContent: Rect | null = null;
  private lastSize: Size | null = null;

  constructor(private readonly application: ApplicationContext) {}

  getFullscreenMode(): FullscreenMode {
    return this.isVisibilityInCharge() ? this.application.visibility.fullscreenMode : this.mode;
  }

  isFullscreen(): boolean {
    return this.application.visibility.isFullscreen();
  }

  /** Enters or leaves fullscreen. If the browser doesn't offer fullscreen, sends the host page an event instead. */
  toggle(): void {
    const { events, rootView } = this.application;
    const isFullscreen = this.isFullscreen();
    if (!isFullscreenEnabled()) events.raiseApiEvent('onFullscreenToggled', isFullscreen);
    else if (isFullscreen) exitFullscreen(this.findOwnElement() ?? rootView.element);
    else getFirstAvailableProperty<() => unknown>(REQUESTS, rootView.element)?.call(rootView.element);
  }

  private isVisibilityInCharge(): boolean {
    return this.application.config.experiments.isEnabled('html5_new_vis_fullscreen_and_airplay');
  }

  applyFullscreenMode(mode: FullscreenMode): void {
    const { config, csiTimer, events, rootView, visibility } = this.application;
    const isFullscreen = mode !== FullscreenMode.None;
    const isToggled = (this.getFullscreenMode() !== FullscreenMode.None) !== isFullscreen;
    if (!this.isVisibilityInCharge()) {
      this.mode = mode;
      config.isFullscreen = isFullscreen;
    }
    if (visibility.fullscreenMode !== mode) {
      visibility.fullscreenMode = mode;
      visibility.updateVisibilityState();
    }
    rootView.updatePlayerSize();
    if (!isToggled) return;
    csiTimer.tick('fsc');
    events.raiseInternalEvent('fullscreentoggled', isFullscreen);
    events.raiseApiEvent('onFullscreenChange', this.describeChange(isFullscreen));
  }

  private describeChange(fullscreen: boolean): Record<string, unknown> {
    const { players, playlists } = this.application;
    const { videoId } = players.getMainVideoData();
    const change = { fullscreen, videoId, time: players.getCurrentTime() };
    const listId = playlists.playlist?.getPlaylistId();
    return listId ? { ...change, listId } : change;
  }

  /** Called when another element of the document begins to fill the screen, or none does any more. */
  onFullscreenChange(): void {
    this.followDocument();
    const element = getFullscreenElement();
    this.updateOrientationLock(element !== null && this.application.rootView.element.contains(element));
  }

  private followDocument(): void {
    this.applyFullscreenMode(this.findOwnElement() ? FullscreenMode.Document : FullscreenMode.None);
  }

  /**
   * Returns the element of this player that fills the screen, or null. This is the media element if the viewer has used
   * the browser's own fullscreen button.
   */
  private findOwnElement(): Element | null {
    const { config, elements, rootView } = this.application;
    const element = getFullscreenElement();
    const isMediaOwn = rootView.usesBrowserControls || config.experiments.isEnabled('html5_media_fullscreen');
    const isOwn = element === rootView.element || (isMediaOwn && element === elements.mediaElement?.getElement());
    return isOwn ? element : null;
  }

  onWindowResize(): void {
    const { config, elements, players } = this.application;
    if (this.getFullscreenMode() !== FullscreenMode.Faux) this.followDocument();
    if (config.blocksPictureInPicture && !players.getVideoData().backgroundable && isFloatingWindow()) {
      elements.mediaElement?.exitElementFullscreen();
    }
  }

  /**
   * Called when the player's size or the picture's place may have changed. Players then choose their formats by the
   * picture's size, and the controls adapt to the player's size.
   */
  onContentResize(size: Size): void {
    const { events, rootView } = this.application;
    const content = rootView.computeVideoContentRect();
    if (!this.lastContent || !isSameRect(content, this.lastContent)) {
      this.lastContent = content;
      this.adaptPlayers();
      if (this.getFullscreenMode() === FullscreenMode.Document && this.isOrientationLocked) {
        this.updateOrientationLock(true);
      }
    }
    if (this.lastSize && isSameSize(size, this.lastSize)) return;
    this.lastSize = size;
    events.raiseInternalEvent('appresize', size);
  }

  private adaptPlayers(): void {
    const { mainPlayer, presentingPlayer } = this.application.players;
    presentingPlayer?.quality.applyQualityConstraint('r');
    if (mainPlayer !== presentingPlayer) mainPlayer.quality.applyQualityConstraint('r');
  }

  updateOrientationLock(entering: boolean): void {
    const orientation = window.screen.orientation as LockableOrientation | undefined;
    const isWanted = this.application.config.experiments.isEnabled('lock_fullscreen2');
    if (!isWanted || !orientation?.lock || (isBrisaBrowser() && userAgentContains('windows'))) return;
    if (entering) {
      this.lockOrientation(orientation);
    } else if (this.isOrientationLocked) {
      this.isOrientationLocked = false;
      orientation.unlock();
    }
  }

  private lockOrientation(screen: LockableOrientation): void {
    const current = screen.type.startsWith('portrait') ? 'portrait' : 'landscape';
    const wanted = chooseOrientation(this.application.rootView.getVideoAspectRatio()) ?? current;
    if (this.isOrientationLocked && wanted === current) return;
    // Ignores a refusal by the browser: the screen then still turns with the device.
    screen.lock!(wanted)?.catch(() => {});
    this.isOrientationLocked = true;
  }
}

function chooseOrientation(aspectRatio: number): Orientation | undefined {
  if (aspectRatio < 1) return 'portrait';
  return aspectRatio > 1 ? 'landscape' : undefined;
}

function isFloatingWindow(): boolean {
  const { outerWidth, outerHeight, screen } = window;
  return outerWidth * outerHeight < FLOATING_WINDOW_SHARE * screen.width * screen.height;
}

function isSameSize(a: Size, b: Size): boolean {
  return a.width === b.width && a.height === b.height;
}
