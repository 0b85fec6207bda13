import { TrackingEvents } from '../model/tracking-events';
import { getLastChildNamed, getLowerCaseAttribute, readChildren, refuseElement } from './element-readers';
import { isParseableUrl, parseTimeOffset, readText } from './vast-values';

type UrlRewrite = (eventName: string, url: string) => string;

/** Adds the tracking addresses in this element to `events`. Throws if the element contains anything else. */
export function parseTrackingEvents(
  element: Element,
  events = new TrackingEvents(),
  rewrite: UrlRewrite = (_, url) => url,
): TrackingEvents {
  readChildren(element, events, { Tracking: (tracking) => readTracking(tracking, events, rewrite) }, refuseElement);
  return events;
}

/** Adds a tracking address. Leaves out "progress" without an offset, because the time of the call is unknown. */
function readTracking(element: Element, events: TrackingEvents, rewrite: UrlRewrite): void {
  const url = readText(element);
  const name = getLowerCaseAttribute(element, 'event');
  const offset = name === 'progress' ? parseTimeOffset(element.getAttribute('offset')) : undefined;
  if (name && isParseableUrl(url) && (offset || name !== 'progress')) {
    events.addTrackingUrl(name, rewrite(name, url), offset);
  }
}

/** Reads the tracking addresses of an extension. If there are several lists, the last one counts. */
export function parseCustomTracking(
  extension: Element,
  events = new TrackingEvents(),
  rewrite?: UrlRewrite,
): TrackingEvents {
  const list = getLastChildNamed(extension, 'CustomTracking');
  return list ? parseTrackingEvents(list, events, rewrite) : events;
}
