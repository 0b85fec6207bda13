/*
 * Simulates Media Source Extensions on the simulated clock. An append goes through the parser into
 * the buffer's frames at once, but the buffer stays busy until the clock has passed the time for
 * the change. Then the source tells its owner, the element, and the page gets its events. The
 * element opens and closes the source, and asks it for the spans that it can play.
 */
import type { SimulatedClock } from '../clock';
import { BufferedFrames, type Span } from './buffered-frames';
import { MediaParser } from './media-parser';

/** Milliseconds that the browser takes for any change of a buffer. Large appends take longer. */
const CHANGE_MS = 1;
/**
 * An append of 700,000 bytes takes 1 + 10 = 11 ms.
 */
const APPENDED_BYTES_PER_MS = 70_000;

/**
 * A snapshot: the spans are those of the moment when the property was read.
 */
export const toTimeRanges = (spans: readonly Span[]): TimeRanges => ({
  length: spans.length,
  start: (i) => spans[i]!.start,
  end: (i) => spans[i]!.end,
});

export class SimulatedSourceBuffer extends EventTarget {
  readonly frames = new BufferedFrames();
  readonly parser = new MediaParser(this.frames);
  updating = false;
  timestampOffset = 0;

  constructor(private readonly source: SimulatedMediaSource) {
    super();
  }

  get buffered(): TimeRanges {
    return toTimeRanges(this.frames.getSpans());
  }

  /**
   * The frames count as buffered right away; only the events come later. An ended source opens
   * again, as browsers do it.
   */
  appendBuffer(data: Uint8Array): void {
    if (this.updating || this.source.readyState === 'closed') throw new DOMException('Busy', 'InvalidStateError');
    if (this.source.readyState === 'ended') this.source.reopen();
    this.parser.parse(data, this.timestampOffset, this.source.getPlayedTime());
    this.update(CHANGE_MS + data.length / APPENDED_BYTES_PER_MS);
  }

  remove(start: number, end: number): void {
    if (this.updating) throw new DOMException('Busy', 'InvalidStateError');
    this.frames.remove(start, end);
    this.update();
  }

  /**
   * A callback of `update` that finds `updating` false returns without events.
   */
  abort(): void {
    this.parser.reset();
    this.updating = false;
  }

  private update(delay = CHANGE_MS): void {
    this.updating = true;
    this.source.clock.wait(delay, () => {
      if (!this.updating) return;
      // Cleared before the events, because listeners append the next data from them and a busy
      // buffer would throw. The element is told first, so its state is up to date by then.
      this.updating = false;
      this.source.onChange();
      this.dispatchEvent(new Event('update'));
      this.dispatchEvent(new Event('updateend'));
    });
  }
}

/** What a media source needs to know of its element. */
export interface SourceOwner {
  currentTime: number;
  onMediaChange(): void;
}

export class SimulatedMediaSource extends EventTarget {
  static isTypeSupported = (type: string) => /avc1|mp4a/.test(type);
  readyState: 'closed' | 'open' | 'ended' = 'closed';
  readonly sourceBuffers: SimulatedSourceBuffer[] = [];
  duration = Number.NaN;
  private owner: SourceOwner | undefined;

  constructor(readonly clock: SimulatedClock) {
    super();
  }

  addSourceBuffer(): SimulatedSourceBuffer {
    const buffer = new SimulatedSourceBuffer(this);
    this.sourceBuffers.push(buffer);
    return buffer;
  }

  endOfStream(): void {
    this.readyState = 'ended';
    // The longest buffer decides: picture until 10 and sound until 10.02 give 10.02. An empty
    // buffer counts as 0.
    this.duration = Math.max(...this.sourceBuffers.map(({ frames }) => frames.getSpans().at(-1)?.end ?? 0));
    this.onChange();
  }

  reopen(): void {
    this.readyState = 'open';
  }

  open(owner: SourceOwner): void {
    this.owner = owner;
    this.clock.wait(1, () => {
      // The source may have been closed or given to another element during the wait.
      if (this.owner !== owner) return;
      this.readyState = 'open';
      this.dispatchEvent(new Event('sourceopen'));
    });
  }

  close(): void {
    this.owner = undefined;
    this.readyState = 'closed';
    this.dispatchEvent(new Event('sourceclose'));
  }

  getPlayedTime(): number {
    return this.owner?.currentTime ?? 0;
  }

  onChange(): void {
    this.owner?.onMediaChange();
  }

  /** Returns where the sound has media. */
  getSoundSpans(): Span[] {
    // A height of 0 marks sound. Without such a buffer, the common spans serve instead.
    return this.sourceBuffers.find(({ parser }) => !parser.height)?.frames.getSpans() ?? this.getCommonSpans();
  }

  /** Returns where all buffers have media. Once the source has ended, the shorter ones don't count there. */
  getCommonSpans(): Span[] {
    const all = this.sourceBuffers.map(({ frames }) => frames.getSpans());
    // `reduce` has no initial value and would throw on an empty list.
    if (!all.length) return [];
    const end = Math.max(...all.map((spans) => spans.at(-1)?.end ?? 0));
    // If the picture ends at 10 and the sound at 9.9, the last sound span is stretched to 10. Gaps
    // further ahead remain.
    const extended =
      this.readyState === 'ended'
        ? all.map((spans) => spans.map((span, i) => (i === spans.length - 1 ? { ...span, end } : span)))
        : all;
    // Intersects the buffers one after the other: 0–4 and 6–10 with 0–8 give 0–4 and 6–8. One
    // empty buffer leaves nothing.
    return extended.reduce((common, spans) =>
      common.flatMap((a) =>
        spans
          .map((b) => ({ start: Math.max(a.start, b.start), end: Math.min(a.end, b.end) }))
          .filter(({ start, end }) => start < end),
      ),
    );
  }
}
