/*
 * Opens a card after the pointer has rested on a target and closes it after the pointer has left
 * both target and card. Two delays drive this: leaving the target cancels a pending show and
 * starts a pending hide, and `isCardHidable` on the root decides whether that hide takes effect.
 * Entering the target or the card sets the flag to false, which lets the pointer cross the gap
 * between them.
 */
import { makeSingleton } from '../../../base/events/disposable';
import { clearGuardedTimeout, setGuardedTimeout } from '../../../base/timing/timers';
import { type CardElement, CardWidget } from './card';

/**
 * Milliseconds, for showing and for hiding.
 */
const DEFAULT_DELAY = 200;
/**
 * These attributes are emptied while the pointer is on the target, because the browser's own tooltip would cover the
 * card.
 */
const MOVED_TEXTS = ['alt', 'title'];

/** Cards that are open while the pointer is on their target or on the card itself. */
export class HovercardWidget extends CardWidget {
  static readonly getInstance = /* @__PURE__ */ makeSingleton(HovercardWidget);
  /**
   * The target entered last, until its card is hidden. Entering another target closes this one's
   * card.
   */
  private hoveredTarget: HTMLElement | null = null;

  constructor() {
    super('hovercard');
  }

  override register(): void {
    this.addBehavior('mouseenter', this.onHoverTargetEnter, 'target');
    this.addBehavior('mouseleave', this.onHoverTargetLeave, 'target');
    this.addBehavior('mouseenter', this.onHoverCardEnter, 'card');
    this.addBehavior('mouseleave', this.onHoverCardLeave, 'card');
  }

  override unregister(): void {
    // A show that is still waiting would otherwise open a card after the handlers are gone.
    if (this.hoveredTarget) this.cancelShow(this.hoveredTarget);
    this.hoveredTarget = null;
    super.unregister();
  }

  private onHoverTargetEnter(target: HTMLElement): void {
    this.getRoot(target).isCardHidable = false;
    if (this.hoveredTarget && this.hoveredTarget !== target) this.hide(this.hoveredTarget);
    this.hoveredTarget = target;
    if (!this.isActive(target)) {
      const timer = setGuardedTimeout(() => this.show(target), this.getDelay(target, 'delay-show'));
      // Kept on the element, so `onHoverTargetLeave` can cancel the show of exactly this target.
      this.setData(target, 'card-timer', timer);
    }
    for (const name of MOVED_TEXTS) {
      const text = target.getAttribute(name);
      // If the text is already empty, the copy saved by an earlier enter is left alone.
      if (!text) continue;
      this.setData(target, `card-${name}`, text);
      target.setAttribute(name, '');
    }
  }

  private onHoverTargetLeave(target: HTMLElement): void {
    this.cancelShow(target);
    this.getRoot(target).isCardHidable = true;
    // With the default delay, a pointer that leaves at 0 ms and reaches the card at 150 ms has set
    // the flag back to false, so nothing closes at 200 ms.
    setGuardedTimeout(() => this.hideIfHidable(target), this.getDelay(target, 'delay-hide'));
    for (const name of MOVED_TEXTS) {
      const text = this.getData(target, `card-${name}`);
      if (text) target.setAttribute(name, text);
    }
  }

  private hideIfHidable(target: HTMLElement): void {
    if (!this.getRoot(target).isCardHidable) return;
    this.hide(target);
    if (this.hoveredTarget === target) this.hoveredTarget = null;
  }

  private onHoverCardEnter(card: CardElement): void {
    if (card.cardRootNode) card.cardRootNode.isCardHidable = false;
  }

  /**
   * Leaving the card closes it without a delay. If the pointer returns to the target, the card
   * opens again after the show delay.
   */
  private onHoverCardLeave(card: CardElement): void {
    const target = card.cardTargetNode;
    if (!target) return;
    this.hide(target);
    if (this.hoveredTarget === target) this.hoveredTarget = null;
  }

  private cancelShow(target: HTMLElement): void {
    // Data attributes hold text, so the timer's number is converted back.
    clearGuardedTimeout(Number(this.getData(target, 'card-timer')));
  }

  private getDelay(target: HTMLElement, name: string): number {
    const delay = Number.parseInt(this.getData(target, name) ?? '', 10);
    // "0" gives 0 and "50ms" gives 50. A missing, negative or unreadable value gives 200, as the
    // comparison is also false for `NaN`.
    return delay >= 0 ? delay : DEFAULT_DELAY;
  }
}
