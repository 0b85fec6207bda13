import type { Disposable } from '../base/events/disposable';

/** The style sheet hides it, so that the player can tell what it has brought. */
const SHEET_PROBE = 'zvp-normal-css-loaded';

/** Runs the callback when the looks are there, at once if they are: without them there is a heap of buttons and links. */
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

/** Tells whether a style sheet that hides the class has been loaded. */
export function isCssClassHidden(className: string): boolean {
  const element = document.createElement('div');
  element.className = className;
  document.body.appendChild(element);
  const isHidden = getComputedStyle(element).display === 'none';
  element.remove();
  return isHidden;
}
