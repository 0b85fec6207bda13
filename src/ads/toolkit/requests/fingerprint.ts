import { readUrlParams } from '../core/url-params';

/** Of the elements and frames around an ad, only this many levels are used. */
const MAX_DEPTH = 25;
/**
 * Ad tags count as the same if these parameters are equal, and the ads have the same place: before, in or after the
 * video.
 */
const tagParameters = ['ad_type', 'channel', 'client', 'description_url', 'iu', 'slotname', 'sz', 'url'];

/** Returns an id for a place on the page, together with the ad tag that is used there. */
export function computeRequestFingerprint(adTagUrl: string | undefined, element: Element | undefined): string {
  const path = element ? getElementPath(element) : '';
  const framePath = element ? getFramePath(element.ownerDocument.defaultView) : '';
  return String(hashText([path, framePath, ...readTagValues(adTagUrl)].join(':')));
}

/**
 * Returns the path to the element: the names of the element and its parents, each with its index among siblings of that
 * name.
 */
function getElementPath(element: Element): string {
  const items: string[] = [];
  for (let node: Element | null = element; node && items.length < MAX_DEPTH; node = node.parentElement) {
    const name = node.nodeName.toLowerCase();
    const siblings = [...(node.parentElement?.children ?? [])].filter((other) => other.nodeName.toLowerCase() === name);
    items.push(node.parentElement ? `${name}.${siblings.indexOf(node)}` : name);
  }
  return items.join();
}

function getFramePath(start: Window | null): string {
  const indexes: number[] = [];
  try {
    let frame = start;
    for (let depth = 0; frame && frame.parent !== frame && depth < MAX_DEPTH; depth++) {
      const { parent }: Window = frame;
      const index = Array.from({ length: parent.length }, (_, i) => parent[i]).indexOf(frame);
      if (index >= 0) indexes.push(index);
      frame = parent;
    }
  } catch {
    // The frames further out belong to another site and can't be read, so the path leaves them out.
  }
  return indexes.join();
}

function readTagValues(adTagUrl: string | undefined): string[] {
  if (!adTagUrl) return [...tagParameters, ''].map(() => '');
  const query = readUrlParams(adTagUrl);
  return [...tagParameters.map((name) => String(query[name] ?? '')), describePosition(query.videoad_start_delay)];
}

function describePosition(delay: unknown): string {
  if (!delay) return '';
  const time = Number.parseInt(String(delay), 10);
  if (time < 0) return 'postroll';
  return time === 0 ? 'preroll' : 'midroll';
}

function hashText(text: string): number {
  let hash = 305419896;
  for (let i = 0; i < text.length; i++) hash ^= (hash << 5) + (hash >> 2) + text.charCodeAt(i);
  return hash >>> 0;
}
