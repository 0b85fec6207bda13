/** For each browser engine, the text by which it is recognised, and the prefix of its experimental properties. */
const VENDOR_PREFIXES: readonly [engine: RegExp, prefix: string][] = [
  [/WebKit\//, 'webkit'],
  [/Gecko\/\d/, 'moz'],
];

/** Returns the property. If the object doesn't have it, returns the one with this browser's vendor prefix. */
export function getVendorPrefixedProperty<T = unknown>(name: string, object: object): T | undefined {
  const properties = object as Record<string, T | undefined>;
  if (name in object) return properties[name];
  const vendor = VENDOR_PREFIXES.find(([engine]) => engine.test(navigator.userAgent));
  return vendor && properties[vendor[1] + name[0].toUpperCase() + name.slice(1)];
}

/** Returns the first of the named properties that has a truthy value. */
export function getFirstAvailableProperty<T = unknown>(
  names: readonly string[],
  object: object | null | undefined,
): T | undefined {
  const properties = (object ?? {}) as Record<string, T | undefined>;
  const available = names.find((name) => properties[name]);
  return available === undefined ? undefined : properties[available];
}
