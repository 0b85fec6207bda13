/** The page's global object. */
// biome-ignore lint/suspicious/noExplicitAny: page globals have no common type.
export const pageWindow = globalThis as any;

/** Reads a dotted page-global name ("zv.config_"); undefined when any step is missing. */
export function getPageGlobal<T = unknown>(name: string): T | undefined {
  let value = pageWindow;
  for (const key of name.split('.')) {
    if (value === null || value === undefined) return undefined;
    value = value[key];
  }
  return value ?? undefined;
}

/** Stores a value under a dotted page-global name, creating the records on the way. */
export function setPageGlobal(name: string, value: unknown): void {
  const keys = name.split('.');
  const last = keys.pop()!;
  let record = pageWindow;
  for (const key of keys) record = record[key] ??= {};
  record[last] = value;
}

/** Adopts the value that an earlier script of this page stored, or stores a new one. */
export function adoptPageGlobal<T>(name: string, create: () => T): T {
  let value = getPageGlobal<T>(name);
  if (value === undefined) {
    value = create();
    setPageGlobal(name, value);
  }
  return value;
}
