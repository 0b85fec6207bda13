import { getConfigValue, setConfigValues } from '../page/config-registry';
import { getPageGlobal, pageWindow } from '../page/page-globals';

export type ErrorLevel = 'ERROR' | 'WARNING';
type ErrorLogger = (error: unknown, level?: ErrorLevel, ...rest: unknown[]) => void;

/** Passes an error to the page's error logger. Until there is one, errors are kept in the page's settings. */
export function logError(error: unknown, level?: ErrorLevel): void {
  const logger = getPageGlobal<ErrorLogger>('zv.logging.errors.log');
  if (logger) {
    logger(error, level, undefined, undefined, undefined);
    return;
  }
  // Reads the stack, which frees memory: until then, browsers keep all objects on it, even whole players.
  void (error as Error | undefined)?.stack;
  const waiting = getConfigValue<unknown[]>('ERRORS', []);
  waiting.push([error, level, undefined, undefined, undefined]);
  setConfigValues('ERRORS', waiting);
}

export function logWarning(error: unknown): void {
  logError(error, 'WARNING');
}

/**
 * Returns a function that runs `callback` and logs its errors instead of throwing them. If the page hasn't set "zverr",
 * returns `callback` itself, whose errors then reach the browser.
 */
export function wrapWithErrorLogging<F>(callback: F): F {
  if (typeof callback !== 'function' || !pageWindow.zverr) return callback;
  return function (this: unknown, ...args: unknown[]) {
    try {
      return callback.apply(this, args);
    } catch (error) {
      logError(error);
    }
  } as F;
}
