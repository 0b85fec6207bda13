/**
 * Must be called before an element is hidden, removed or disabled. If the focus is in this element, moves it to an
 * ancestor. Without this, the focus would go to the page, and the player would get no more keys. The page doesn't scroll:
 * the viewer may be reading further down.
 */
export function passFocusOn(from: Element): void {
  if (from.contains(document.activeElement))
    from.parentElement?.closest<HTMLElement>('[tabindex]')?.focus({ preventScroll: true });
}
