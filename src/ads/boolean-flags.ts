/** Returns true for the texts by which ad servers set a flag: "1", "true" and "TRUE". */
export function parseBooleanFlag(value: unknown): boolean {
  return Boolean(value) && /true|1/i.test(String(value));
}

/** Reads the flag with this key. If it isn't set, reads the first key that differs only in upper and lower case. */
export function getFlagIgnoreCase(flags: Readonly<Record<string, unknown>>, key: string): boolean {
  if (flags[key]) return parseBooleanFlag(flags[key]);
  const similar = Object.keys(flags).find((name) => name.toLowerCase() === key.toLowerCase());
  return similar !== undefined && parseBooleanFlag(flags[similar]);
}
