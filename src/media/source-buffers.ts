import { clipTimeRanges, createTimeRanges } from './time-ranges';

/** Features that the source buffers of old browsers may lack. */
export const BufferFeature = {
  APPEND_BUFFER: 0,
  TIMESTAMP_OFFSET: 1,
  REMOVE: 2,
  EVENTS: 3,
} as const;

/** The browser's own source buffer. Old browsers lack some of the optional members. */
export interface PlatformSourceBuffer {
  readonly buffered: TimeRanges;
  readonly updating?: boolean;
  timestampOffset?: number;
  appendBuffer?(data: BufferSource): void;
  append?(data: BufferSource): void;
  abort(): void;
  remove?(start: number, end: number): void;
  addEventListener?(type: string, listener: EventListener): void;
  removeEventListener?(type: string, listener: EventListener): void;
}

/** A position in a media file, in bytes, and the id of that file's format. */
export interface FilePlace {
  readonly formatId: string;
  readonly position: number;
}

/** A source buffer with the same methods in every browser. Times are seconds. */
export interface MediaSourceBuffer {
  /**
   * Id of the format of which the page had appended the beginning before the player loaded. Undefined if there is none.
   */
  readonly begunFormatId?: string;
  append(data: BufferSource, isInitSegment?: boolean, place?: FilePlace): void;
  abort(): void;
  remove(start: number, end: number): void;
  setTimestampOffset(seconds: number): void;
  getTimestampOffset(): number;
  getBuffered(): TimeRanges;
  isUpdating(): boolean;
  /** Stores which init segment was appended last. Callers append another one only if it is different. */
  setLastInitSegment(data: BufferSource | null): void;
  getLastInitSegment(): BufferSource | null;
  supports(feature: number): boolean;
  addEventListener(type: string, listener: EventListener): void;
  removeEventListener(type: string, listener: EventListener): void;
}

export class SourceBufferWrapper implements MediaSourceBuffer {
  private lastInitSegment: BufferSource | null = null;

  constructor(private readonly buffer: PlatformSourceBuffer) {}

  append(data: BufferSource, _isInitSegment?: boolean, _place?: FilePlace): void {
    if (this.supports(BufferFeature.APPEND_BUFFER)) this.buffer.appendBuffer!(data);
    else this.buffer.append!(data);
  }

  abort(): void {
    this.buffer.abort();
  }

  remove(start: number, end: number): void {
    this.buffer.remove!(start, end);
  }

  setTimestampOffset(seconds: number): void {
    if (this.supports(BufferFeature.TIMESTAMP_OFFSET)) this.buffer.timestampOffset = seconds;
  }

  getTimestampOffset(): number {
    return this.buffer.timestampOffset ?? 0;
  }

  getBuffered(): TimeRanges {
    try {
      return this.buffer.buffered;
    } catch {
      return createTimeRanges([], []);
    }
  }

  isUpdating(): boolean {
    return this.buffer.updating ?? false;
  }

  setLastInitSegment(data: BufferSource | null): void {
    this.lastInitSegment = data;
  }

  getLastInitSegment(): BufferSource | null {
    return this.lastInitSegment;
  }

  supports(feature: number): boolean {
    switch (feature) {
      case BufferFeature.APPEND_BUFFER:
        return Boolean(this.buffer.appendBuffer);
      case BufferFeature.TIMESTAMP_OFFSET:
        return this.buffer.timestampOffset !== undefined;
      case BufferFeature.REMOVE:
        return Boolean(this.buffer.remove);
      case BufferFeature.EVENTS:
        return Boolean(this.buffer.removeEventListener);
      default:
        return false;
    }
  }

  addEventListener(type: string, listener: EventListener): void {
    this.buffer.addEventListener?.(type, listener);
  }

  removeEventListener(type: string, listener: EventListener): void {
    this.buffer.removeEventListener?.(type, listener);
  }
}

/** A source buffer with other times: they are `shift` seconds lower than those of `inner`. */
export class ShiftedSourceBuffer implements MediaSourceBuffer {
  private timestampOffset = 0;

  constructor(
    private readonly inner: MediaSourceBuffer,
    private readonly shift: number,
  ) {}

  append(data: BufferSource, isInitSegment?: boolean): void {
    const innerOffset = this.timestampOffset + this.shift;
    if (this.inner.getTimestampOffset() !== innerOffset) this.inner.setTimestampOffset(innerOffset);
    this.inner.append(data, isInitSegment);
  }

  abort(): void {
    this.inner.abort();
  }

  remove(start: number, end: number): void {
    this.inner.remove(start + this.shift, end + this.shift);
  }

  setTimestampOffset(seconds: number): void {
    this.timestampOffset = seconds;
  }

  getTimestampOffset(): number {
    return this.timestampOffset;
  }

  getBuffered(): TimeRanges {
    return clipTimeRanges(this.inner.getBuffered(), this.shift, Infinity);
  }

  isUpdating(): boolean {
    return this.inner.isUpdating();
  }

  setLastInitSegment(data: BufferSource | null): void {
    this.inner.setLastInitSegment(data);
  }

  getLastInitSegment(): BufferSource | null {
    return this.inner.getLastInitSegment();
  }

  supports(feature: number): boolean {
    return this.inner.supports(feature);
  }

  addEventListener(type: string, listener: EventListener): void {
    this.inner.addEventListener(type, listener);
  }

  removeEventListener(type: string, listener: EventListener): void {
    this.inner.removeEventListener(type, listener);
  }
}

/**
 * Stands for the source buffer of a missing picture or sound. Ignores all data, and reports that everything is
 * buffered.
 */
export class FakeSourceBuffer implements PlatformSourceBuffer {
  readonly buffered = createTimeRanges([0], [Infinity]);

  appendBuffer(): void {}

  abort(): void {}

  remove(): void {}

  addEventListener(): void {}

  removeEventListener(): void {}

  dispatchEvent(): boolean {
    return false;
  }
}
