/*
 * Sends one GET as soon as it is constructed and keeps the body until the caller takes it. Browser
 * events move it along: headers, then progress, then the end, where a blob must first be read into
 * bytes before `onDone` is called. After `abort()` no further callback goes out. Success depends
 * on both the status and the number of bytes received, so callers judge the result by
 * `isSuccess()` after `onDone`.
 */
import { logError } from '../../base/logging/error-log';
import { readMedia } from '../media-memory';
import type { MediaTransport, TransportCallbacks } from './media-transport';

const HEADERS_RECEIVED = 2;
/**
 * Media is requested as a blob if possible, because browsers receive a blob without keeping the page busy. An array
 * buffer would keep the page busy for longer than the rest of the request takes.
 */
const RESPONSE_TYPE = window.Blob && 'arrayBuffer' in Blob.prototype ? 'blob' : 'arraybuffer';

const toBytes = (buffer: ArrayBuffer) => new Uint8Array(buffer);

/** A plain request: returns its whole body at the end, as one block. */
export class XhrSegmentRequest implements MediaTransport {
  status = 0;
  private readonly request = new XMLHttpRequest();
  private body: Uint8Array | null = null;
  private bytesReceived = 0;
  /**
   * Set before the browser's own abort, which can itself fire a ready state event. The handlers
   * check it and stay silent.
   */
  private aborted = false;

  constructor(
    url: string,
    private readonly callbacks: TransportCallbacks,
    private readonly isOnlyMedia = false,
  ) {
    const { request } = this;
    request.open('GET', url);
    request.responseType = RESPONSE_TYPE;
    request.withCredentials = true;
    request.onreadystatechange = () => {
      if (!this.aborted && request.readyState === HEADERS_RECEIVED) callbacks.onHeaders();
    };
    request.onprogress = ({ timeStamp, loaded }) => this.handleProgress(timeStamp, loaded);
    request.onload = request.onerror = () => this.finish();
    request.send();
    // Runs before `new` has returned, so the callback can't use the finished object yet.
    callbacks.onSent();
  }

  private handleProgress(time: number, bytesReceived: number): void {
    if (this.aborted) return;
    this.status = this.request.status;
    this.bytesReceived = bytesReceived;
    this.callbacks.onProgress(time, bytesReceived);
  }

  /**
   * Serves load and error alike. After a network error the status is 0 and the response null, so
   * `onDone` still comes but `isSuccess()` is false.
   */
  private finish(): void {
    if (this.aborted) return;
    const { status, response } = this.request;
    this.status = status;
    if (response instanceof Blob) {
      const reading = this.isOnlyMedia ? readMedia(response) : response.arrayBuffer().then(toBytes);
      // A blob that can't be read counts as an empty body: the byte count drops to 0, and even
      // status 200 is no success.
      reading.then(
        (bytes) => this.takeResponse(bytes),
        () => this.takeResponse(new Uint8Array(0)),
      );
    } else this.takeResponse(response && toBytes(response));
  }

  private takeResponse(response: Uint8Array | null): void {
    // Checked again because reading a blob goes on after an abort.
    if (this.aborted) return;
    if (response) {
      this.body = response;
      this.bytesReceived = response.length;
    }
    this.callbacks.onDone();
  }

  hasHeaders(): boolean {
    return this.request.readyState >= HEADERS_RECEIVED;
  }

  getHeader(name: string): string | null {
    try {
      return this.request.getResponseHeader(name);
    } catch (error) {
      logError(error);
      return '';
    }
  }

  getContentLength(): number {
    // A missing or unreadable header gives 0, which also stands for an unknown length.
    return Number(this.getHeader('content-length')) || 0;
  }

  getBytesReceived(): number {
    return this.bytesReceived;
  }

  isSuccess(): boolean {
    return this.status >= 200 && this.status < 300 && this.bytesReceived > 0;
  }

  hasData(): boolean {
    return !!this.body?.length;
  }

  /**
   * Hands the body over once; a second call gives an empty array. The byte count stays, so
   * `isSuccess()` doesn't change.
   */
  takeData(): Uint8Array {
    const data = this.peekData();
    this.body = null;
    return data;
  }

  peekData(): Uint8Array {
    return this.body ?? new Uint8Array(0);
  }

  abort(): void {
    this.aborted = true;
    this.request.abort();
  }

  isStreaming(): boolean {
    return false;
  }

  hasStreamError(): boolean {
    return false;
  }

  getErrorText(): string {
    return '';
  }
}
