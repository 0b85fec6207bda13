import { metadataNamespace } from '../../base/page/service-settings';

/** The service's own attributes in an MPD belong to this namespace. */
export const EXTENSION_NAMESPACE = `${metadataNamespace}/zv/2012/10/10`;

/** The first such element inside `element`, else inside its nearest ancestor that has one. */
export function findElement(element: Element, name: string): Element | null {
  for (let scope: Element | null = element; scope; scope = scope.parentElement) {
    const found = scope.getElementsByTagName(name)[0];
    if (found) return found;
  }
  return null;
}

/**
 * The attribute of the element or of its nearest ancestor that gives it a value; empty when none does. With
 * `elementName` the search starts at that element near by.
 */
export function findAttribute(element: Element, name: string, elementName?: string): string {
  let scope = elementName ? findElement(element, elementName) : element;
  while (scope && !scope.getAttribute(name)) scope = scope.parentElement;
  return scope?.getAttribute(name) ?? '';
}

export function readInteger(text: string | null): number {
  return Number.parseInt(text ?? '', 10) || 0;
}

/** Seconds of "PT1H2M3.5S" or of a plain number. */
export function parseIsoDuration(text: string): number {
  if (!text) return 0;
  const match = /PT(?:(\d+)H)?(?:(\d+)M)?(?:([\d.]+)S)?/.exec(text);
  if (!match) return Number.parseFloat(text);
  const [hours, minutes, seconds] = match.slice(1).map((part) => Number.parseFloat(part) || 0);
  return hours * 3600 + minutes * 60 + seconds;
}

/** Marks a timestamp without a zone as UTC; browsers would take it as local time. */
export function normalizeUtcTimestamp(text: string): string {
  return /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}$/.test(text) ? `${text}Z` : text;
}

/** Milliseconds since the epoch; NaN when the text is no date. */
export function parseTimestamp(text: string): number {
  return Date.parse(normalizeUtcTimestamp(text));
}
