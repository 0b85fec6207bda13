import { getStoredValue, setStoredValue } from '../base/storage/stored-values';
import { hasOwn } from '../base/values/own-properties';

const storageKey = 'zv-player-two-stage-token';
/** Stored tokens are kept for this many seconds. */
const lifetime = 300;

interface VideoRequest {
  video_id?: unknown;
  videoId?: unknown;
  two_stage_token?: unknown;
}

/**
 * Returns the one-time tokens that another page of the service has stored, by video id. `attachTwoStageToken` adds them
 * to requests for a video's information.
 */
export function readTwoStageTokens(): unknown {
  return getStoredValue(storageKey);
}

/**
 * Whether a token may be stored for the video. This check needs little code, so it may also return true for a token
 * that has expired.
 */
export function mayHaveToken(videoId: unknown): boolean {
  try {
    return [sessionStorage, localStorage].some((storage) => storage.getItem(storageKey)?.includes(String(videoId)));
  } catch {
    return false;
  }
}

/** Adds the stored one-time token of the requested video to the request, and deletes it from the store. */
export function attachTwoStageToken(request: VideoRequest): void {
  const videoId = request.video_id || request.videoId;
  if (typeof videoId !== 'string') return;
  const stored = readTwoStageTokens();
  if (!stored || typeof stored !== 'object') return;
  const tokens: Record<string, unknown> = { ...stored };
  if (hasOwn(tokens, videoId) && tokens[videoId]) request.two_stage_token = tokens[videoId];
  delete tokens[videoId];
  setStoredValue(storageKey, tokens, lifetime);
}
