import { getDataAttribute } from '../base/dom/element-data';
import { Player } from './player-widget';
import { Thumbnail } from './thumbnail-widget';
import type { WidgetOptions } from './widget-host-config';

type AttributeReader = (name: string) => string | undefined;

interface TagScanner {
  /** The widget's kind, such as "player". Its placeholders have the tag "zv:player" or the class "zv-player". */
  kind: string;
  createWidget(element: Element, read: AttributeReader): void;
}

const scanners: TagScanner[] = [
  {
    kind: 'player',
    createWidget: (element, read) => new Player(element, readVideoOptions(read)),
  },
  {
    kind: 'thumbnail',
    createWidget(element, read) {
      const onClick = read('onclick');
      new Thumbnail(element, {
        ...readVideoOptions(read),
        thumbWidth: read('thumb-width'),
        thumbHeight: read('thumb-height'),
        thumbAlign: read('thumb-align'),
        events: onClick ? { onClick } : undefined,
      });
    },
  },
];

/** Replaces all placeholders in the document by widgets. */
export function scanPage(): void {
  for (const { kind, createWidget } of scanners) {
    // Copies the lists, because they change with the document, and each new widget removes its placeholder from it.
    const elements = new Set([
      ...document.getElementsByTagName(`zv:${kind}`),
      ...document.getElementsByClassName(`zv-${kind}`),
    ]);
    for (const element of elements) {
      const read = createReader(element);
      if (!(element instanceof HTMLIFrameElement) && read('videoid') !== undefined) createWidget(element, read);
    }
  }
}

function createReader(element: Element): AttributeReader {
  if (/^zv:/i.test(element.tagName)) return (name) => element.getAttribute(name) ?? undefined;
  return (name) => getDataAttribute(element, name);
}

/**
 * Returns the options that the element's attributes set. Leaves out a size that isn't set, because undefined would
 * replace the widget's default.
 */
function readVideoOptions(read: AttributeReader): WidgetOptions {
  const options: WidgetOptions = { videoId: read('videoid') };
  for (const name of ['width', 'height'] as const) {
    const size = read(name);
    if (size !== undefined) options[name] = size;
  }
  return options;
}
