import { logWarning } from '../base/logging/error-log';
import type { PlayerMethod } from './embed-player-api';

/** The player's element, to which the player adds its methods. */
export type PlayerElement = HTMLElement & { [method: string]: unknown };

/** Wraps the methods of the player's element, so that they never throw. */
export class ElementMethods {
  /** The error that the latest call has thrown, if any. */
  lastError: unknown;

  wrap(element: PlayerElement, name: string): PlayerMethod | undefined {
    // The method is read only now: without its player, the element has its own `addEventListener` again.
    const method = element[name];
    if (typeof method !== 'function') return undefined;
    return (...args) => {
      this.lastError = undefined;
      try {
        return method.apply(element, args);
      } catch (error) {
        // Errors of this method don't matter, because it runs while the page is being left.
        if (name !== 'sendAbandonmentPing') this.report(error, name);
        return undefined;
      }
    };
  }

  private report(error: unknown, method: string): void {
    try {
      (error as Error).message += ` (${method})`;
    } catch {
      // Some errors of browsers can't be changed, and a thrown text has no message.
    }
    this.lastError = error;
    logWarning(error);
  }
}
