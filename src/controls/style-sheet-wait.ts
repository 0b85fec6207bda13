import type { Disposable } from '../base/events/disposable';

/** The player's style sheet hides this class, which shows that it is loaded. */
const SHEET_PROBE = 'zvp-normal-css-loaded';

/** Runs the callback once the player's style sheet is loaded: without it, controls are a heap of buttons and links. */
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

/** Returns whether a loaded style sheet hides the class. */
export function isCssClassHidden(className: string): boolean {
  const element = document.createElement('div');
  element.className = className;
  document.body.appendChild(element);
  const isHidden = getComputedStyle(element).display === 'none';
  element.remove();
  return isHidden;
}
