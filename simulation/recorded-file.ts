import type { SimulatedFormat, SimulatedMedia } from './media';

/** A format's file: its headers, then its segments. Only the requested bytes are made. */
export class RecordedFile {
  readonly init: Uint8Array;
  readonly index: Uint8Array;
  readonly length: number;
  /** Bytes of each segment's header. */
  private readonly headerLength: number;
  /** Where each segment begins. */
  private readonly starts: number[] = [];

  constructor(
    private readonly media: SimulatedMedia,
    readonly format: SimulatedFormat,
    seconds: number,
  ) {
    const count = Math.ceil(seconds / media.settings.segmentSeconds);
    this.headerLength = media.makeSegmentHeader(format, 0).length;
    const sizes = Array.from({ length: count }, (_, n) => this.headerLength + media.getBytes(format, n));
    this.init = media.makeInit(format);
    this.index = media.makeIndex(sizes);
    let length = this.init.length + this.index.length;
    for (const size of sizes) {
      this.starts.push(length);
      length += size;
    }
    this.length = length;
  }

  /** Returns the bytes from `first` up to `last`, both included. */
  read(first: number, last: number): Uint8Array {
    const bytes = new Uint8Array(Math.max(0, Math.min(last + 1, this.length) - first));
    const copy = (source: Uint8Array, start: number) => {
      const from = Math.max(0, first - start);
      const to = Math.min(source.length, first + bytes.length - start);
      if (from < to) bytes.set(source.subarray(from, to), start + from - first);
    };
    copy(this.init, 0);
    copy(this.index, this.init.length);
    for (const [n, start] of this.starts.entries()) {
      if (start <= last && start + this.headerLength > first) copy(this.media.makeSegmentHeader(this.format, n), start);
    }
    return bytes;
  }
}
