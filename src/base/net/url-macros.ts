import { hasOwn } from '../values/own-properties';

/**
 * Replaces macros, which are names in brackets such as "[CACHEBUSTING]", with their encoded values. Names without a
 * value stay.
 */
export function fillUrlMacros(url: string, values: Readonly<Record<string, unknown>>): string {
  return url.replace(/\[(\w+)\]/g, (macro, name) => {
    try {
      const value = hasOwn(values, name) ? values[name] : undefined;
      if (value === undefined || value === null) return macro;
      const text = String(value);
      // Commas stay unescaped, so that lists are readable.
      return text && !text.trim() ? macro : encodeURIComponent(text).replace(/%2C/g, ',');
    } catch {
      return macro;
    }
  });
}
