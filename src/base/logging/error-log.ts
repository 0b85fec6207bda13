import { getConfigValue, setConfigValues } from '../page/config-registry';
import { getPageGlobal, pageWindow } from '../page/page-globals';

export type ErrorLevel = 'ERROR' | 'WARNING';
type ErrorLogger = (error: unknown, level?: ErrorLevel, ...rest: unknown[]) => void;

/** Hands an error to the page's error logger; without one it waits in the registry. */
export function logError(error: unknown, level?: ErrorLevel): void {
  const logger = getPageGlobal<ErrorLogger>('zv.logging.errors.log');
  if (logger) {
    logger(error, level, undefined, undefined, undefined);
    return;
  }
  // Browsers keep every object on an error's stack, whole players among them, until the stack is read.
  void (error as Error | undefined)?.stack;
  const waiting = getConfigValue<unknown[]>('ERRORS', []);
  waiting.push([error, level, undefined, undefined, undefined]);
  setConfigValues('ERRORS', waiting);
}

export function logWarning(error: unknown): void {
  logError(error, 'WARNING');
}

/**
 * Reports what `callback` throws instead of letting it escape. Decides now, not when called: without the page's
 * "zverr" switch the very same function comes back and exceptions reach the platform.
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
