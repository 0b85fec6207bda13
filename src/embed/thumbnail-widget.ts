import { Widget, type WidgetKind } from './widget';
import { buildThumbnailParams } from './widget-frame';
import type { WidgetOptions } from './widget-host-config';

const thumbnailKind: WidgetKind = {
  name: 'thumbnail',
  defaults: { title: 'Thumbnail', videoId: '', width: 120, height: 68 },
  buildParams: buildThumbnailParams,
};

/** The host page's object for a frame that shows the image of a video. */
export class Thumbnail extends Widget {
  constructor(elementOrId: Element | string, options?: WidgetOptions) {
    super(elementOrId, options, thumbnailKind);
  }
}
