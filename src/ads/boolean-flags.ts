/** Reads a flag as ad servers write them: "1", "true", "TRUE". */
export function parseBooleanFlag(value: unknown): boolean {
  return Boolean(value) && /true|1/i.test(String(value));
}

/** A key in other letter case counts only where the exact one has no value. */
export function getFlagIgnoreCase(flags: Readonly<Record<string, unknown>>, key: string): boolean {
  if (flags[key]) return parseBooleanFlag(flags[key]);
  const similar = Object.keys(flags).find((name) => name !== key && name.toLowerCase() === key.toLowerCase());
  return similar !== undefined && parseBooleanFlag(flags[similar]);
}
