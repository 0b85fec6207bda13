/** Copies an object with all lists and objects inside. Missing list items stay missing. */
export function deepCopyValue<T>(value: T): T {
  if (typeof value !== 'object' || value === null) return value;
  const source = value as Record<string, unknown>;
  const copy = (Array.isArray(value) ? new Array(value.length) : {}) as Record<string, unknown>;
  for (const key of Object.keys(source)) copy[key] = deepCopyValue(source[key]);
  return copy as T;
}
