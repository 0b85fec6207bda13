import { DomListenerGroup } from '../base/dom/dom-listener-group';
import { isPlainLeftClick } from '../base/dom/normalized-event';
import type { PlayerModuleApi } from '../player/api/module-api';
import { getPlayerChrome, getPlayerRootElement } from '../player/modules/player-facade';
import { PlayerListeners } from '../player/modules/player-listeners';
import { FadeAnimation } from '../ui/fade-animation';
import { PublishingUiElement, type UiTemplate } from '../ui/ui-component';

export type PopupTopics = { show: [shown: boolean] };

/**
 * A menu or small dialog over the player. It opens from a button, and gives the keyboard's focus back to the button
 * when it closes.
 */
export class PopupMenu extends PublishingUiElement<PopupTopics> {
  /** The button from which the popup was opened. */
  protected anchorElement: HTMLElement | null = null;
  private readonly fadeAnimation: FadeAnimation;
  /** Listeners that close the popup, such as for clicks outside. Active while the popup is open. */
  protected readonly windowListeners = this.registerDisposable(new DomListenerGroup(this));
  protected readonly playerEvents: PlayerListeners;
  private resizeKey = 0;
  /** True while the popup is open. False from the start of the fade that closes it. */
  private shown = true;

  /** A new popup counts as open. To start with a closed one, call `hide`. */
  constructor(
    readonly api: PlayerModuleApi,
    template: UiTemplate,
    fadeDuration: number,
    private readonly closeOnOutsideClick = false,
  ) {
    super(template);
    this.playerEvents = this.registerDisposable(new PlayerListeners(api));
    this.fadeAnimation = this.registerDisposable(new FadeAnimation(this, fadeDuration, true));
  }

  isPopupShown(): boolean {
    return this.shown;
  }

  isOpenedFrom(container: Element): boolean {
    return container.contains(this.anchorElement);
  }

  private setShown(shown: boolean): void {
    if (shown === this.shown) return;
    this.shown = shown;
    this.publish('show', shown);
  }

  /**
   * Opens the popup from a button. With `followResize`, the popup is placed beside the button, now and whenever the
   * player changes its size.
   */
  showAnchored(anchor: HTMLElement | null, followResize = false): void {
    // `show` must come before `anchorElement` is set: if the popup is still fading out, `show` hides it first, which
    // resets `anchorElement`.
    this.fadeAnimation.show();
    this.anchorElement = anchor;
    if (followResize) {
      this.resizeKey ||= this.playerEvents.listen('appresize', () => this.reposition());
      this.reposition();
    } else {
      this.stopFollowingResize();
    }
    if (!anchor) return;
    anchor.setAttribute('aria-expanded', 'true');
    // If the popup was opened by keyboard, it gets the focus.
    if (anchor.contains(document.activeElement)) this.focus();
  }

  toggle(anchor: HTMLElement | null, followResize = false): void {
    if (this.isPopupShown()) this.close();
    else this.showAnchored(anchor, followResize);
  }

  override show(): void {
    super.show();
    if (this.closeOnOutsideClick) {
      this.windowListeners.removeAllDomListeners();
      this.windowListeners.listen(window, 'blur', this.close);
      this.windowListeners.listen(document, 'click', this.handleOutsideClick);
    }
    this.setShown(true);
  }

  /** Closes the popup with a fade. `hide` closes it at once. */
  close(): void {
    this.endShow();
    this.fadeAnimation.hide();
  }

  override hide(): void {
    this.endShow();
    super.hide();
  }

  private endShow(): void {
    // `setShown` must come first. It tells the controls to show the button again, and only a visible button can get the
    // focus back.
    this.setShown(false);
    this.releaseAnchor();
  }

  private reposition(): void {
    if (this.anchorElement) getPlayerChrome(this.api)?.positionPopup(this.element, this.anchorElement);
  }

  private releaseAnchor(): void {
    const anchor = this.anchorElement;
    this.anchorElement = null;
    if (anchor) {
      if (this.element.contains(document.activeElement)) {
        // The player gets the focus first, and keeps it if the button is hidden or removed.
        getPlayerRootElement(this.api).focus();
        anchor.focus();
      }
      anchor.removeAttribute('aria-expanded');
    }
    this.windowListeners.removeAllDomListeners();
    this.stopFollowingResize();
  }

  private stopFollowingResize(): void {
    this.playerEvents.unlisten(this.resizeKey);
    this.resizeKey = 0;
  }

  /**
   * Closes the popup after a click outside. Ignores clicks on its button, which closes the popup itself. `composedPath`
   * is used because a click may have removed the clicked row from the page.
   */
  private handleOutsideClick(event: MouseEvent): void {
    const path = event.composedPath();
    const isOwn = path.includes(this.element) || (this.anchorElement && path.includes(this.anchorElement));
    if (!isOwn && isPlainLeftClick(event)) this.close();
  }
}
