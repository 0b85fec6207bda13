/** The page's global object. */
// biome-ignore lint/suspicious/noExplicitAny: page globals have no common type.
export const pageWindow = globalThis as any;

/** Returns the page global with a dotted name, such as "zv.config_". Undefined if any part of it is missing. */
export function getPageGlobal<T = unknown>(name: string): T | undefined {
  let value = pageWindow;
  for (const key of name.split('.')) {
    if (value === null || value === undefined) return undefined;
    value = value[key];
  }
  return value ?? undefined;
}

/** Sets the page global with a dotted name, and creates the objects around it if they are missing. */
export function setPageGlobal(name: string, value: unknown): void {
  const keys = name.split('.');
  const last = keys.pop()!;
  let record = pageWindow;
  for (const key of keys) record = record[key] ??= {};
  record[last] = value;
}

/** Returns the page global that an earlier script has set, or else sets it to a new value. */
export function adoptPageGlobal<T>(name: string, create: () => T): T {
  let value = getPageGlobal<T>(name);
  if (value === undefined) {
    value = create();
    setPageGlobal(name, value);
  }
  return value;
}
