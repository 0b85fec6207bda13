import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { Disposable } from '../../base/events/disposable';
import { translateMessage } from '../../base/page/message-table';
import { OneShotTimer } from '../../base/timing/timers';
import type { PlayerConfig } from '../../videodata/player-config';
import { getCurrentVideo, type Suggestion } from './suggestion-view';

const SHOWN_MS = 5000;

/** Tells viewers who are elsewhere on their desktop what begins to play. */
export class NextVideoNotification extends Disposable {
  private notification: Notification | null = null;
  private readonly listeners = this.registerDisposable(new DomListenerGroup(this));
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.close(), SHOWN_MS));

  /** The first time it only asks for permission. */
  open(suggestion: Suggestion, config: PlayerConfig): void {
    if (!('Notification' in window)) return;
    if (Notification.permission === 'default') Notification.requestPermission();
    if (Notification.permission !== 'granted' || document.hasFocus()) return;
    this.close();
    const video = getCurrentVideo(suggestion);
    const notification = this.tryToNotify({ body: video?.title, icon: video?.getThumbnailUrlByName(config) });
    if (!notification) return;
    this.notification = notification;
    this.listeners.listen(notification, 'click', () => {
      window.focus();
      this.close();
    });
    this.timer.start();
  }

  /** Phones only let service workers notify, and throw. */
  private tryToNotify(options: NotificationOptions): Notification | null {
    try {
      return new Notification(translateMessage('Up Next'), options);
    } catch {
      return null;
    }
  }

  close(): void {
    this.timer.stop();
    this.listeners.removeAllDomListeners();
    this.notification?.close();
    this.notification = null;
  }

  protected override releaseResources(): void {
    this.close();
    super.releaseResources();
  }
}
