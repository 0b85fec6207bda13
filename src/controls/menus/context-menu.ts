import { hasElementClass, setElementClass } from '../../base/dom/element-classes';
import { getEventPathTarget, isEventDefaultPrevented } from '../../base/dom/normalized-event';
import {
  getPlayerConfig,
  getPlayerRootElement,
  registerVisualElement,
  setVisualElementShown,
} from '../../player/modules/player-facade';
import { Layer } from '../../player/view/layers';
import type { ControlsHost } from '../controls-host';
import { ContextMenuPanel } from './context-menu-panel';
import { PanelMenu } from './panel-menu';

const VISUAL_ELEMENT_TYPE = 28656;

/**
 * The menu of a right click on the player. A second right click opens the browser's menu. The element is in the page's
 * body, so that a small player doesn't cut it off.
 */
export class ContextMenu extends PanelMenu {
  private readonly root = getPlayerRootElement(this.api);
  private rootPanel: ContextMenuPanel | undefined;
  private previousFocus: HTMLElement | null = null;

  constructor(private readonly host: ControlsHost) {
    super(host.api, 'zvp-contextmenu');
    registerVisualElement(this.api, this.element, this, VISUAL_ELEMENT_TYPE);
    this.playerEvents.listen('fullscreentoggled', () => this.hide());
    this.playerEvents.listen('pageTransition', () => this.close());
    this.subscribe('show', (shown) => this.onShown(shown));
    this.hide();
  }

  override show(): void {
    if (!this.rootPanel) {
      this.rootPanel = this.registerDisposable(new ContextMenuPanel(this.host, this));
      this.pushPanel(this.rootPanel);
    }
    this.rootPanel.refresh();
    super.show();
  }

  private onShown(shown: boolean): void {
    setVisualElementShown(this.api, this.element, shown);
    this.rootPanel?.setCopyItemsShown(shown);
    if (!shown && this.element.contains(document.activeElement)) (this.previousFocus ?? this.root).focus();
  }

  /** Opens the menu where the viewer has clicked. */
  onPlayerContextMenu(event: MouseEvent): void {
    this.attachContextMenu();
    const { activeElement } = document;
    this.previousFocus = this.root.element.contains(activeElement) ? (activeElement as HTMLElement) : null;
    this.showAnchored(null);
    this.placeAt(event.clientX + 1, event.clientY + 1);
    this.windowListeners.listen(document, 'contextmenu', this.onDocumentContextMenu);
    // A menu that was opened by keyboard gets the focus, so that the next keys control it.
    if (event.button < 0 || hasElementClass(this.root.element, 'zvp-probably-keyboard-focus')) this.focus();
  }

  /** Puts the menu into the page's body, or into the player in fullscreen, where the rest of the page is invisible. */
  private attachContextMenu(): void {
    const { api, element, host } = this;
    if (api.isFullscreen()) this.root.insertIntoPlayerLayer(element, Layer.ContextMenu);
    else document.body.appendChild(element);
    setElementClass(element, 'zvp-dni', Boolean(api.getVideoData()?.isDni));
    setElementClass(element, 'zvp-touch-mode', host.isTouchMode());
    setElementClass(element, 'zvp-big-mode', host.isBigMode());
  }

  /** Moves the menu to a position in pixels from the window's corner, but keeps it within the window. */
  private placeAt(x: number, y: number): void {
    const { style } = this.element;
    style.left = style.top = '0';
    // In CSS, the position counts from an ancestor, which may not begin at the window's corner. To find the difference,
    // the menu is measured at position 0.
    const { left, top, width, height } = this.element.getBoundingClientRect();
    const { clientWidth, clientHeight } = document.documentElement;
    style.left = `${Math.max(0, Math.min(x, clientWidth - width)) - left}px`;
    style.top = `${Math.max(0, Math.min(y, clientHeight - height)) - top}px`;
  }

  private onDocumentContextMenu(event: MouseEvent): void {
    if (isEventDefaultPrevented(event)) return;
    if (!this.element.contains(getEventPathTarget(event) as Element | null)) this.close();
    if (getPlayerConfig(this.api).disableNativeContextMenu) event.preventDefault();
  }
}
