/*
 * Turns a caught value of unknown shape into a POST request to `/error_204`. `reportClientError`
 * first filters by switch, limit, message and script, and fills gaps in the error's fields with
 * defaults. It then puts the short facts into the URL and the stack, client data and tracking
 * parameters into the form body. The count and the set of messages belong to the module, so they
 * last as long as the script and are shared by all callers.
 */
import { buildRequestBody, buildRequestUrl } from '../net/request-content';
import { sendXhr } from '../net/xhr';
import { getConfigValue, getConfigValueOrUndefined } from '../page/config-registry';
import { getPageGlobal, pageWindow } from '../page/page-globals';
import type { ErrorLevel } from './error-log';

const MAX_REPORTS = 5;
const MAX_MESSAGE_LENGTH = 1000;
const NOT_AVAILABLE = 'Not available';

/** Scripts that browser extensions run in the page. Their errors aren't reported. */
const USER_SCRIPT_FILES = ['/userscript.js', '/content-script.js'];

/** Properties of errors. Each browser has only some of them. */
interface ErrorFields {
  message?: string;
  name?: string;
  lineNumber?: number | string;
  line?: number | string;
  columnNumber?: number | string;
  fileName?: string;
  filename?: string;
  sourceURL?: string;
  stack?: string;
  stacktrace?: string;
  params?: unknown;
}

/**
 * Every field is filled, so the builders below need no checks for missing values.
 */
interface NormalizedError {
  message: string;
  name: string;
  lineNumber: number | string;
  fileName: string;
  stack: string;
}

let reportCount = 0;
const reportedMessages = /* @__PURE__ */ new Set<string>();

/** Reports an error to the service. Each script sends only a few reports, and each message only once. */
export function reportClientError(
  error: unknown,
  level: ErrorLevel = 'ERROR',
  clientName?: unknown,
  clientVersion?: unknown,
  sendAnyway = false,
  parameters: Record<string, unknown> = {},
): void {
  // `sendAnyway` overrides only the page's switch, not the limit. Empty values such as null or ''
  // end here, which is why `normalizeError` never sees null.
  if (!error || !(pageWindow.zverr || sendAnyway) || reportCount >= MAX_REPORTS) return;
  const fields: ErrorFields = typeof error === 'object' ? error : {};
  const own: Record<string, unknown> = {
    name: clientName || getConfigValue('COREWIRE_CONTEXT_CLIENT_NAME', 1),
    version: clientVersion || getConfigValueOrUndefined('COREWIRE_CONTEXT_CLIENT_VERSION'),
  };
  if (fields.params) own.params = toJson(fields.params);
  // `own` comes last so that its values win: a `name` in `parameters` can't replace the client's
  // name.
  const client = { ...own, ...parameters, ...own };

  const normalized = normalizeError(error);
  const stack = String(fields.stacktrace || normalized.stack);
  // Compares whole messages, before they are cut for the URL. Two long messages that differ only
  // after character 1000 therefore count as different.
  if (reportedMessages.has(normalized.message) || USER_SCRIPT_FILES.some((file) => stack.includes(file))) return;

  const method = 'POST';
  const queryParams = buildQueryParams(normalized, level, client, fields.columnNumber);
  const formParams = buildFormParams(normalized, stack, client);
  const url = buildRequestUrl(`${getConfigValue('FAULTNET_REPORT_HOST', '')}/error_204`, { queryParams });
  // Sends the report without a callback: the answer doesn't matter.
  sendXhr(url, undefined, method, buildRequestBody(url, { method, formParams }));
  // Recorded only after sending: if a step above throws, the message isn't marked as reported and
  // uses up none of the five reports.
  reportedMessages.add(normalized.message);
  reportCount++;
}

function buildQueryParams(
  error: NormalizedError,
  level: ErrorLevel,
  client: Record<string, unknown>,
  column: number | string | undefined,
): Record<string, string> {
  const params: Record<string, string> = {
    a: 'logerror',
    t: 'jserror',
    type: error.name,
    msg: error.message.slice(0, MAX_MESSAGE_LENGTH),
    line: toLineText(error.lineNumber, column),
    level,
    'client.name': String(client.name),
  };
  if (client.version) params['client.version'] = String(client.version);
  return params;
}

function buildFormParams(
  error: NormalizedError,
  stack: string,
  client: Record<string, unknown>,
): Record<string, string> {
  const params: Record<string, string> = {
    url: getConfigValue('PAGE_NAME', window.location.href),
    file: error.fileName,
  };
  if (stack) params.stack = stack;
  for (const key of Object.keys(client)) {
    if (client[key] !== undefined) params[`client.${key}`] = String(client[key]);
  }
  const tracking = getConfigValueOrUndefined<Record<string, unknown>>('LATEST_FAULTNET_SERVICE_TRACKING_PARAMS') ?? {};
  // Written last and without a prefix, so a tracking parameter named `url` or `stack` would
  // replace the value set above.
  for (const key of Object.keys(tracking)) params[key] = String(tracking[key]);
  return params;
}

/**
 * Joins the two only if both start with a number: 12 and 7 give "12:7", but 12 without a column
 * gives "12", and an unknown line stays "Not available".
 */
function toLineText(line: number | string, column: number | string | undefined): string {
  const isNumber = (value: unknown) => !Number.isNaN(Number.parseFloat(String(value)));
  return isNumber(line) && isNumber(column) ? `${line}:${column}` : String(line);
}

function normalizeError(error: unknown): NormalizedError {
  const pageUrl = window.location.href;
  // Thrown strings and numbers have no fields to read, so their text becomes the message and the
  // page's address stands in for the file.
  if (typeof error !== 'object') {
    return {
      message: String(error),
      name: 'Unknown error',
      lineNumber: NOT_AVAILABLE,
      fileName: pageUrl,
      stack: NOT_AVAILABLE,
    };
  }
  const fields = error as ErrorFields;
  // `||` also replaces empty strings and 0: an error with line number 0 is reported as "Not
  // available" unless `line` has a value.
  return {
    message: String(fields.message || NOT_AVAILABLE),
    name: String(fields.name || 'UnknownError'),
    lineNumber: readOr(() => fields.lineNumber || fields.line || NOT_AVAILABLE),
    fileName: readOr(
      () =>
        fields.fileName || fields.filename || fields.sourceURL || getPageGlobal<string>('$norbDebugFname') || pageUrl,
    ),
    stack: String(fields.stack || NOT_AVAILABLE),
  };
}

/**
 * Returns the value, or a default if reading it throws. Some browsers throw if code reads where an error of another
 * site's script occurred.
 */
function readOr<T>(read: () => T): T | string {
  // Callers pass a function rather than a value, so that the property is read inside this `try`.
  try {
    return read();
  } catch {
    return NOT_AVAILABLE;
  }
}

function toJson(value: unknown): string {
  // Circular objects and BigInt values make `JSON.stringify` throw. The report is still sent,
  // without these details.
  try {
    return JSON.stringify(value);
  } catch {
    return NOT_AVAILABLE;
  }
}
