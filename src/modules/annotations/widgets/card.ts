/*
 * Opens and closes panels that hang on a target element, one panel for each root element around a
 * target. Showing marks the root as active, builds or finds its card, places it and reveals it
 * after a short delay; hiding reverses this and drops the links between card, target and root. The
 * state lives in class names and in properties of the root and card elements, and a card is found
 * again by an id made from its root's number. Subclasses decide which events lead to `show` and
 * `hide`.
 */
import { publishGlobalTopic } from '../../../base/events/global-topics';
import { getPageGlobal } from '../../../base/page/page-globals';
import { setGuardedTimeout } from '../../../base/timing/timers';
import { placeCard } from './card-placement';
import { elementUid, findInside, hideElements, setElementContent, showElements } from './element-functions';
import { createMask, fitMask } from './placement';
import { WidgetBehavior } from './widget-behavior';

/** Other scripts of the page use these properties, so their names are fixed. */
export interface CardRoot extends HTMLElement {
  /**
   * Set by the first `getCardContent` call. It stays set while the card is closed, so the same
   * content is reused.
   */
  cardContentNode?: HTMLElement;
  /**
   * Read by hovercards when their hide delay ends: the card closes then only if this is true.
   */
  isCardHidable?: boolean;
}
export interface CardElement extends HTMLElement {
  /**
   * Null while the card is closed. The delayed part of `show` compares it with its own target to
   * learn whether the card was closed meanwhile.
   */
  cardTargetNode?: HTMLElement | null;
  cardRootNode?: CardRoot | null;
  /**
   * Exists only while the card is open: `putMaskUnder` creates it and `hide` removes it.
   */
  cardMask?: HTMLIFrameElement | null;
}

/** Milliseconds that a card is in the page before it becomes visible. Style transitions need that. */
const SHOW_DELAY = 10;

/** Panels that open beside an element of the page and point at it. */
export abstract class CardWidget extends WidgetBehavior {
  /** The target of the card that was shown last, while that card is open. */
  private currentTarget: HTMLElement | null = null;

  /** Returns the element with the widget's class: `element` or one around it. If there is none, returns `element`. */
  override getRoot(element: Element): CardRoot {
    return super.getRoot(element) ?? (element as CardRoot);
  }

  register(): void {
    this.subscribeTopic('zv-uix-kbd-nav-move-out-done', this.hide);
  }

  /**
   * The open card is closed first, because the handlers that could close it are taken away next.
   */
  override unregister(): void {
    this.closeCurrentCard();
    super.unregister();
  }

  override dispose(): void {
    this.closeCurrentCard();
  }

  /**
   * Reads a data attribute. If it is missing, looks for the value in a global record of the page, named by
   * `card-config`.
   */
  override getData(element: Element | null, name: string): string | undefined {
    // An attribute that is present but empty counts as the element's own value, so the record is
    // asked only when the attribute is missing. With `data-card-config="x"` and no
    // `data-position`, the position comes from the `position` entry of the global `x`.
    const own = super.getData(element, name);
    const config = own === undefined ? super.getData(element, 'card-config') : undefined;
    return config ? getPageGlobal<Record<string, string>>(config)?.[name] : own;
  }

  /**
   * The root becomes active at once, but the card can be seen only after `SHOW_DELAY`. The links
   * to target and root are set before the page's callback runs, so a callback that closes the card
   * also cancels the delayed part.
   */
  show(target: HTMLElement): void {
    const root = this.getRoot(target);
    root.classList.add(this.getClassName('active'));
    const card = this.prepareCard(target, root);
    card.cardTargetNode = target;
    card.cardRootNode = root;
    this.placeCard(target, card);
    // Needs both attributes: the target asks for delegation and the root names a callback.
    // Displaying the card and publishing the topic are then left to that callback, while the mask
    // and the visible class are still set here.
    const isDelegated = this.getData(target, 'card-delegate-show') && this.getData(root, 'card-action');
    this.currentTarget = target;
    this.runDataCallback(root, 'card-action', target);
    hideElements(card);
    setGuardedTimeout(() => {
      // Doesn't show the card if it was closed during the delay.
      if (card.cardTargetNode !== target) return;
      if (!isDelegated) {
        showElements(card);
        publishGlobalTopic('zv-uix-card-show', root, target, card);
      }
      putMaskUnder(card);
      card.classList.add(this.getClassName('card-visible'));
      this.onCardVisible(card);
    }, SHOW_DELAY);
  }

  /**
   * Does nothing for a root whose card was never built. Clearing `cardTargetNode` also stops a
   * `show` that is still in its delay.
   */
  hide(target: HTMLElement): void {
    const root = this.getRoot(target);
    const card = this.findCard(root);
    if (!card) return;
    root.classList.remove(this.getClassName('active'));
    card.classList.remove(this.getClassName('card-visible'));
    hideElements(card);
    // Compares roots, not targets, because `target` may be a different element with the same root
    // and therefore the same card.
    if (this.currentTarget && this.getRoot(this.currentTarget) === root) this.currentTarget = null;
    card.cardTargetNode = null;
    card.cardRootNode = null;
    card.cardMask?.remove();
    card.cardMask = null;
  }

