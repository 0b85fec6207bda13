import { translateMessage } from '../../base/page/message-table';
import { setGuardedTimeout } from '../../base/timing/timers';
import type { PlayerConfig } from '../../videodata/player-config';
import { getCurrentVideo, type Suggestion } from './suggestion-view';

const SHOWN_MS = 5000;

/**
 * Tells viewers who are using another window which video starts next. The first call only asks for permission. The
 * notification stays when the end screen disappears, which happens as soon as the next video loads.
 */
export function notifyOfNextVideo(suggestion: Suggestion, config: PlayerConfig): void {
  if (!('Notification' in window)) return;
  if (Notification.permission === 'default') Notification.requestPermission();
  if (Notification.permission !== 'granted' || document.hasFocus()) return;
  const video = getCurrentVideo(suggestion);
  const notification = tryToNotify({ body: video?.title, icon: video?.getThumbnailUrlByName(config) });
  if (!notification) return;
  notification.addEventListener('click', () => {
    window.focus();
    notification.close();
  });
  setGuardedTimeout(() => notification.close(), SHOWN_MS);
}

/** Returns null on phones: only service workers may notify there, and the constructor throws an error. */
function tryToNotify(options: NotificationOptions): Notification | null {
  try {
    return new Notification(translateMessage('Up Next'), options);
  } catch {
    return null;
  }
}
