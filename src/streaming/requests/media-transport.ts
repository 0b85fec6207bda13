import type { OwnRequest } from '../../media/first-good-answer';

/** The transfer of one request. The constructor sends it, and callbacks report its progress. */
export interface MediaTransport {
  /** The status code of the response; 0 until that arrives. */
  readonly status: number;
  hasHeaders(): boolean;
  getHeader(name: string): string | null;
  /** The length that the response announces, in bytes; 0 if it doesn't. */
  getContentLength(): number;
  getBytesReceived(): number;
  isSuccess(): boolean;
  /** Whether bytes are ready to be taken. */
  hasData(): boolean;
  /** Returns the next ready bytes, and removes them. */
  takeData(): Uint8Array;
  peekData(): Uint8Array;
  /** Stops the transfer. No callback follows. */
  abort(): void;
  /** Whether bytes can be taken while the body is still arriving. */
  isStreaming(): boolean;
  hasStreamError(): boolean;
  getErrorText(): string;
}

export interface TransportCallbacks extends OwnRequest {
  /**
   * Depending on the browser, `time` may count from the page's start instead of 1970, or be in microseconds. Pass it
   * through `toPlausibleTime` first.
   */
  onProgress(time: number, bytesReceived: number, highResolutionTime?: number): void;
  onDone(): void;
  onHeaders(): void;
}
