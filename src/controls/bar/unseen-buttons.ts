import { Disposable } from '../../base/events/disposable';
import { passFocusOn } from '../../ui/focus-passing';

/**
 * Buttons without room lie in a second line below their row, which cuts it off. The keyboard mustn't get there: the focus
 * would scroll that line to where the first one was.
 */
export class UnseenButtons extends Disposable {
  constructor(row: HTMLElement) {
    super();
    if (!('IntersectionObserver' in window)) return;
    // Without the margin the lines touch.
    const observer = new IntersectionObserver(hideUnseen, { root: row, rootMargin: '-1px' });
    // When the row appears nobody tells of buttons that lie in the second line at once: each is looked at anew.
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
    // A hidden button may appear in the second line, too.
    const isUnseen = !isIntersecting && (isShown || style.display === 'none');
    style.visibility = isUnseen ? 'hidden' : '';
  }
}
