/*
 * Creates the source buffer for a stream's MIME type, wrapped with an offset if the policy asks
 * for it, and connects an audio and a video buffer to their loader. Buffer events become loader
 * calls: `updateend` and `bufferedchange` pump the loader, while `error` reports an unplayable
 * format and says whether it was the audio. The listeners stay in place until `stopListening` is
 * called.
 */
import type { MediaSourceWrapper } from '../../media/media-source';
import type { Representation } from '../../media/representations/representation';
import { type MediaSourceBuffer, ShiftedSourceBuffer } from '../../media/source-buffers';
import type { LoaderPolicy } from '../loader-policy';

export function createSourceBuffer(
  source: MediaSourceWrapper,
  { info }: Representation,
  { useMediaSourceView, viewOffset }: LoaderPolicy,
): MediaSourceBuffer {
  const buffer = source.createBuffer(info.mimeType);
  return useMediaSourceView ? new ShiftedSourceBuffer(buffer, viewOffset) : buffer;
}

interface BufferOwner {
  pumpLoader(): void;
  reportUnplayableFormat(isAudio: boolean): void;
}

/** Tells a loader when its source buffers are ready for more media, or have failed. */
export class SourceBufferEvents {
  private removals: (() => void)[] = [];

  constructor(private readonly loader: BufferOwner) {}

  listen(audioBuffer: MediaSourceBuffer, videoBuffer: MediaSourceBuffer): void {
    const pump = () => this.loader.pumpLoader();
    this.add(audioBuffer, 'updateend', pump);
    this.add(videoBuffer, 'updateend', pump);
    // Browsers that may throw media away at any time fire this event when they do.
    this.add(audioBuffer, 'bufferedchange', pump);
    this.add(videoBuffer, 'bufferedchange', pump);
    this.add(audioBuffer, 'error', () => this.loader.reportUnplayableFormat(true));
    this.add(videoBuffer, 'error', () => this.loader.reportUnplayableFormat(false));
  }

  stopListening(): void {
    for (const remove of this.removals) remove();
    this.removals = [];
  }

  private add(buffer: MediaSourceBuffer, type: string, listener: () => void): void {
    buffer.addEventListener(type, listener);
    // `removeEventListener` needs the very function that was added, so the closure keeps it
    // together with its buffer and type.
    this.removals.push(() => buffer.removeEventListener(type, listener));
  }
}
