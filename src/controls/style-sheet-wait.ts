import type { Disposable } from '../base/events/disposable';

/**
 * The player's style sheet hides elements with this class. If such an element is invisible, the style sheet is loaded.
 */
const SHEET_PROBE = 'zvp-normal-css-loaded';

/**
 * Runs the callback once the player's style sheet is loaded. Without it, the controls would look like a heap of buttons
 * and links.
 */
export function whenStyled(owner: Disposable, callback: () => void): void {
  if (isCssClassHidden(SHEET_PROBE)) {
    callback();
    return;
  }
  const check = ({ target }: Event) => {
    if (!(target instanceof HTMLLinkElement) || !isCssClassHidden(SHEET_PROBE)) return;
    stop();
    callback();
  };
  const stop = () => document.removeEventListener('load', check, true);
  document.addEventListener('load', check, true);
  owner.addDisposeCallback(stop);
}

/**
 * Returns whether elements with this class are hidden. Some style sheets hide a class of their own, which shows that
 * they are loaded.
 */
export function isCssClassHidden(className: string): boolean {
  const element = document.createElement('div');
  element.className = className;
  document.body.appendChild(element);
  const isHidden = getComputedStyle(element).display === 'none';
  element.remove();
  return isHidden;
}
