import type { EarlyMediaRequest } from '../../media/early-picture';

/** The transfer of one request. The constructor sends it, and callbacks report its progress. */
export interface MediaTransport {
  /** 0 until a response arrives. */
  readonly status: number;
  hasHeaders(): boolean;
  getHeader(name: string): string | null;
  /** 0 if the response doesn't say. */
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

export interface TransportCallbacks {
  /** `early` is set if the page had already sent the request. */
  onSent(early?: EarlyMediaRequest): void;
  /** `time` is in milliseconds, but may be counted from another start than the clock's. */
  onProgress(time: number, bytesReceived: number, highResolutionTime?: number): void;
  onDone(): void;
  onHeaders(): void;
}
