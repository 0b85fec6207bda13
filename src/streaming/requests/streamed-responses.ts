import type { MediaTransport } from './media-transport';

/** Whether the page can read a response while it arrives. */
export function isFetchStreamingSupported(): boolean {
  return typeof window.fetch === 'function' && typeof window.ReadableStream === 'function';
}

/** Whether the server sends the segment while it is still being made. */
export function isStreamedMp4Response(response: MediaTransport): boolean {
  return !response.getContentLength() && /^(audio|video)\/mp4$/.test(response.getHeader('content-type') ?? '');
}
