import { metadataNamespace } from '../../base/page/service-settings';

/** In a manifest file (an MPD), the service's own attributes belong to this namespace. */
export const EXTENSION_NAMESPACE = `${metadataNamespace}/zv/2012/10/10`;

const LEVELS = ['MPD', 'Period', 'AdaptationSet', 'Representation'];
/** An element inherits nothing from elements further away. In real manifests, a Representation has three ancestors. */
const MAX_DEPTH = 20;

type ElementsByLevel = ReadonlyMap<Element, Element>;

/** For each manifest the results of `mapFirstElements`, by what was looked for. */
const knownElements = new WeakMap<Document, Map<string, ElementsByLevel>>();

/** Returns the element and its ancestors, the nearest first. */
export function listScopes(element: Element | null): Element[] {
  const scopes: Element[] = [];
  for (let scope = element; scope && scopes.length < MAX_DEPTH; scope = scope.parentElement) scopes.push(scope);
  return scopes;
}

export function listChildren(element: Element | null, name: string): Element[] {
  return Array.from(element?.children ?? []).filter(({ tagName }) => tagName === name);
}

/**
 * Finds the element called `name` that applies to `element`. Looks for it inside `element`, then in each ancestor.
 * Skips elements that belong to a neighbour, such as another Representation. With `attribute`, also skips elements in
 * which this attribute has no value.
 */
export function findElement(element: Element, name: string, attribute = ''): Element | null {
  const { ownerDocument } = element;
  const known = knownElements.get(ownerDocument) ?? new Map<string, ElementsByLevel>();
  knownElements.set(ownerDocument, known);
  const key = `${name} ${attribute}`;
  const elements = known.get(key) ?? mapFirstElements(ownerDocument, name, attribute);
  known.set(key, elements);
  const level = listScopes(element).find((scope) => elements.has(scope));
  return (level && elements.get(level)) ?? null;
}

/**
 * Returns the first element called `name` of each level, such as each Representation. Reads the manifest only once for
 * all levels, because there may be thousands.
 */
function mapFirstElements(manifest: Document, name: string, attribute: string): ElementsByLevel {
  const elements = new Map<Element, Element>();
  for (const element of Array.from(manifest.getElementsByTagName(name))) {
    if (attribute && !element.getAttribute(attribute)) continue;
    const level = listScopes(element.parentElement).find(({ tagName }) => LEVELS.includes(tagName));
    if (level && !elements.has(level)) elements.set(level, element);
  }
  return elements;
}

/**
 * Returns the attribute's value from the element, or from the nearest ancestor that has one. Empty if there is none.
 * With `elementName`, starts at the nearest element of that name that has a value.
 */
export function findAttribute(element: Element, name: string, elementName?: string): string {
  const start = elementName ? findElement(element, elementName, name) : element;
  for (const scope of listScopes(start)) {
    const value = scope.getAttribute(name);
    if (value) return value;
  }
  return '';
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
