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
   * Makes an empty element before the first control, or after the last one. When it gets the focus, it passes the focus
   * on to a control. Screen readers and `findFocusableAtEdge` ignore it.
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
   * Adds the two empty elements. They are inside the player, because from a fullscreen element, some browsers move the
   * focus only to their own buttons.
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

/**
 * Returns the first or last element that the Tab key reaches. Like the browser, compares tab indices first, and then
 * the order in the page.
 */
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
