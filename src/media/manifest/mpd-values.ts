import { metadataNamespace } from '../../base/page/service-settings';

/** In a manifest file (an MPD), the service's own attributes belong to this namespace. */
export const EXTENSION_NAMESPACE = `${metadataNamespace}/zv/2012/10/10`;

const LEVELS = 'MPD, Period, AdaptationSet, Representation';

/**
 * Finds the element called `name` that applies to `element`. Looks for it inside `element`, then in each ancestor.
 * Skips elements that belong to a neighbour, such as another Representation. With `attribute`, also skips elements in
 * which this attribute has no value.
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
 * Returns the attribute's value from the element, or from the nearest ancestor that has one. Empty if there is none.
 * With `elementName`, starts at the nearest element of that name that has a value.
 */
export function findAttribute(element: Element, name: string, elementName?: string): string {
  let scope = elementName ? findElement(element, elementName, name) : element;
  while (scope && !scope.getAttribute(name)) scope = scope.parentElement;
  return scope?.getAttribute(name) ?? '';
}

export function readInteger(text: string | null): number {
  return Number.parseInt(text ?? '', 10) || 0;
}

/** Returns the frames per second for a text such as "30", "60/2" or "30000/1001". */
export function parseFrameRate(text: string): number {
  const [frames, seconds] = text.split('/').map(Number);
  return Math.round(frames / (seconds || 1)) || 0;
}

/** Returns the seconds for a text such as "PT1H2M3.5S" or "P0Y0M1DT2H", or for a plain number. */
export function parseIsoDuration(text: string): number {
  if (!text) return 0;
  const match = /P(?:\d+Y)?(?:\d+M)?(?:(\d+)D)?T?(?:(\d+)H)?(?:(\d+)M)?(?:([\d.]+)S)?/.exec(text);
  if (!match) return Number.parseFloat(text);
  const [days, hours, minutes, seconds] = match.slice(1).map((part) => Number.parseFloat(part) || 0);
  return ((days * 24 + hours) * 60 + minutes) * 60 + seconds;
}

/** Adds "Z", which means UTC, to a time without a zone. Without it, browsers would take the time as local. */
export function normalizeUtcTimestamp(text: string): string {
  return /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}$/.test(text) ? `${text}Z` : text;
}

/** Returns the milliseconds since 1970, or NaN if the text is no date. */
export function parseTimestamp(text: string): number {
  return Date.parse(normalizeUtcTimestamp(text));
}
