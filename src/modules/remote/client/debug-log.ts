import { adoptPageGlobal } from '../../../base/page/page-globals';

export type DebugLogHandler = (line: string) => void;

const MAX_WAITING_LINES = 50;
const startTime = /* @__PURE__ */ Date.now();
/** Lines that were written before anybody listened to the log. */
let waitingLines: string[] = [];

/** Returns the log handlers of the whole page. Callers remove their own handler from this list at the end. */
export function getDebugLogHandlers(): DebugLogHandler[] {
  return adoptPageGlobal('zv.qrx.remote.debug.handlers_', () => []);
}

export function addDebugLogHandler(handler: DebugLogHandler): void {
  getDebugLogHandlers().push(handler);
  passOnWaitingLines();
}

export function writeDebugLog(channel: string, message: unknown): void {
  const seconds = ((Date.now() - startTime) / 1000).toFixed(3);
  waitingLines.push(`[${seconds}s] [zv.qrx.remote] ${channel}: ${message}\n`);
  if (getDebugLogHandlers().length) passOnWaitingLines();
  else if (waitingLines.length > MAX_WAITING_LINES) waitingLines.shift();
}

function passOnWaitingLines(): void {
  const lines = waitingLines;
  waitingLines = [];
  for (const line of lines) for (const handler of getDebugLogHandlers().slice()) handler(line);
}
