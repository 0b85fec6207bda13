import type { Disposable } from '../base/events/disposable';
import { isCssClassHidden } from '../media/mime-support';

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
