import { Disposable } from '../../base/events/disposable';
import { UiElement } from '../../ui/ui-component';

/** Keeps the keyboard's focus inside the player while it fills the screen. */
export class FocusWrap extends Disposable {
  private readonly start = this.createSentinel(true);
  private readonly end = this.createSentinel(false);

  constructor(private readonly root: HTMLElement) {
    super();
  }

  /**
   * Makes an empty element before the first control, or after the last one, that passes the focus on. Screen readers
   * and `findFocusableAtEdge` ignore it.
   */
  private createSentinel(isFirst: boolean): UiElement {
    const attributes = { tabindex: '0', 'aria-hidden': 'true', 'data-layer': isFirst ? '0' : '99' };
    const sentinel = this.registerDisposable(new UiElement({ tag: 'div', attributes }));
    sentinel.listen('focus', ({ relatedTarget }: FocusEvent) => {
      const comesFromControl = relatedTarget !== this.root && this.root.contains(relatedTarget as Node | null);
      findFocusableAtEdge(this.root, isFirst === comesFromControl)?.focus();
    });
    return sentinel;
  }

  /**
   * The sentinels are inside the player: out of a fullscreen element, some browsers let the focus go only to their own
   * buttons.
   */
  enable(): void {
    this.start.attachTo(this.root, 0);
    this.end.attachTo(this.root);
  }

  disable(): void {
    this.start.detachComponentElement();
    this.end.detachComponentElement();
  }
}

/** Returns the first or last element that Tab reaches. Tab indices come before the order in the page. */
function findFocusableAtEdge(root: Element, last: boolean): HTMLElement | null {
  let found: HTMLElement | null = null;
  const children = Array.from(root.children) as HTMLElement[];
  for (const child of last ? children.reverse() : children) {
    const { display, visibility } = getComputedStyle(child);
    if (display === 'none' || visibility === 'hidden' || child.getAttribute('aria-hidden') === 'true') continue;
    const candidate = child.tabIndex >= 0 ? child : findFocusableAtEdge(child, last);
    if (!candidate) continue;
    const isFurther = found && (last ? candidate.tabIndex > found.tabIndex : candidate.tabIndex < found.tabIndex);
    if (!found || isFurther) found = candidate;
  }
  return found;
}
