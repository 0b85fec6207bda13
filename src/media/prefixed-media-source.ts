/*
 * Lets code written for `MediaSource` and its source buffers work on an element that takes media
 * through prefixed methods. The media source hands out buffers, each tied to the element by an id,
 * and both classes pass their calls straight on to that element. State and events come from the
 * element too, while the duration and timestamp offsets are remembered here, because the element's
 * interface has only setters for them.
 */
import type { PlatformSourceBuffer } from './source-buffers';
import { createTimeRanges } from './time-ranges';

/** A media element of old WebKit browsers. It has no `MediaSource`, but takes media by methods of its own. */
export interface PrefixedSourceElement extends HTMLMediaElement {
  readonly webkitMediaSourceURL: string;
  readonly webkitSourceState: number;
  readonly SOURCE_CLOSED: number;
  readonly SOURCE_OPEN: number;
  readonly SOURCE_ENDED: number;
  readonly EOS_NO_ERROR: number;
  webkitSourceAddId(id: string, mimeType: string): void;
  webkitSourceRemoveId(id: string): void;
  webkitSourceAppend(id: string, data: BufferSource): void;
  webkitSourceAbort(id: string): void;
  webkitSourceBuffered(id: string): TimeRanges;
  webkitSourceTimestampOffset(id: string, seconds: number): void;
  webkitSourceSetDuration?(seconds: number): void;
  webkitSourceEndOfStream(status: number): void;
}

/** Gives an old element without a `MediaSource` the interface of one. */
export class PrefixedMediaSource {
  readonly sourceBuffers: PrefixedSourceBuffer[] = [];
  /**
   * This is the same array, so it must be changed in place and never replaced, or the two lists
   * would drift apart.
   */
  readonly activeSourceBuffers = this.sourceBuffers;
  private lastDuration = NaN;
  /**
   * Counts up without reuse, so a new buffer can't get the id of a removed one.
   */
  private nextId = 0;

  constructor(readonly element: PrefixedSourceElement) {
    // When the source closes, the buffers are dropped from the list without removing their ids
    // from the element.
    element.addEventListener('webkitsourceclose', () => this.sourceBuffers.splice(0), true);
  }

  addSourceBuffer(mimeType: string): PrefixedSourceBuffer {
    const id = String(this.nextId++);
    // Registering comes first: if the element throws for this type, no buffer enters the list.
    this.element.webkitSourceAddId(id, mimeType);
    const buffer = new PrefixedSourceBuffer(this.element, id);
    this.sourceBuffers.push(buffer);
    return buffer;
  }

  removeSourceBuffer(buffer: PrefixedSourceBuffer): void {
    const index = this.sourceBuffers.indexOf(buffer);
    // A buffer already removed, or dropped when the source closed, is ignored, and the element
    // isn't asked about its id.
    if (index < 0) return;
    this.element.webkitSourceRemoveId(buffer.id);
    this.sourceBuffers.splice(index, 1);
  }

  get duration(): number {
    return this.lastDuration;
  }

  set duration(seconds: number) {
    this.lastDuration = seconds;
    // Not every element has this method. Without it the value is only remembered for the getter.
    this.element.webkitSourceSetDuration?.(seconds);
  }

  get readyState(): ReadyState | '' {
    const { webkitSourceState, SOURCE_CLOSED, SOURCE_OPEN, SOURCE_ENDED } = this.element;
    if (webkitSourceState === SOURCE_CLOSED) return 'closed';
    if (webkitSourceState === SOURCE_OPEN) return 'open';
    // An unknown state gives an empty string, which equals none of the standard states.
    return webkitSourceState === SOURCE_ENDED ? 'ended' : '';
  }

  endOfStream(): void {
    this.element.webkitSourceEndOfStream(this.element.EOS_NO_ERROR);
  }

  addEventListener(type: string, listener: EventListener, capture?: boolean | AddEventListenerOptions): void {
    // The type is passed on unchanged, so listeners must use the element's event names, such as
    // `webkitsourceclose`.
    this.element.addEventListener(type, listener, capture);
  }

  removeEventListener(type: string, listener: EventListener, capture?: boolean | AddEventListenerOptions): void {
    this.element.removeEventListener(type, listener, capture);
  }
}

export class PrefixedSourceBuffer implements PlatformSourceBuffer {
  private offset = 0;

  constructor(
    private readonly element: PrefixedSourceElement,
    readonly id: string,
  ) {}

  append(data: BufferSource): void {
    this.element.webkitSourceAppend(this.id, data);
  }

  abort(): void {
    this.element.webkitSourceAbort(this.id);
  }

  get timestampOffset(): number {
    return this.offset;
  }

  set timestampOffset(seconds: number) {
    this.offset = seconds;
    this.element.webkitSourceTimestampOffset(this.id, seconds);
  }

  get buffered(): TimeRanges {
    // A closed source has nothing buffered, so the element isn't asked for an id it may no longer
    // know.
    if (this.element.webkitSourceState === this.element.SOURCE_CLOSED) return createTimeRanges([], []);
    return this.element.webkitSourceBuffered(this.id);
  }
}
