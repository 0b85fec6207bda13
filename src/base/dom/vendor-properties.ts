/** Browser engines, each told by its own token, with the prefix of their early properties. */
const VENDOR_PREFIXES: readonly [engine: RegExp, prefix: string][] = [
  [/WebKit\//, 'webkit'],
  [/Gecko\/\d/, 'moz'],
];

/** The property, else its form with this browser's vendor prefix. */
export function getVendorPrefixedProperty<T = unknown>(name: string, object: object): T | undefined {
  const properties = object as Record<string, T | undefined>;
  if (name in object) return properties[name];
  const vendor = VENDOR_PREFIXES.find(([engine]) => engine.test(navigator.userAgent));
  return vendor && properties[vendor[1] + name[0].toUpperCase() + name.slice(1)];
}

/** The first truthy property of a list of names. */
export function getFirstAvailableProperty<T = unknown>(
  names: readonly string[],
  object: object | null | undefined,
): T | undefined {
  const properties = (object ?? {}) as Record<string, T | undefined>;
  const available = names.find((name) => properties[name]);
  return available === undefined ? undefined : properties[available];
}
