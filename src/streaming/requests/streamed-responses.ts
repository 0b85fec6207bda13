import type { MediaTransport } from './media-transport';

/** The page can read a response body while it arrives. */
export function isFetchStreamingSupported(): boolean {
  return typeof window.fetch === 'function' && typeof window.ReadableStream === 'function';
}

/** The server sends the segment while it is still being made. */
export function isStreamedMp4Response(response: MediaTransport): boolean {
  return !response.getContentLength() && /^(audio|video)\/mp4$/.test(response.getHeader('content-type') ?? '');
}
