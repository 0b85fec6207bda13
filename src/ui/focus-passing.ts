/**
 * Moves the focus from an element that is about to be hidden, removed or disabled to an ancestor. Without this, the
 * page would get the focus, and the player no more keys.
 */
export function passFocusOn(from: Element): void {
  if (from.contains(document.activeElement)) from.parentElement?.closest<HTMLElement>('[tabindex]')?.focus();
}
