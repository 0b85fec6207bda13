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
    for (const button of Array.from(row.querySelectorAll(':scope > .zvp-button'))) observer.observe(button);
    this.addDisposeCallback(() => observer.disconnect());
  }
}

function hideUnseen(entries: readonly IntersectionObserverEntry[]): void {
  for (const { boundingClientRect, isIntersecting, target } of entries) {
    // Other reasons to hide a button are no concern of this one.
    const isUnseen = !isIntersecting && boundingClientRect.width > 0;
    if (isUnseen) passFocusOn(target);
    (target as HTMLElement).style.visibility = isUnseen ? 'hidden' : '';
  }
}
