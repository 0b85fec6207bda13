/** Arguments of the player or of one video, by name. The values are mostly text, but may have any type. */
export type PlayerArgs = Record<string, unknown>;

/** The service gets only this many characters of the embedding page's address. */
export const MAX_EMBED_URL_LENGTH = 128;

/** True for undefined and null. An empty text counts as given. */
export function isAbsent(value: unknown): value is null | undefined {
  return value === null || value === undefined;
}

/** Compares with "==", because pages pass numbers also as text. */
function equalsLoosely(a: unknown, b: unknown): boolean {
  // biome-ignore lint/suspicious/noDoubleEquals: the conversion is the point here.
  return a == b;
}

export function parseBoolArg<D>(defaultValue: D, value: unknown): D | boolean {
  return isAbsent(value) ? defaultValue : equalsLoosely(value, '1');
}

/** Text that is no number gives NaN, not the default. */
export function parseNumberArg<D>(defaultValue: D, value: unknown): D | number {
  return isAbsent(value) ? defaultValue : Number(value);
}

export function parseStringArg<D>(defaultValue: D, value: unknown): D | string {
  return isAbsent(value) ? defaultValue : String(value);
}

/** Returns the matching member itself: for the text "3" the number 3, if `members` holds numbers. */
export function parseEnumArg<D, M>(defaultValue: D, value: unknown, members: readonly M[]): D | M {
  if (isAbsent(value)) return defaultValue;
  const index = members.findIndex((member) => equalsLoosely(member, value));
  return index < 0 ? defaultValue : members[index];
}

/** The video id under any of the names that pages use for it. */
export function getVideoIdFromArgs(args: PlayerArgs): string | undefined {
  const id = args.docid || args.video_id || args.videoId || args.id;
  return id ? String(id) : undefined;
}

/**
 * Width divided by height of a text such as "16:9"; NaN for any other text. `allowFullSize` also accepts "fullwidth"
 * (Infinity) and "fullheight" (0).
 */
export function parseAspectRatio(text: string, allowFullSize = false): number {
  if (allowFullSize && text === 'fullwidth') return Number.POSITIVE_INFINITY;
  if (allowFullSize && text === 'fullheight') return 0;
  const match = /^([\d.]+):([\d.]+)$/.exec(text);
  const height = match ? Number.parseFloat(match[2]) : 0;
  return height > 0 ? Number.parseFloat(match![1]) / height : Number.NaN;
}
