import { Disposable } from '../../base/events/disposable';
import { passFocusOn } from '../../ui/focus-passing';

/**
 * Keeps the keyboard's focus away from buttons that have no room. Such buttons wrap into a second line, which the row
 * cuts off: if one of them got the focus, the browser would scroll to it, and the first line would disappear.
 */
export class UnseenButtons extends Disposable {
  constructor(row: HTMLElement) {
    super();
    if (!('IntersectionObserver' in window)) return;
    // Without the margin, the second line touches the visible area and counts as visible.
    const observer = new IntersectionObserver(hideUnseen, { root: row, rootMargin: '-1px' });
    // When the row appears, the browser doesn't report buttons that start in the second line. So all buttons are
    // observed anew.
    const rowObserver = new IntersectionObserver(() => {
      observer.disconnect();
      for (const button of Array.from(row.querySelectorAll(':scope > .zvp-button'))) observer.observe(button);
    });
    rowObserver.observe(row);
    this.addDisposeCallback(() => {
      rowObserver.disconnect();
      observer.disconnect();
    });
  }
}

function hideUnseen(entries: readonly IntersectionObserverEntry[]): void {
  for (const { boundingClientRect, isIntersecting, target } of entries) {
    const { style } = target as HTMLElement;
    const isShown = boundingClientRect.width > 0;
    if (isShown && !isIntersecting) passFocusOn(target);
    // Buttons with `display: none` count as unseen, too: when they appear, they may be in the second line.
    const isUnseen = !isIntersecting && (isShown || style.display === 'none');
    style.visibility = isUnseen ? 'hidden' : '';
  }
}
