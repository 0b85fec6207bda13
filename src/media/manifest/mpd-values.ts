import { metadataNamespace } from '../../base/page/service-settings';

/** The service's own attributes in an MPD belong to this namespace. */
export const EXTENSION_NAMESPACE = `${metadataNamespace}/zv/2012/10/10`;

const LEVELS = 'MPD, Period, AdaptationSet, Representation';

/**
 * Finds the element called `name` that applies to `element`: inside it, or else in its nearest ancestor that has one.
 * Skips elements that belong to a neighbour, such as another Representation. With `attribute`, also skips those without
 * a value for it.
 */
export function findElement(element: Element, name: string, attribute?: string): Element | null {
  for (let scope: Element | null = element; scope; scope = scope.parentElement) {
    const found = Array.from(scope.getElementsByTagName(name)).find(
      (candidate) =>
        candidate.parentElement?.closest(LEVELS)?.contains(element) &&
        (!attribute || candidate.getAttribute(attribute)),
    );
    if (found) return found;
  }
  return null;
}

/**
 * Returns the attribute's value from the element or its nearest ancestor with one; empty if there is none. With
 * `elementName`, starts at the nearest element of that name that has a value.
 */
export function findAttribute(element: Element, name: string, elementName?: string): string {
  let scope = elementName ? findElement(element, elementName, name) : element;
  while (scope && !scope.getAttribute(name)) scope = scope.parentElement;
  return scope?.getAttribute(name) ?? '';
}

export function readInteger(text: string | null): number {
  return Number.parseInt(text ?? '', 10) || 0;
}

/** Frames per second of "30", "60/2" or "30000/1001". */
export function parseFrameRate(text: string): number {
  const [frames, seconds] = text.split('/').map(Number);
  return Math.round(frames / (seconds || 1)) || 0;
}

/** Seconds of "PT1H2M3.5S", "P0Y0M1DT2H" or a plain number. */
export function parseIsoDuration(text: string): number {
  if (!text) return 0;
  const match = /P(?:\d+Y)?(?:\d+M)?(?:(\d+)D)?T?(?:(\d+)H)?(?:(\d+)M)?(?:([\d.]+)S)?/.exec(text);
  if (!match) return Number.parseFloat(text);
  const [days, hours, minutes, seconds] = match.slice(1).map((part) => Number.parseFloat(part) || 0);
  return ((days * 24 + hours) * 60 + minutes) * 60 + seconds;
}

/** Marks a timestamp without a zone as UTC; browsers would take it as local time. */
export function normalizeUtcTimestamp(text: string): string {
  return /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}$/.test(text) ? `${text}Z` : text;
}

/** Milliseconds since the epoch; NaN when the text is no date. */
export function parseTimestamp(text: string): number {
  return Date.parse(normalizeUtcTimestamp(text));
}
