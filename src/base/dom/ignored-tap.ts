/**
 * Keeps the browser from firing a click, or opening a menu, for the touch that has just begun. Prevents only the touch's
 * end: if its start were prevented, the viewer couldn't scroll the page with it.
 *
 * `root` replaces the event's `currentTarget`, because the host API replaces `addEventListener` on the player's element.
 */
export function ignoreTap({ target, currentTarget }: TouchEvent, root: EventTarget): void {
  // All events of a touch go to the element where the touch began, even after that element has left the page.
  const touched = target === currentTarget ? root : target!;
  const ends = ['touchend', 'touchcancel'];
  const onEnd = (event: Event) => {
    for (const type of ends) touched.removeEventListener(type, onEnd);
    window.removeEventListener('contextmenu', dropEvent, true);
    // The end of a touch that has scrolled the page can't be prevented.
    if (event.cancelable) event.preventDefault();
  };
  for (const type of ends) touched.addEventListener(type, onEnd);
  // Browsers fire "contextmenu" while a finger rests.
  window.addEventListener('contextmenu', dropEvent, true);
}

function dropEvent(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}
