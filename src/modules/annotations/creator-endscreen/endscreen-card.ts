/*
 * Gives a card its behaviour: it unfolds and folds the view, shows, dims and places it, and passes
 * clicks and key presses on. The unfolded state is kept only as a class on the element, which
 * `isExpanded` reads back. Pointer, touch and focus all go through `expandElement`, which unfolds
 * at once or after a short delay, and everything that folds the card ends in `collapseElement`.
 * The owner hears of both changes through `onExpandedChange`.
 */
import {
  addElementClass,
  hasElementClass,
  removeElementClasses,
  setElementClass,
} from '../../../base/dom/element-classes';
import { Disposable } from '../../../base/events/disposable';
import { OneShotTimer } from '../../../base/timing/timers';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { getPlayerChrome, getPlayerConfig } from '../../../player/modules/player-facade';
import { passFocusOn } from '../../../ui/focus-passing';
import { type ElementPlace, quadrantClasses, sizeClasses } from './element-layout';
import { createEndscreenElementView } from './element-view';
import type { EndscreenElementData } from './endscreen-data';

/** Class of an unfolded card. Only unfolded cards react to clicks. */
const EXPANDED_CLASS = 'zvp-ce-element-hover';
/**
 * Added when the card gets the focus, and removed together with the other class in
 * `collapseElement`.
 */
const FOCUSED_CLASS = 'zvp-ce-force-expand';

/**
 * A touched card unfolds after this many milliseconds. The tap has ended by then, so it doesn't open the card's link.
 */
const TOUCH_MS = 200;

/** A card of the creator's end screen. Its panel unfolds under the pointer, by touch, and with the focus. */
export class EndscreenCard extends Disposable {
  readonly view = this.registerDisposable(createEndscreenElementView(this.api, this.data));
  private readonly element = this.view.element;
  private readonly touchTimer = this.registerDisposable(new OneShotTimer(() => this.markExpanded(), TOUCH_MS));

  constructor(
    private readonly api: PlayerModuleApi,
    readonly data: EndscreenElementData,
    private readonly onExpandedChange: (card: EndscreenCard, expanded: boolean) => void,
    private readonly onActivate: (card: EndscreenCard, event: MouseEvent | KeyboardEvent) => void,
  ) {
    super();
    this.attachElementHandlers();
  }

  private attachElementHandlers(): void {
    const { view } = this;
    view.listen('mouseenter', () => this.expandElement());
    view.listen('mouseleave', () => this.collapseElement());
    // The event itself proves a touch, so the player's touch mode isn't asked.
    view.listen('touchstart', () => this.expandElement(true));
    view.listen('focusin', () => {
      addElementClass(this.element, FOCUSED_CLASS);
      this.expandElement();
    });
    view.listen('focusout', ({ relatedTarget }: FocusEvent) => {
      // Moving the focus inside the card, for example to the subscribe button, keeps it unfolded.
      // If the focus leaves the page, `relatedTarget` is null, `contains` returns false and the
      // card folds.
      if (!this.element.contains(relatedTarget as Node | null)) this.collapseElement();
    });
    view.listen('click', (event: MouseEvent) => {
      // With a mouse the card must be unfolded before `onActivate`, which ignores folded cards.
      // After a touch it isn't forced: a tap of 80 ms finds the panel still folded and opens
      // nothing, and a second tap follows the link.
      if (!this.isTouched()) this.expandElement();
      this.onActivate(this, event);
    });
    view.listen('keypress', (event: KeyboardEvent) => this.onActivate(this, event));
    const hider = view.namedElements['zvp-ce-expanding-overlay-hider'];
    if (hider) view.listenOn(hider, 'touchstart', this.onTouchBeside, this);
  }

  isExpanded(): boolean {
    return hasElementClass(this.element, EXPANDED_CLASS);
  }

  setShown(shown: boolean): void {
    // Folding first lets the owner lift the shadows, which would otherwise stay after the card is
    // gone.
    if (!shown) this.collapseElement();
    setElementClass(this.element, 'zvp-ce-element-show', shown);
    if (shown) this.element.removeAttribute('aria-hidden');
    else this.element.setAttribute('aria-hidden', 'true');
  }

  setDimmed(dimmed: boolean): void {
    setElementClass(this.element, 'zvp-ce-element-shadow-show', dimmed);
  }

  place({ rect, quadrantClass }: ElementPlace, sizeClass: string): void {
    const { element } = this;
    for (const side of ['left', 'top', 'width', 'height'] as const) element.style[side] = `${rect[side]}px`;
    // Classes from an earlier layout have to go first, so that one quadrant and one size remain
    // after a resize.
    removeElementClasses(element, [...quadrantClasses, ...sizeClasses]);
    addElementClass(element, quadrantClass);
    addElementClass(element, sizeClass);
    const body = this.view.namedElements['zvp-ce-expanding-overlay-body'];
    if (body) body.style.height = `${rect.height}px`;
  }

  private isTouched(): boolean {
    return getPlayerConfig(this.api).isMobile || Boolean(getPlayerChrome(this.api)?.isTouchMode());
  }

  private expandElement(isTouched = this.isTouched()): void {
    // Pointer, focus and click often arrive together. Without this check the owner would be told
    // of the same unfolding several times.
    if (this.isExpanded()) return;
    // Videos and playlists have no panel to unfold, so even a touch marks them at once and the
    // first tap opens them.
    const unfolds = this.data.type === 'CHANNEL' || this.data.type === 'WEBSITE';
    if (isTouched && unfolds) this.touchTimer.startTimerIfIdle();
    else this.markExpanded();
  }

  private markExpanded(): void {
    // Stops a pending touch delay, which would otherwise report the unfolding a second time.
    this.touchTimer.stop();
    addElementClass(this.element, EXPANDED_CLASS);
    this.onExpandedChange(this, true);
  }

  collapseElement(): void {
    this.touchTimer.stop();
    // Read before the classes are removed, because they are the state. Folding a card that isn't
    // unfolded still cancels the touch delay but doesn't call the owner.
    const wasExpanded = this.isExpanded();
    removeElementClasses(this.element, [EXPANDED_CLASS, FOCUSED_CLASS]);
    if (wasExpanded) this.onExpandedChange(this, false);
    passFocusOn(this.element);
  }

  /** Folds the card when the viewer touches beside it. Suppresses the click, which would also affect the video. */
  private onTouchBeside(event: TouchEvent): void {
    event.preventDefault();
    event.stopPropagation();
    this.collapseElement();
  }
}
