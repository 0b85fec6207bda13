/*
 * Shows an existing element as a modal dialog and restores the page when it closes. `show` saves
 * the focus, covers the page, hides players and outside frames and adds listeners; `dismiss`
 * undoes this and publishes events before and after, named by the reason. Background and body
 * classes are shared by the page's dialogs, so they go only when no dialog is visible any more. A
 * dialog can be shown and dismissed repeatedly until `dispose`, after which both do nothing.
 */
import { listenDelegatedByClass, listenDomEvent, unlistenDomEvent } from '../../../base/dom/dom-events';
import { getDataAttribute, setDataAttribute } from '../../../base/dom/element-data';
import type { DomEvent } from '../../../base/dom/normalized-event';
import { publishGlobalTopic, subscribeGlobalTopic, unsubscribeGlobalKeys } from '../../../base/events/global-topics';
import { PubSub } from '../../../base/events/pub-sub';
import { toWebUrl } from '../../../base/net/safe-urls';
import { getPageGlobal } from '../../../base/page/page-globals';
import { setGuardedTimeout } from '../../../base/timing/timers';
import { ButtonWidget } from './button';
import { ClickcardWidget } from './clickcard';
import {
  elementUid,
  findInside,
  hideElements,
  isDisabled,
  isElementVisible,
  isInside,
  listInside,
  removeData,
  showElements,
} from './element-functions';
import { HovercardWidget } from './hovercard';

/**
 * Serves as id and as class name. The one element with this id is reused by later dialogs.
 */
const BACKGROUND_ID = 'zv-dialog-bg';
/**
 * The data attribute of the dialog element that holds the key of the "player-added" subscription
 * while the dialog is open.
 */
const SUBSCRIPTION = 'player-ready-pubsub-key';
const TAB = 9;
const ESCAPE = 27;

/** Turns an element of the page into a modal dialog. The page's own scripts use this class as `zv.ui.Dialog`. */
export class Dialog {
  private foreground: HTMLElement | null;
  private focusTrap: HTMLElement | null;
  private dialogEvents: PubSub | null = new PubSub();
  /**
   * Listeners that last from the constructor to `dispose`, unlike `shownKeys`, which last from
   * `show` to `dismiss`.
   */
  private readonly setupKeys: string[];
  private shownKeys: string[] = [];
  /**
   * The element that had the focus before `show`. `dismiss` gives the focus back to it.
   */
  private previousFocus: HTMLElement | null = null;
  private disposed = false;

  /**
   * `disableShortcuts` turns off closing by Escape, but not the handling of Shift+Tab.
   * `keepBodyClass` and `keepPlayers` leave out the classes that `show` would set on the body.
   */
  constructor(
    private readonly dialogElement: HTMLElement,
    private readonly disableShortcuts = false,
    private readonly dismissOnBaseClick = false,
    private readonly noBackground = false,
    private readonly keepBodyClass = false,
    private readonly keepPlayers = false,
  ) {
    // A dialog without a separate foreground element uses its outermost element, so focus and
    // label have a place in either case.
    this.foreground = findInside(dialogElement, 'zv-dialog-fg') ?? dialogElement;
    this.focusTrap = findInside(dialogElement, 'zv-dialog-focus-trap');
    const title = findInside(this.foreground, 'zv-dialog-title');
    if (title) {
      // `aria-labelledby` refers to an id, so the title gets one that is unique through the
      // foreground's number.
      title.id = `zv-dialog-title-${elementUid(this.foreground)}`;
      this.foreground.setAttribute('aria-labelledby', title.id);
    }
    // With -1, scripts can focus the element but the Tab key skips it. `show` changes this to 0
    // and `dismiss` changes it back.
    this.foreground.tabIndex = -1;
    this.setupKeys = [
      listenDelegatedByClass(dialogElement, 'click', (event) => this.onDismissClick(event), 'zv-dialog-dismiss'),
      listenDomEvent(this.focusTrap, 'focus', (event) => this.onTrapFocus(event), true),
    ];
    const content = findInside(dialogElement, 'zv-dialog-fg-content');
    content?.classList.remove('zv-dialog-show-loading', 'zv-dialog-show-working');
    content?.classList.add('zv-dialog-show-content');
  }

