/** Arguments of the player or of one video, by name. The values are mostly text, but may have any type. */
export type PlayerArgs = Record<string, unknown>;

/** The service gets only this many characters of the embedding page's address. */
export const MAX_EMBED_URL_LENGTH = 128;

/** Whether the value is undefined or null. An empty text isn't absent. */
export function isAbsent(value: unknown): value is null | undefined {
  return value === null || value === undefined;
}

/** Compares with "==", because pages also pass numbers as text: "1" equals 1. */
function equalsLoosely(a: unknown, b: unknown): boolean {
  // biome-ignore lint/suspicious/noDoubleEquals: the conversion is the point here.
  return a == b;
}

export function parseBoolArg<D>(defaultValue: D, value: unknown): D | boolean {
  return isAbsent(value) ? defaultValue : equalsLoosely(value, '1');
}

/** Returns the value as a number, or the default if the value is absent. A text that is no number gives NaN. */
export function parseNumberArg<D>(defaultValue: D, value: unknown): D | number {
  return isAbsent(value) ? defaultValue : Number(value);
}

export function parseStringArg<D>(defaultValue: D, value: unknown): D | string {
  return isAbsent(value) ? defaultValue : String(value);
}

/**
 * Returns the member that equals the value: for the text "3", this may be the number 3. If no member equals the value,
 * returns the default.
 */
export function parseEnumArg<D, M>(defaultValue: D, value: unknown, members: readonly M[]): D | M {
  if (isAbsent(value)) return defaultValue;
  const index = members.findIndex((member) => equalsLoosely(member, value));
  return index < 0 ? defaultValue : members[index];
}

/** Returns the video's id, which pages pass under different names. */
export function getVideoIdFromArgs(args: PlayerArgs): string | undefined {
  const id = args.docid || args.video_id || args.videoId || args.id;
  return id ? String(id) : undefined;
}

/**
 * Returns width divided by height for a text such as "16:9", and NaN for any other text. `allowFullSize` also accepts
 * "fullwidth" (Infinity) and "fullheight" (0).
 */
export function parseAspectRatio(text: string, allowFullSize = false): number {
  if (allowFullSize && text === 'fullwidth') return Number.POSITIVE_INFINITY;
  if (allowFullSize && text === 'fullheight') return 0;
  const match = /^([\d.]+):([\d.]+)$/.exec(text);
  const height = match ? Number.parseFloat(match[2]) : 0;
  return height > 0 ? Number.parseFloat(match![1]) / height : Number.NaN;
}
