import type { EarlyMediaRequest } from '../../media/early-picture';

/** One transfer of a request's body. It is sent by its construction and reports through its callbacks. */
export interface MediaTransport {
  /** 0 until a response arrives. */
  readonly status: number;
  hasHeaders(): boolean;
  getHeader(name: string): string | null;
  /** 0 when the response doesn't tell. */
  getContentLength(): number;
  getBytesReceived(): number;
  isSuccess(): boolean;
  /** Bytes are ready to be taken. */
  hasData(): boolean;
  /** Hands out the next ready bytes, once. */
  takeData(): Uint8Array;
  peekData(): Uint8Array;
  /** Stops the transfer. No callback follows. */
  abort(): void;
  /** Bytes are ready while the body still arrives. */
  isStreaming(): boolean;
  hasStreamError(): boolean;
  getErrorText(): string;
}

export interface TransportCallbacks {
  /** `early`: the page had sent it already. */
  onSent(early?: EarlyMediaRequest): void;
  /** `time` is milliseconds, possibly counted from another start than the clock's. */
  onProgress(time: number, bytesReceived: number, highResolutionTime?: number): void;
  onDone(): void;
  onHeaders(): void;
}
