import { logWarning } from '../base/logging/error-log';
import type { PlayerMethod } from './embed-player-api';

/** The player's element, to which the player adds its methods. */
export type PlayerElement = HTMLElement & { [method: string]: unknown };

/** Wraps the methods of the player's element, so that they never throw. */
export class ElementMethods {
  /** The error that the latest call has thrown, if any. */
  lastError: unknown;

  wrap(element: PlayerElement, name: string): PlayerMethod | undefined {
    // Reads the method now, not at each call: when the element has lost its player, `addEventListener` is the browser's
    // own.
    const method = element[name];
    if (typeof method !== 'function') return undefined;
    return (...args) => {
      this.lastError = undefined;
      try {
        return method.apply(element, args);
      } catch (error) {
        // Ignores errors of this method, because it runs while the page is being left.
        if (name !== 'sendAbandonmentPing') this.report(error, name);
        return undefined;
      }
    };
  }

  private report(error: unknown, method: string): void {
    try {
      (error as Error).message += ` (${method})`;
    } catch {
      // Leaves the message as it is: some errors of browsers can't be changed, and a thrown text has no message.
    }
    this.lastError = error;
    logWarning(error);
  }
}
