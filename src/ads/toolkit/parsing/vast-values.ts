import { getNodeText } from '../../../base/dom/xml-documents';
import type { TimeOffset } from '../model/time-offset';

export const readText = (element: Element): string => getNodeText(element) ?? '';

/** Reads a text whose special characters are escaped twice. */
export const readDecodedText = (element: Element): string => getNodeText(element, true) ?? '';

/** Converts a text into a number. Returns NaN if the text is empty or not a number. */
export function parseNumberText(text: string | null | undefined): number {
  return text?.trim() ? Number(text) : Number.NaN;
}

export function parseBooleanText(text: string | null | undefined, defaultValue: boolean): boolean {
  if (/^(true|1)$/i.test(text ?? '')) return true;
  return /^(false|0)$/i.test(text ?? '') ? false : defaultValue;
}

/** Returns the seconds of a text such as "00:01:05.5", and -1 for any other text. */
export function parseClockTime(text: string): number {
  const parts = text.split(':').map((part) => Number(part) || 0);
  return parts.length === 3 ? parts[0] * 3600 + parts[1] * 60 + parts[2] : -1;
}

/** Reads a text such as "00:00:05" or "25%". Returns undefined for any other text. */
export function parseTimeOffset(text: string | null): TimeOffset | undefined {
  const percentage = /^(.+?)%/.exec(text ?? '');
  const value = percentage ? parseNumberText(percentage[1]) : parseClockTime(text ?? '');
  return value >= 0 ? { value, isPercent: percentage !== null } : undefined;
}

export interface AdParameters {
  readonly adParameters: Readonly<Record<string, string>>;
  readonly rawAdParameters: string;
}

export function parseAdParameters(element: Element): AdParameters {
  const rawAdParameters = readText(element);
  return { adParameters: parseAdParameterText(rawAdParameters), rawAdParameters };
}

/** Reads a text such as "a=1, b=2". Invalid pieces are left out. */
function parseAdParameterText(text: string): Record<string, string> {
  const parameters: Record<string, string> = {};
  for (const piece of text.split(',')) {
    const [name, value, ...rest] = piece.split('=').map((part) => part.trim());
    if (name && value !== undefined && rest.length === 0) parameters[name] = value;
  }
  return parameters;
}

/** Whether the text is an address, absolute or relative. Returns false for an empty or invalid one. */
export function isParseableUrl(text: string): boolean {
  try {
    return text !== '' && Boolean(new URL(text, location.href));
  } catch {
    return false;
  }
}
