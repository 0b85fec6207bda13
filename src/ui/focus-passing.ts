/**
 * For an element that vanishes or is disabled, or has nothing more to do with keys. A focus that it kept would fall to the
 * page, where the player hears no keys: what surrounds the element takes it.
 */
export function passFocusOn(from: Element): void {
  if (from.contains(document.activeElement)) from.parentElement?.closest<HTMLElement>('[tabindex]')?.focus();
}
