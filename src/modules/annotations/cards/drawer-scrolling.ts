import { setElementClass } from '../../../base/dom/element-classes';
import { Disposable } from '../../../base/events/disposable';
import { OneShotTimer } from '../../../base/timing/timers';
import { EasedValueAnimator } from '../../../ui/eased-value-animator';
import type { UiElement } from '../../../ui/ui-component';

const SCROLL_MS = 600;
/** After the viewer has scrolled the list, it doesn't scroll by itself for this many milliseconds. */
const REST_MS = 3000;
const TABLET_REST_MS = 4000;

/** Scrolls the list to the current card. Also knows whether the viewer has just scrolled it. */
export class DrawerScrolling extends Disposable {
  private readonly restTimer: OneShotTimer;
  private readonly animator = this.registerDisposable(
    new EasedValueAnimator((position) => {
      this.list.scrollTop = position;
    }),
  );

  constructor(
    private readonly panel: UiElement,
    private readonly list: Element,
    usesFingers: boolean,
  ) {
    super();
    this.restTimer = this.registerDisposable(new OneShotTimer(() => {}, usesFingers ? TABLET_REST_MS : REST_MS));
    for (const type of ['wheel', 'touchend']) panel.listenOn(list, type, this.onUserScroll, this);
    panel.listenOn(list, 'scroll', this.onContentScroll, this);
  }

  isViewerScrolling(): boolean {
    return this.restTimer.isActive();
  }

  private onUserScroll(): void {
    this.animator.stop();
    this.restTimer.start();
  }

  private onContentScroll(): void {
    setElementClass(this.panel.element, 'iv-drawer-scrolled', this.list.scrollTop > 0);
  }

  /**
   * Scrolls the list to this card. A hidden list is displayed for a moment, because it can't be scrolled while hidden.
   */
  scrollToCard(card: HTMLElement): void {
    const { animator, list, panel } = this;
    if (panel.visible) {
      animator.start(list.scrollTop, card.offsetTop, SCROLL_MS);
      return;
    }
    const { style } = panel.element;
    style.display = '';
    list.scrollTop = card.offsetTop;
    style.display = 'none';
  }
}