  /**
   * Closes at most one card, the one this widget showed last.
   */
  closeCurrentCard(): void {
    if (this.currentTarget) this.hide(this.currentTarget);
  }

  /**
   * Already true during the delay of `show`, so a second click in that time closes the card
   * instead of opening it again.
   */
  isActive(target: HTMLElement): boolean {
    return this.getRoot(target).classList.contains(this.getClassName('active'));
  }

  /**
   * New content is stored even while the card is closed, provided that `getCardContent` has run
   * before. Placing and showing follow only for an active card, since new content can change its
   * size. `undefined` means that the content stays; `null` would be written as text.
   */
  refreshCard(target: HTMLElement, content?: unknown): void {
    const root = this.getRoot(target);
    if (content !== undefined && root.cardContentNode) setElementContent(root.cardContentNode, content);
    if (!this.isActive(target)) return;
    const card = this.prepareCard(target, root);
    this.placeCard(target, card);
    showElements(card);
    putMaskUnder(card);
  }

  /**
   * Looks for an element with the id in `card-id`, then for one inside the root, and otherwise
   * makes an empty one. The result is kept on the root because `prepareCard` moves it out and its
   * class changes here, so the search inside the root would not find it again.
   */
  getCardContent(root: CardRoot): HTMLElement {
    if (root.cardContentNode) return root.cardContentNode;
    const content =
      document.getElementById(this.getData(root, 'card-id') || '') ??
      findInside(root, this.getClassName('content')) ??
      document.createElement('div');
    content.classList.remove(this.getClassName('content'));
    content.classList.add(this.getClassName('card-content'));
    root.cardContentNode = content;
    return content;
  }

  /** Overridden by cards that take the focus. */
  protected onCardVisible(_card: HTMLElement): void {}

  private findCard(root: CardRoot): CardElement | null {
    return document.getElementById(this.getClassName('card') + elementUid(root));
  }

  /** Builds the card on first use. Later calls return the same one. */
  private prepareCard(target: HTMLElement, root: CardRoot): CardElement {
    const card = this.findCard(root) ?? this.buildCard(target, root);
    // `buildCard` puts the body into each card, hence the assertion that it exists.
    const body = findInside(card, this.getClassName('card-body'))!;
    const content = this.getCardContent(root);
    // Appending a node that is already in place would move it, which reloads frames in it and
    // takes the focus from its controls.
    if (content.parentNode !== body) body.appendChild(content);
    return card;
  }

  private buildCard(target: HTMLElement, root: CardRoot): CardElement {
    // Splitting an empty text gives one empty name, and `classList.add` throws on that. The filter
    // turns " a  b " into "a" and "b".
    const classes = (this.getData(root, 'card-class') ?? '').split(/\s+/).filter(Boolean);
    const orientation = this.getData(target, 'orientation') || 'horizontal';
    const arrow = (name: string) => makeBox(`zv-uix-card-${name}-arrow`, `zv-uix-card-${name}-arrow-${orientation}`);
    const card = makeBox(this.getClassName('card'), ...classes);
    card.id = this.getClassName('card') + elementUid(root);
    const border = makeBox(this.getClassName('card-border'));
    border.appendChild(arrow('body'));
    border.appendChild(makeBox(this.getClassName('card-body')));
    card.appendChild(arrow('border'));
    card.appendChild(border);
    // The card is a child of the body and not of the root, so its events don't pass through the
    // root. `cardRootNode` is the way back.
    return document.body.appendChild(card);
  }

  private placeCard(target: HTMLElement, card: CardElement): void {
    // The text is read from both ends: "topleft" gives neither below nor right, "bottomright"
    // gives both.
    const position = this.getData(target, 'position') || 'topleft';
    if (this.getData(target, 'position-fixed')) card.style.position = 'fixed';
    // This is the imported function, not the method around it. An anchor inside the target, if
    // there is one, is passed as the element to point at.
    placeCard(target, findInside(target, this.getClassName('anchor')) ?? target, card, {
      isHorizontal: (this.getData(target, 'orientation') || 'horizontal') === 'horizontal',
      isBelow: position.startsWith('bottom'),
      isRight: position.endsWith('right'),
      isForced: Boolean(this.getData(target, 'force-position')),
      setTurned: (isRight, isBelow) => {
        // The second argument sets or removes the class, so a turn from an earlier placement
        // doesn't remain.
        card.classList.toggle(this.getClassName('card-flip'), isRight);
        card.classList.toggle(this.getClassName('card-reverse'), isBelow);
      },
    });
  }
}

function makeBox(...classNames: string[]): HTMLElement {
  const box = document.createElement('div');
  box.classList.add(...classNames);
  return box;
}

/**
 * Can be called repeatedly while the card is open: the existing mask is moved to the end of the
 * body and fitted again, not doubled. Callers display the card first, since an element with
 * `display: none` has no size to fit to.
 */
function putMaskUnder(card: CardElement): void {
  card.cardMask ??= createMask('zv-uix-card-iframe-mask');
  document.body.appendChild(card.cardMask);
  fitMask(card.cardMask, card);
}
