import { hasOwn } from '../values/own-properties';

/** Fills names in brackets ("[CACHEBUSTING]") with encoded values. Whatever has no value stays as it is. */
export function fillUrlMacros(url: string, values: Readonly<Record<string, unknown>>): string {
  return url.replace(/\[(\w+)\]/g, (macro, name) => {
    try {
      const value = hasOwn(values, name) ? values[name] : undefined;
      if (value === undefined || value === null) return macro;
      const text = String(value);
      // Lists stay readable.
      return text && !text.trim() ? macro : encodeURIComponent(text).replace(/%2C/g, ',');
    } catch {
      return macro;
    }
  });
}
