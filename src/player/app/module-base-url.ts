import { logWarning } from '../../base/logging/error-log';

const CORE_SCRIPT = 'base.js';
/** Matches a stack frame in a script of a player release, and captures the script's address. */
const PLAYER_FRAME = /\(([^()]*\/(?:debug-)?player-[^()]*):\d+:\d+\)/;

/**
 * Returns the address of the folder that contains the core script and the modules' scripts. Returns "" if the core
 * script doesn't have its usual name, because there are no modules to fetch then.
 */
export function getModuleBaseUrl(scriptUrl: string, protocol: string): string {
  const [path] = scriptUrl.split(/[?#]/);
  const url = path.startsWith('//') ? `${protocol}:${path}` : path;
  return url.endsWith(`/${CORE_SCRIPT}`) ? url.slice(0, -CORE_SCRIPT.length) : '';
}

/**
 * Logs a warning if the modules come from another release than the running core script, because they may not fit
 * together.
 */
export function checkModuleBaseUrl(baseUrl: string, stack = new Error().stack ?? ''): void {
  if (stack.includes(baseUrl)) return;
  const runningUrl = PLAYER_FRAME.exec(stack)?.[1];
  if (runningUrl) logWarning(new Error(`Player module URL mismatch: ${runningUrl} vs ${baseUrl}.`));
}
