import type { PlayerModuleApi } from '../../player/api/module-api';
import type { PopupMenu } from '../popup-menu';
import { Activity, type AutohideTracker } from './autohide-tracker';

/** Keeps a list of the open popups, so that the controls stay visible and the viewer can close one after the other. */
export class OpenPopups {
  /** The open popup that replaces the bars, if there is one. */
  exclusive: PopupMenu | null = null;
  /** Open popups, in the order in which they were opened. */
  private readonly stack: PopupMenu[] = [];
  private isAutonavPaused = false;

  constructor(
    private readonly api: PlayerModuleApi,
    private readonly autohide: AutohideTracker,
  ) {}

  trackPopupVisibility(popup: PopupMenu, open: boolean): void {
    const position = this.stack.lastIndexOf(popup);
    if (open) this.stack.push(popup);
    else if (position >= 0) this.stack.splice(position, 1);
    this.autohide.setActivityFlag(Activity.Popup, this.stack.length > 0);
  }

  isOpen(popup: unknown): boolean {
    return this.stack.some((open) => open === popup);
  }

  getTopmost(): PopupMenu | null {
    return this.stack[this.stack.length - 1] ?? this.exclusive;
  }

  /** Closes the popups that were opened from `bar`. Called when the bar disappears. */
  closeAllFrom(bar: Element): void {
    for (const popup of [this.exclusive, ...this.stack]) if (popup?.isOpenedFrom(bar)) popup.close();
  }

  /**
   * Asks the host page to pause its countdown to the next video, or to continue it if `wanted` is false. Called when a
   * menu opens or closes.
   */
  requestAutonavPause(wanted: boolean): void {
    if (wanted === this.isAutonavPaused) return;
    this.isAutonavPaused = wanted;
    this.api.application.events.raiseApiEvent('onAutonavPauseRequest', wanted);
  }
}
