/** Arguments by which a host page chooses a video. */
export interface VideoLoadArgs {
  videoId?: string;
  mediaContentUrl?: string;
  startSeconds?: number;
  endSeconds?: number;
  suggestedQuality?: string;
  two_stage_token?: string;
}

export interface PlaylistLoadArgs {
  playlist?: string | string[];
  list?: string;
  listType?: string;
  index?: number;
  startSeconds?: number;
  suggestedQuality?: string;
}

const VIDEO_KEYS = [
  'endSeconds',
  'startSeconds',
  'mediaContentUrl',
  'suggestedQuality',
  'videoId',
  'two_stage_token',
] as const;
const PLAYLIST_KEYS = ['playlist', 'list', 'listType', 'index', 'startSeconds', 'suggestedQuality'] as const;

/**
 * Returns the host's arguments as one object. If the host has passed an object, removes unknown keys and values of 0
 * from it.
 */
export function normalizeVideoLoadArgs(
  video: string | VideoLoadArgs | null,
  startSeconds?: number,
  suggestedQuality?: string,
): VideoLoadArgs {
  if (isObject(video)) return pickSetKeys(video, VIDEO_KEYS);
  return { videoId: video as string, startSeconds, suggestedQuality };
}

/** Like `normalizeVideoLoadArgs`, but the video is given by an address, such as that of its embed page. */
export function parseVideoUrlArgs(
  address: string | VideoLoadArgs,
  startSeconds?: number,
  suggestedQuality?: string,
): VideoLoadArgs {
  const args = isObject(address) ? address : { mediaContentUrl: address, startSeconds, suggestedQuality };
  const match = /\/(?:v|e|embed)\/([^#?]+)/.exec(String(args.mediaContentUrl ?? ''));
  return normalizeVideoLoadArgs({ ...args, videoId: match?.[1] });
}

/**
 * Like `normalizeVideoLoadArgs`, but for a playlist. A text of 16 characters is the id of a stored list. Any other text
 * contains video ids.
 */
export function normalizePlaylistLoadArgs(
  playlist: string | string[] | PlaylistLoadArgs,
  index?: number,
  startSeconds?: number,
  suggestedQuality?: string,
): PlaylistLoadArgs {
  if (isObject(playlist) && !Array.isArray(playlist)) return pickSetKeys(playlist, PLAYLIST_KEYS);
  const isListId = typeof playlist === 'string' && playlist.length === 16;
  return { index, startSeconds, suggestedQuality, ...(isListId ? { list: `PL${playlist}` } : { playlist }) };
}

function isObject<T>(value: T): value is T & object {
  return typeof value === 'object' && value !== null;
}

function pickSetKeys<T extends object>(source: T, keys: readonly (keyof T)[]): T {
  const picked = {} as T;
  for (const key of keys) if (source[key]) picked[key] = source[key];
  return picked;
}