  show(): void {
    if (this.disposed) return;
    const { dialogElement } = this;
    // Has to be read before the focus moves into the dialog.
    this.previousFocus = document.activeElement as HTMLElement | null;
    if (!this.noBackground) this.showBackground();
    this.hidePlayers();
    this.prepareFrames();
    // Precedes the new listeners, so calling `show` on an open dialog replaces them instead of
    // adding a second set.
    this.releaseShownState();
    this.shownKeys = [listenDomEvent(document, 'keydown', (event) => this.onDialogKeyDown(event))];
    setDataAttribute(
      dialogElement,
      SUBSCRIPTION,
      subscribeGlobalTopic('player-added', () => this.hidePlayers()),
    );
    if (this.dismissOnBaseClick) {
      this.shownKeys.push(listenDomEvent(document, 'click', (event) => this.onDialogDocumentClick(event)));
    }
    // Comes before the focus call, since a hidden element can't take the focus.
    showElements(dialogElement);
    if (this.foreground) this.foreground.tabIndex = 0;
    // Waits until the current event is handled, so that event's own focus change can't win. The
    // foreground is null if the dialog was disposed in between.
    setGuardedTimeout(() => this.foreground?.focus());
    if (!this.keepBodyClass) document.body.classList.add('zv-dialog-active');
    ButtonWidget.getInstance().menu.closeActiveButtonMenu();
    closeOpenCards();
    publishGlobalTopic('zv-ui-dialog-show-complete', this);
  }

  /** Hides the page's players, except those in the dialog. Sets classes for which the page's style sheet has rules. */
  hidePlayers(): void {
    if (this.keepPlayers) return;
    document.body.classList.add('hide-players');
    this.dialogElement.classList.add('preserve-players');
  }

  /**
   * For the reason "cancel" the order is `pre-all`, `pre-cancel`, hiding, `post-all`, the global
   * topics, `post-cancel`. Listeners of the first two still find the dialog visible; those of the
   * later ones find the page restored, unless another dialog is open.
   */
  dismiss(reason: string): void {
    if (this.disposed) return;
    this.dialogEvents?.publish('pre-all');
    this.dialogEvents?.publish(`pre-${reason}`);
    hideElements(this.dialogElement);
    closeOpenCards();
    if (this.foreground) this.foreground.tabIndex = -1;
    // Must follow the hiding above, or this dialog would itself count as visible and the page
    // would stay covered.
    if (!listInside(document, 'zv-dialog').some(isElementVisible)) this.restorePage();
    this.releaseShownState();

    this.dialogEvents?.publish('post-all');
    publishGlobalTopic('zv-ui-dialog-hide-complete', this);
    if (reason === 'cancel') publishGlobalTopic('zv-ui-dialog-cancelled', this);
    // `dialogEvents` is missing if a listener of the events above has disposed the dialog.
    this.dialogEvents?.publish(`post-${reason}`);
    this.previousFocus?.focus();
  }

  /**
   * Sets plain text, so markup in `text` appears as characters. Without a title element nothing
   * happens.
   */
  setTitle(text: string): void {
    const title = findInside(this.dialogElement, 'zv-dialog-title');
    if (title) title.textContent = text;
  }

  /** Calls `callback` each time the dialog has closed. */
  onPostAll(callback: () => void): void {
    this.dialogEvents?.subscribe('post-all', callback);
  }

  isDisposed(): boolean {
    return this.disposed;
  }

  dispose(): void {
    if (this.disposed) return;
    // Has to run before `disposed` is set, because `dismiss` does nothing afterwards.
    if (isElementVisible(this.dialogElement)) this.dismiss('dispose');
    unlistenDomEvent(this.setupKeys);
    // Delayed because a listener may dispose the dialog in the middle of `dismiss`, which still
    // needs the element at its end to return the focus.
    setGuardedTimeout(() => {
      this.previousFocus = null;
    });
    this.focusTrap = null;
    this.foreground = null;
    this.dialogEvents?.dispose();
    this.dialogEvents = null;
    this.disposed = true;
  }

