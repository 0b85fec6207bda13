import { nowMs } from '../../base/page/page-clock';
import { type BodyReader, type MediaAnswer, takeEarlyAnswer } from '../../media/early-picture';
import type { LoaderPolicy } from '../loader-policy';
import type { MediaTransport, TransportCallbacks } from './media-transport';
import { isStreamedMp4Response } from './streamed-responses';

const MIN_BUFFER_BYTES = 16_384;
/** Small blocks are gathered for at most this long if playback is waiting for their data. */
const MAX_GATHER_MS = 100;
const CANCEL_REASON = 'Cancelling';
/** An empty MP4 box that browsers ignore. */
const SKIP_BOX = [0, 0, 0, 8, 0x73, 0x6b, 0x69, 0x70];

/**
 * A request whose answer can be read while it arrives. Gathers small network blocks into larger ones, since every piece
 * costs time in the parser and the source buffer.
 */
export class FetchStreamRequest implements MediaTransport {
  status = 0;
  private headers: Headers | null = null;
  private reader: BodyReader | null = null;
  private bytesReceived = 0;
  private buffer = new Uint8Array(0);
  private bufferSize = MIN_BUFFER_BYTES;
  private filled = 0;
  private lastFlushTime = nowMs();
  private blocks: Uint8Array[] = [];
  private flushedOnce = false;
  private finished = false;
  private aborted = false;
  private streamError = false;
  private errorText = '';

  /** `headerBytes` is the minimum size of the first block, since headers can't be read in parts. */
  constructor(
    private readonly policy: LoaderPolicy,
    url: string,
    private readonly callbacks: TransportCallbacks,
    private readonly headerBytes = 0,
    private readonly isAwaited = false,
  ) {
    const early = takeEarlyAnswer(url, callbacks, () => !this.aborted);
    const response: Promise<MediaAnswer> = early?.response ?? fetch(url, { method: 'GET', credentials: 'include' });
    response.then(
      (answer) => this.handleResponse(answer),
      (error) => this.failStream(error),
    );
    callbacks.onSent(early);
  }

  private handleResponse(response: MediaAnswer): void {
    this.status = response.status;
    if (!response.ok || !response.body) {
      this.finish();
      return;
    }
    this.reader = response.body.getReader();
    if (this.aborted) {
      this.cancelReader();
      return;
    }
    this.headers = response.headers;
    this.callbacks.onHeaders();
    this.bufferSize = Math.max(MIN_BUFFER_BYTES, Math.floor(this.getContentLength() / 8));
    this.buffer = new Uint8Array(this.bufferSize);
    this.readNext();
  }

  private readNext(): void {
    this.reader?.read().then(
      ({ done, value }) => this.handleRead(done ? null : value!),
      (error) => this.failStream(error),
    );
  }

  private handleRead(block: Uint8Array | null): void {
    if (this.aborted) return;
    const time = nowMs();
    const highResolutionTime = window.performance?.now?.();
    if (!block) {
      this.reader = null;
      this.finish();
      return;
    }
    if (this.isWithoutHoldback()) {
      this.append(block);
      this.callbacks.onProgress(time, this.bytesReceived, highResolutionTime);
    } else {
      // Each block is handed out only when the next one arrives. So the last block can be marked as the last.
      const latest = this.policy.progressIncludesLatest ? block.length : 0;
      this.callbacks.onProgress(time, this.bytesReceived + latest, highResolutionTime);
      this.append(block);
    }
    this.readNext();
  }

  /** Whether each block is handed out at once. That is done for live segments that are still being made. */
  private isWithoutHoldback(): boolean {
    return this.policy.noMp4HoldbackChunk && this.isSegmentInTheMaking();
  }

  private isSegmentInTheMaking(): boolean {
    return this.policy.subfragmentedFmp4 && this.hasHeaders() && isStreamedMp4Response(this);
  }

  private append(block: Uint8Array): void {
    const isEager = this.policy.optimizeLengthlessMp4 && this.isSegmentInTheMaking();
    const isDue = this.isAwaited && nowMs() - this.lastFlushTime > MAX_GATHER_MS;
    this.bytesReceived += block.length;
    if (!this.flushedOnce) {
      const firstBytes = isDue ? this.headerBytes : Math.max(MIN_BUFFER_BYTES, this.headerBytes);
      const isEnough = this.bytesReceived >= (isEager ? 1 : firstBytes);
      if (isEnough && !this.filled) {
        this.passOn(block);
        return;
      }
      this.copyToBuffer(block);
      if (isEnough) this.flush();
      return;
    }
    const isLarge = block.length >= (isEager ? 1 : Math.max(this.bufferSize / 2, MIN_BUFFER_BYTES));
    if (this.filled && (isLarge || isDue || this.filled + block.length > this.buffer.length)) this.flush();
    if (isLarge) this.blocks.push(block);
    else this.copyToBuffer(block);
  }

  private copyToBuffer(block: Uint8Array): void {
    const end = this.filled + block.length;
    if (end > this.buffer.length) {
      const larger = new Uint8Array(end);
      larger.set(this.buffer.subarray(0, this.filled));
      this.buffer = larger;
    }
    this.buffer.set(block, this.filled);
    this.filled = end;
  }

  private passOn(block: Uint8Array): void {
    this.flushedOnce = true;
    this.lastFlushTime = nowMs();
    this.blocks.push(block);
  }

  private flush(): void {
    this.passOn(this.buffer.subarray(0, this.filled));
    this.buffer = new Uint8Array(this.finished ? 0 : this.bufferSize);
    this.filled = 0;
  }

  private failStream(error: unknown): void {
    this.streamError = true;
    this.errorText = String(error);
    this.finish();
  }

  private finish(): void {
    if (this.aborted) return;
    this.finished = true;
    const isAllTaken = !this.blocks.length && !this.filled;
    if (this.isWithoutHoldback() && isAllTaken && !this.streamError && this.bytesReceived) {
      // All data may have been taken already, but the segment ends only with a piece that is marked as its last. So an
      // empty box is added as that piece.
      this.copyToBuffer(new Uint8Array(SKIP_BOX));
      this.bytesReceived += SKIP_BOX.length;
    }
    this.callbacks.onDone();
  }

  hasHeaders(): boolean {
    return !!this.headers;
  }

  getHeader(name: string): string | null {
    return this.headers?.get(name) ?? null;
  }

  getContentLength(): number {
    return Number(this.getHeader('content-length')) || 0;
  }

  getBytesReceived(): number {
    return this.bytesReceived;
  }

  isSuccess(): boolean {
    return this.status >= 200 && this.status < 300 && this.bytesReceived > 0;
  }

  hasData(): boolean {
    return this.blocks.length > 0 || (this.filled > 0 && (this.finished || this.isWithoutHoldback()));
  }

  takeData(): Uint8Array {
    const data = this.peekData();
    this.blocks.shift();
    return data;
  }

  peekData(): Uint8Array {
    if (!this.blocks.length) this.flush();
    return this.blocks[0];
  }

  abort(): void {
    this.aborted = true;
    this.cancelReader();
  }

  private cancelReader(): void {
    // If the answer has already failed, cancelling it fails, too. That error can be ignored.
    this.reader?.cancel(CANCEL_REASON).catch(() => {});
    this.reader = null;
  }

  isStreaming(): boolean {
    return true;
  }

  hasStreamError(): boolean {
    return this.streamError;
  }

  getErrorText(): string {
    return this.errorText;
  }
}
