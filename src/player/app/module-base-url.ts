import { logWarning } from '../../base/logging/error-log';

const CORE_SCRIPT = 'base.js';
/** Place of a stack frame in a script of a player release. */
const PLAYER_FRAME = /\(([^()]*\/(?:debug-)?player-[^()]*):\d+:\d+\)/;

/** Module scripts lie beside the core script. Empty when that has another name: then there are none to fetch. */
export function getModuleBaseUrl(scriptUrl: string, protocol: string): string {
  const [path] = scriptUrl.split(/[?#]/);
  const url = path.startsWith('//') ? `${protocol}:${path}` : path;
  return url.endsWith(`/${CORE_SCRIPT}`) ? url.slice(0, -CORE_SCRIPT.length) : '';
}

/** Modules of another release than the running core may not fit to it. */
export function checkModuleBaseUrl(baseUrl: string, stack = new Error().stack ?? ''): void {
  if (stack.includes(baseUrl)) return;
  const runningUrl = PLAYER_FRAME.exec(stack)?.[1];
  if (runningUrl) logWarning(new Error(`Player module URL mismatch: ${runningUrl} vs ${baseUrl}.`));
}
