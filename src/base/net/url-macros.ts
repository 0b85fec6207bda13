import { hasOwn } from '../values/own-properties';

/** Characters that all values of an address may have together. No server accepts an address of this length. */
const MAX_LENGTH = 65_536;

/**
 * Replaces macros, which are names in brackets such as "[CACHEBUSTING]", with their encoded values. Names without a
 * value stay, as do all names from the first value on with which the address would be too long.
 */
export function fillUrlMacros(url: string, values: Readonly<Record<string, unknown>>): string {
  let length = 0;
  return url.replace(/\[(\w+)\]/g, (macro, name) => {
    if (length > MAX_LENGTH) return macro;
    try {
      const value = hasOwn(values, name) ? values[name] : undefined;
      if (value === undefined || value === null) return macro;
      const text = String(value);
      length += text.length;
      if (length > MAX_LENGTH) return macro;
      // Commas stay unescaped, so that lists are readable.
      return text && !text.trim() ? macro : encodeURIComponent(text).replace(/%2C/g, ',');
    } catch {
      return macro;
    }
  });
}
