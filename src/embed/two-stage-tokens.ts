import { getStoredValue, setStoredValue } from '../base/storage/stored-values';
import { hasOwn } from '../base/values/own-properties';

const storageKey = 'zv-player-two-stage-token';
/** Seconds. */
const lifetime = 300;

interface VideoRequest {
  video_id?: unknown;
  videoId?: unknown;
  two_stage_token?: unknown;
}

/** Tokens by video id, as another page of the service left them. */
export function readTwoStageTokens(): unknown {
  return getStoredValue(storageKey);
}

/** A quick look without the code that reads tokens. An old one can answer for a while longer. */
export function mayHaveToken(videoId: unknown): boolean {
  try {
    return [sessionStorage, localStorage].some((storage) => storage.getItem(storageKey)?.includes(String(videoId)));
  } catch {
    return false;
  }
}

/** Gives the request the token that waits for its video. Each token serves once. */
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
