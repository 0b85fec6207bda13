/** Arguments of the player or of one video: text, unless a caller passes another kind. */
export type PlayerArgs = Record<string, unknown>;

/** The service hears no more of the address of the page around the player. */
export const MAX_EMBED_URL_LENGTH = 128;

/** Missing or null. An empty text is a given value. */
export function isAbsent(value: unknown): value is null | undefined {
  return value === null || value === undefined;
}

/** The text "2" equals the number 2: pages give both kinds. */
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

/** The member itself comes back, so a text "3" yields the number 3 of a set of numbers. */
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

/** "16:9" as a number; NaN for anything else. `allowFullSize` also takes the words for the player's whole width or height. */
export function parseAspectRatio(text: string, allowFullSize = false): number {
  if (allowFullSize && text === 'fullwidth') return Number.POSITIVE_INFINITY;
  if (allowFullSize && text === 'fullheight') return 0;
  const match = /^([\d.]+):([\d.]+)$/.exec(text);
  const height = match ? Number.parseFloat(match[2]) : 0;
  return height > 0 ? Number.parseFloat(match![1]) / height : Number.NaN;
}