  private showBackground(): void {
    let background = document.getElementById(BACKGROUND_ID);
    if (!background) {
      background = document.createElement('div');
      background.id = BACKGROUND_ID;
      background.className = BACKGROUND_ID;
      document.body.appendChild(background);
    }
    // Covers the whole page and not just the window: a page 3000 pixels high gets 3000px. It is
    // measured at each `show`, as the page may have grown.
    background.style.height = `${(document.scrollingElement ?? document.documentElement).scrollHeight}px`;
    showElements(background);
  }

  /** Loads the frames in the dialog. Hides the page's other frames, which would cover the dialog. */
  private prepareFrames(): void {
    for (const frame of Array.from(document.querySelectorAll('iframe'))) {
      if (!isInside(frame, this.dialogElement)) {
        frame.classList.add('iframe-hid');
        continue;
      }
      // The attribute holds the name of a global function. It is attached before the address is
      // set, so it hears the load that the address starts.
      const onLoad = getPageGlobal(getDataAttribute(frame, 'onload') || '');
      if (typeof onLoad === 'function') listenDomEvent(frame, 'load', onLoad as () => void);
      const address = getDataAttribute(frame, 'src');
      // Assigned at each `show`, so the frame loads again when the dialog is reopened.
      if (address) frame.src = toWebUrl(address);
    }
  }

  private restorePage(): void {
    // Hides the background even if this dialog has none: another dialog, closed before, may have shown it.
    hideElements(BACKGROUND_ID);
    if (!this.keepBodyClass) document.body.classList.remove('zv-dialog-active');
    document.body.classList.remove('hide-players');
    for (const name of ['preserve-players', 'iframe-hid']) {
      for (const element of listInside(document, name)) element.classList.remove(name);
    }
  }

  /**
   * Also works if the dialog was never shown: the list is empty then and no key is stored. The key
   * is read before its attribute is removed, as it is kept nowhere else.
   */
  private releaseShownState(): void {
    unlistenDomEvent(this.shownKeys);
    this.shownKeys = [];
    const key = getDataAttribute(this.dialogElement, SUBSCRIPTION);
    if (key) unsubscribeGlobalKeys(key);
    removeData(this.dialogElement, SUBSCRIPTION);
  }

  /**
   * The `action` attribute becomes the reason: "cancel" leads to `pre-cancel` and `post-cancel`.
   * Without the attribute the reason is empty, and disabled controls are ignored.
   */
  private onDismissClick({ currentTarget }: DomEvent): void {
    const element = currentTarget as Element;
    if (!isDisabled(element)) this.dismiss(getDataAttribute(element, 'action') ?? '');
  }

  private onDialogKeyDown(event: DomEvent): void {
    // Delayed, so the other listeners of this key press run while the dialog is still open.
    if (event.keyCode === ESCAPE && !this.disableShortcuts) setGuardedTimeout(() => this.dismiss('cancel'));
    const isFirst = document.activeElement?.classList.contains('zv-dialog-fg');
    // Shift+Tab on the foreground itself would move the focus back into the page behind. Leaving
    // in the forward direction is the business of `onTrapFocus`.
    if (event.keyCode === TAB && event.shiftKey && isFirst) event.preventDefault();
  }

  private onDialogDocumentClick({ target }: DomEvent): void {
    // Compares the complete attribute, so a click on content in the base, or on an element with a
    // further class, doesn't close the dialog.
    if ((target as Element).getAttribute('class') === 'zv-dialog-base') this.dismiss('cancel');
  }

  /** Runs when the focus leaves the dialog's last control. Sends the focus back to the dialog's start. */
  private onTrapFocus(event: DomEvent): void {
    event.stopPropagation();
    setGuardedTimeout(() => this.foreground?.focus());
  }
}

function closeOpenCards(): void {
  for (const type of [ClickcardWidget, HovercardWidget]) type.getInstance().closeCurrentCard();
}
