/*
 * Shows the dialog that belongs to a clicked element and holds it, with its root, until it has
 * been dismissed. Root and dialog refer to each other through properties, because the dialog is
 * moved out of the root on first use. The hide topic, a click beside the dialog and `unregister`
 * just ask the dialog to dismiss itself. The clean-up follows in `onDismissed`, which the dialog
 * calls back, and only then can `show` open another one.
 */
import { listenDomEvent, unlistenDomEvent } from '../../../base/dom/dom-events';
import { makeSingleton } from '../../../base/events/disposable';
import { publishGlobalTopic, subscribeGlobalTopic, unsubscribeGlobalKeys } from '../../../base/events/global-topics';
import { Dialog } from './dialog';
import { findAtOrAbove, findInside, isDisabled, isElementVisible, listInside } from './element-functions';
import { WidgetBehavior } from './widget-behavior';

/** Other scripts of the page use these properties, so their names are fixed. */
interface OverlayRoot extends HTMLElement {
  overlayContentNode?: DialogElement;
}
interface DialogElement extends HTMLElement {
  /**
   * Leads from an element inside the moved dialog back to the root, which is no longer among its
   * ancestors.
   */
  overlayParentNode?: OverlayRoot;
}

/** Opens the dialog that belongs to an element. Only one is open at a time. */
export class OverlayWidget extends WidgetBehavior {
  static readonly getInstance = /* @__PURE__ */ makeSingleton(OverlayWidget);
  private shownDialog: Dialog | null = null;
  private overlayRoot: OverlayRoot | null = null;
  private baseClickKey = '';
  /**
   * 0 means that there is no subscription. `listenForHide` relies on this.
   */
  private hideTopicKey = 0;

  constructor() {
    super('overlay');
  }

  register(): void {
    this.addBehavior('click', this.show, 'target');
    this.addBehavior('click', this.hide, 'close');
    this.listenForHide();
  }

  override unregister(): void {
    super.unregister();
    this.closeOverlay();
    unsubscribeGlobalKeys(this.hideTopicKey);
    // Without the reset, a later `show` or `register` would take the old key for a live
    // subscription and not subscribe again.
    this.hideTopicKey = 0;
  }

  show(element: HTMLElement): void {
    if (this.shownDialog) return;
    const { root, dialogElement } = this.findDialog(element);
    if (!root || !dialogElement) return;
    const ignoresShortcuts = Boolean(this.getData(root, 'disable-shortcuts'));
    const dialog = new Dialog(dialogElement, ignoresShortcuts);
    this.shownDialog = dialog;
    this.overlayRoot = root;
    const foreground = findInside(dialogElement, 'zv-dialog-fg') ?? dialogElement;
    // The data can name several classes separated by spaces. Empty parts, as from a double space,
    // are dropped, because `classList.add` throws on an empty name.
    foreground.classList.add(
      ...(this.getData(root, 'overlay-class') ?? '').split(' ').filter(Boolean),
      this.getClassName(this.getData(root, 'overlay-style') || 'default'),
      this.getClassName(this.getData(root, 'overlay-shape') || 'default'),
    );
    dialog.show();
    // Follows `show`, because an element that isn't displayed can't take the focus.
    publishGlobalTopic('zv-uix-kbd-nav-move-to', foreground);
    this.listenForHide();
    dialog.onPostAll(() => this.onDismissed());
    // A dialog that disables shortcuts can't be dismissed by a click beside it either.
    if (!ignoresShortcuts && !this.getData(root, 'disable-outside-click-dismiss')) {
      const base = findInside(dialogElement, 'zv-dialog-base');
      this.baseClickKey = listenDomEvent(base, 'click', ({ target }) => {
        // Clicks inside the dialog bubble up to the base too, so only those whose target is the
        // base itself count.
        if ((target as Element).classList.contains('zv-dialog-base')) this.closeOverlay();
      });
    }
    this.runDataCallback(root, 'overlay-shown');
    publishGlobalTopic('zv-uix-overlay-shown', root);
  }

  hide(element: Element): void {
    if (!isDisabled(element)) publishGlobalTopic('zv-uix-overlay-hide');
  }

  closeOverlay(): void {
    this.shownDialog?.dismiss('overlayhide');
  }

  getDialogContent(root: OverlayRoot): HTMLElement | null {
    // Before the first opening the reference isn't set and the dialog still lies inside the root,
    // so the root is searched.
    return findInside(root.overlayContentNode ?? root, 'zv-dialog-content');
  }

  /** Returns the content of the open dialog. */
  getOverlayContent(): HTMLElement | null {
    const name = 'zv-dialog-fg-content';
    if (this.overlayRoot) return findInside(this.overlayRoot.overlayContentNode, name);
    // With no dialog open through this widget, takes the first content in the page whose dialog is
    // visible.
    return listInside(document, name).find((content) => isElementVisible(findAtOrAbove(content, 'zv-dialog'))) ?? null;
  }

  /**
   * Returns the element's dialog. On first use, moves it out of its place in the page, where others could cover or clip
   * it.
   */
  private findDialog(element: HTMLElement): { root?: OverlayRoot | null; dialogElement?: DialogElement | null } {
    const root: OverlayRoot | null = this.getRoot(element);
    if (!root) {
      // An element in a dialog that has moved has no root above it, so the way goes through the
      // dialog's own reference.
      const dialogElement: DialogElement | null = findAtOrAbove(element, 'zv-dialog');
      return { root: dialogElement?.overlayParentNode, dialogElement };
    }
    // Once the dialog has moved, this finds nothing, and the reference stored on the root is
    // returned instead.
    const dialogElement: DialogElement | null = findInside(root, 'zv-dialog');
    if (dialogElement) {
      document.getElementById('body-container')?.appendChild(dialogElement);
      root.overlayContentNode = dialogElement;
      dialogElement.overlayParentNode = root;
    }
    return { root, dialogElement: root.overlayContentNode };
  }

  /**
   * Starts to listen for events that close dialogs. Also runs if the page hasn't called `register`, because other
   * widgets open their dialogs through this one.
   */
  private listenForHide(): void {
    this.hideTopicKey ||= subscribeGlobalTopic('zv-uix-overlay-hide', () => this.closeOverlay());
  }

  private onDismissed(): void {
    // Kept in a local variable, because the fields are cleared before the callback runs. The
    // callback can therefore open the next dialog.
    const root = this.overlayRoot;
    unlistenDomEvent(this.baseClickKey);
    this.shownDialog?.dispose();
    this.shownDialog = null;
    this.overlayRoot = null;
    if (root) this.runDataCallback(root, 'overlay-hidden');
  }
}
