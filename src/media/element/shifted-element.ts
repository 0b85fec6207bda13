import type { MediaSourceWrapper, SourceUrlHandle } from '../media-source';
import { getMediaSourceClass } from '../mime-support';
import { ClippedMediaElement } from './clipped-element';
import type { MediaElement } from './media-element';

interface ViewExperiments {
  isEnabled(name: string): boolean;
  getNumber(name: string): number;
}

/**
 * Returns how many seconds the element's times are higher than the player's. 0 unless both the element's and the
 * buffers' times can be shifted.
 */
export function getViewOffset(experiments: ViewExperiments): number {
  const canShift = getMediaSourceClass() && window.SourceBuffer && 'timestampOffset' in SourceBuffer.prototype;
  const areBothViews = ['html5_use_media_element_view', 'html5_use_media_source_view'].every((flag) =>
    experiments.isEnabled(flag),
  );
  return canShift && areBothViews ? experiments.getNumber('html5_view_offset') : 0;
}

/**
 * An element in which the media of a loader begins at `offset` seconds. Media that the browser loads by itself begins
 * at 0.
 */
export class ShiftedMediaElement extends ClippedMediaElement {
  constructor(
    inner: MediaElement,
    private readonly offset: number,
  ) {
    super(inner, offset);
  }

  override takeMediaSource(): MediaSourceWrapper {
    this.start = this.offset;
    return super.takeMediaSource();
  }

  override setSource(handle: SourceUrlHandle | null): void {
    if (handle && !handle.isObjectUrl) this.start = 0;
    super.setSource(handle);
  }
}
