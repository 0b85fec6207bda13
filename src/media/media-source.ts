import { DomListenerGroup } from '../base/dom/dom-listener-group';
import { Disposable } from '../base/events/disposable';
import { getMediaSourceClass, hasMediaSourceTypeCheck } from './mime-support';
import { PrefixedMediaSource, type PrefixedSourceElement } from './prefixed-media-source';
import { BufferFeature, FakeSourceBuffer, type MediaSourceBuffer, SourceBufferWrapper } from './source-buffers';

/** MIME type of the placeholder format, which stands for a missing picture or sound. */
const PLACEHOLDER_MIME_TYPE = 'fakesb';

export type PlatformMediaSource = MediaSource | PrefixedMediaSource;

/** The address of a media element's source. The element disposes this object when it gets another source. */
export class SourceUrlHandle {
  private disposed = false;

  constructor(
    readonly url: string,
    /** Whether the address stands for an object in memory. If so, it is revoked at the end, which frees the object. */
    readonly isObjectUrl = false,
  ) {}

  isDisposed(): boolean {
    return this.disposed;
  }

  dispose(): void {
    if (this.disposed) return;
    this.disposed = true;
    if (!this.isObjectUrl) return;
    try {
      URL.revokeObjectURL(this.url);
    } catch {
      // Ignores the error: the address of a `PrefixedMediaSource` can't be revoked.
    }
  }
}

/** Creates the best media source that the browser offers for the element. */
export function createPlatformMediaSource(element: HTMLMediaElement): PlatformMediaSource {
  const { WebKitMediaSource } = window as typeof window & { WebKitMediaSource?: typeof MediaSource };
  const MediaSourceClass = getMediaSourceClass() ?? WebKitMediaSource;
  return MediaSourceClass ? new MediaSourceClass() : new PrefixedMediaSource(element as PrefixedSourceElement);
}

/** A media source with its address and its two buffers. Disposed automatically when the media source closes. */
export class MediaSourceWrapper extends Disposable {
  readonly sourceUrl: SourceUrlHandle;
  audioBuffer: MediaSourceBuffer | null = null;
  videoBuffer: MediaSourceBuffer | null = null;
  private openCallback: ((wrapper: MediaSourceWrapper) => void) | null = null;

  constructor(
    readonly mediaSource: PlatformMediaSource,
    url = mediaSource instanceof PrefixedMediaSource
      ? mediaSource.element.webkitMediaSourceURL
      : URL.createObjectURL(mediaSource),
  ) {
    super();
    this.sourceUrl = new SourceUrlHandle(url, true);

    const listeners = this.registerDisposable(new DomListenerGroup(this));
    const target = mediaSource as EventTarget;
    listeners.listenMultipleDomEvents(target, ['sourceopen', 'webkitsourceopen'], this.onOpen);
    listeners.listenMultipleDomEvents(target, ['sourceclose', 'webkitsourceclose'], this.dispose);
  }

  /**
   * Calls `callback` when the media source is open, but never before this method has returned. If another callback is
   * waiting, replaces it.
   */
  whenMediaSourceOpen(callback: (wrapper: MediaSourceWrapper) => void): void {
    if (this.isMediaSourceOpen()) Promise.resolve(this).then(callback);
    else this.openCallback = callback;
  }

  createBuffer(mimeType: string): SourceBufferWrapper {
    const isPlaceholder = mimeType === PLACEHOLDER_MIME_TYPE;
    return new SourceBufferWrapper(isPlaceholder ? new FakeSourceBuffer() : this.mediaSource.addSourceBuffer(mimeType));
  }

  /** Sets the duration. If buffered media reaches further, as after a rounded length, the old duration stays. */
  setDuration(seconds: number): void {
    try {
      this.mediaSource.duration = seconds;
    } catch {
      // Ignores the error: browsers refuse a duration that would cut off buffered media.
    }
  }

  isMediaSourceOpen(): boolean {
    return this.readState('closed') === 'open';
  }

  isMediaSourceClosed(): boolean {
    return this.readState('closed') === 'closed';
  }

  /**
   * Whether the browser wants no media for now, which saves battery. Only a `ManagedMediaSource` ever refuses media.
   */
  isRestWanted(): boolean {
    return (this.mediaSource as { streaming?: boolean }).streaming === false;
  }

  isSourceBufferUpdating(): boolean {
    return Boolean(this.audioBuffer?.isUpdating() || this.videoBuffer?.isUpdating());
  }

  supportsAppendBuffer(): boolean {
    return this.audioBuffer ? this.audioBuffer.supports(BufferFeature.APPEND_BUFFER) : hasMediaSourceTypeCheck();
  }

  private readState(whenUnreadable: string): string {
    try {
      return this.mediaSource.readyState;
    } catch {
      return whenUnreadable;
    }
  }

  private onOpen(): void {
    if (this.isDisposed() || !this.isMediaSourceOpen() || !this.openCallback) return;
    const callback = this.openCallback;
    this.openCallback = null;
    callback(this);
  }
}
