import { logWarning } from '../base/logging/error-log';
import type { PlayerMethod } from './embed-player-api';

/** The player puts its methods onto its element. */
export type PlayerElement = HTMLElement & { [method: string]: unknown };

/** The methods of the player's element in a form that never throws. */
export class ElementMethods {
  /** What the latest call threw, if it did. */
  lastError: unknown;

  wrap(element: PlayerElement, name: string): PlayerMethod | undefined {
    // Taken now: the element's own listener methods come back when the player leaves it.
    const method = element[name];
    if (typeof method !== 'function') return undefined;
    return (...args) => {
      this.lastError = undefined;
      try {
        return method.apply(element, args);
      } catch (error) {
        // Nobody can wait for that one: the page is going away.
        if (name !== 'sendAbandonmentPing') this.report(error, name);
        return undefined;
      }
    };
  }

  private report(error: unknown, method: string): void {
    try {
      (error as Error).message += ` (${method})`;
    } catch {
      // The browser's own errors can't be changed, and texts have no message.
    }
    this.lastError = error;
    logWarning(error);
  }
}
