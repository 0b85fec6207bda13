/**
 * Returns whether the focus came from the keyboard, not from a click or because the window became active. Always true
 * in browsers that don't know `:focus-visible`.
 */
export function isFocusVisible(element: Element): boolean {
  try {
    return element.matches(':focus-visible');
  } catch {
    return true;
  }
}
