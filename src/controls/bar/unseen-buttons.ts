import { Disposable } from '../../base/events/disposable';
import { passFocusOn } from '../../ui/focus-passing';

/**
 * Keeps the keyboard's focus away from buttons that have no room. These are in a second line, which the row cuts off:
 * if one got the focus, the browser would scroll it into view and the first line away.
 */
export class UnseenButtons extends Disposable {
  constructor(row: HTMLElement) {
    super();
    if (!('IntersectionObserver' in window)) return;
    // Without the margin, the second line touches the visible area and counts as visible.
    const observer = new IntersectionObserver(hideUnseen, { root: row, rootMargin: '-1px' });
    // When the row appears, the browser doesn't report buttons that start in the second line. So all are observed anew.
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
    // Hidden buttons (`display: none`) count as unseen, too: they may appear in the second line.
    const isUnseen = !isIntersecting && (isShown || style.display === 'none');
    style.visibility = isUnseen ? 'hidden' : '';
  }
}
