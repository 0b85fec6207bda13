import { DomListenerGroup } from '../base/dom/dom-listener-group';
import { Disposable } from '../base/events/disposable';
import { getMediaSourceClass, hasMediaSourceTypeCheck } from './mime-support';
import { PrefixedMediaSource, type PrefixedSourceElement } from './prefixed-media-source';
import { BufferFeature, FakeSourceBuffer, type MediaSourceBuffer, SourceBufferWrapper } from './source-buffers';

/** MIME type of the placeholder format of a video that is played without a picture. */
const PLACEHOLDER_MIME_TYPE = 'fakesb';

export type PlatformMediaSource = MediaSource | PrefixedMediaSource;

/** A source address on its way to the media element, which disposes it when another one takes its place. */
export class SourceUrlHandle {
  private disposed = false;

  constructor(
    readonly url: string,
    /** Whether the address belongs to this page's memory and must be given back. */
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
      // The address of a prefixed media source is none of the platform's object URLs.
    }
  }
}

/** The best media source that the platform offers for the element. */
export function createPlatformMediaSource(element: HTMLMediaElement): PlatformMediaSource {
  const { WebKitMediaSource } = window as typeof window & { WebKitMediaSource?: typeof MediaSource };
  const MediaSourceClass = getMediaSourceClass() ?? WebKitMediaSource;
  return MediaSourceClass ? new MediaSourceClass() : new PrefixedMediaSource(element as PrefixedSourceElement);
}

/** A media source with its address and its two buffers. Disposes itself when the media source closes. */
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

  /** The callback never runs within this call. Only the latest one waits. */
  whenMediaSourceOpen(callback: (wrapper: MediaSourceWrapper) => void): void {
    if (this.isMediaSourceOpen()) Promise.resolve(this).then(callback);
    else this.openCallback = callback;
  }

  createBuffer(mimeType: string): SourceBufferWrapper {
    const isPlaceholder = mimeType === PLACEHOLDER_MIME_TYPE;
    return new SourceBufferWrapper(isPlaceholder ? new FakeSourceBuffer() : this.mediaSource.addSourceBuffer(mimeType));
  }

  /** Media that is there already may reach further, as where a length is rounded. Then the longer duration stays. */
  setDuration(seconds: number): void {
    try {
      this.mediaSource.duration = seconds;
    } catch {
      // Browsers refuse to cut media off.
    }
  }

  isMediaSourceOpen(): boolean {
    return this.readState('closed') === 'open';
  }

  isMediaSourceClosed(): boolean {
    return this.readState('closed') === 'closed';
  }

  /** A managed one says when it would rather rest: that saves the battery. */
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
