import { DomListenerGroup } from '../base/dom/dom-listener-group';
import { isPlainLeftClick } from '../base/dom/normalized-event';
import type { PlayerModuleApi } from '../player/api/module-api';
import { getPlayerChrome, getPlayerRootElement } from '../player/modules/player-facade';
import { PlayerListeners } from '../player/modules/player-listeners';
import { FadeAnimation } from '../ui/fade-animation';
import { PublishingUiElement, type UiTemplate } from '../ui/ui-component';

export type PopupTopics = { show: [shown: boolean] };

/** A menu or small dialog over the player. It opens at a button and hands the keyboard's focus back to it. */
export class PopupMenu extends PublishingUiElement<PopupTopics> {
  /** The button that the popup was opened from. */
  protected anchorElement: HTMLElement | null = null;
  private readonly fadeAnimation: FadeAnimation;
  /** Active while the popup is open. */
  protected readonly windowListeners = this.registerDisposable(new DomListenerGroup(this));
  protected readonly playerEvents: PlayerListeners;
  private resizeKey = 0;
  /** False as soon as the popup starts to fade out. */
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

  /** With `followResize` the frame places the popup at its anchor, now and whenever the player changes its size. */
  showAnchored(anchor: HTMLElement | null, followResize = false): void {
    // Called before the rest, because this hides a popup that is still fading out, which resets `anchorElement`.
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
    // A popup that was opened by keyboard takes the focus from its button.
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

  /** Fades out. */
  close(): void {
    this.endShow();
    this.fadeAnimation.hide();
  }

  override hide(): void {
    this.endShow();
    super.hide();
  }

  private endShow(): void {
    // Called before `releaseAnchor`, because this lets the frame show the button again: a hidden one can't take the
    // focus.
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
        // If the button can't take the focus, because it is hidden or gone, the player keeps it.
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
   * Ignores clicks on the anchor, which closes the popup itself. The event's path is used because a clicked row may
   * have left the page.
   */
  private handleOutsideClick(event: MouseEvent): void {
    const path = event.composedPath();
    const isOwn = path.includes(this.element) || (this.anchorElement && path.includes(this.anchorElement));
    if (!isOwn && isPlainLeftClick(event)) this.close();
  }
}
