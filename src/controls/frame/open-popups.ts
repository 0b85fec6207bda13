import type { PlayerModuleApi } from '../../player/api/module-api';
import type { PopupMenu } from '../popup-menu';
import { Activity, type AutohideTracker } from './autohide-tracker';

/** Remembers what is open, so that the controls stay and the viewer can close one thing after the other. */
export class OpenPopups {
  /** Stands in the place of the bars. */
  exclusive: PopupMenu | null = null;
  /** The last one was opened last. */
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

  /** What stays behind when its bar goes would only be in the way. */
  closeAllFrom(bar: Element): void {
    for (const popup of [this.exclusive, ...this.stack]) if (popup?.isOpenedFrom(bar)) popup.close();
  }

  /** The host may count down to the next video: not while the viewer reads a menu. */
  requestAutonavPause(wanted: boolean): void {
    if (wanted === this.isAutonavPaused) return;
    this.isAutonavPaused = wanted;
    this.api.application.events.raiseApiEvent('onAutonavPauseRequest', wanted);
  }
}
