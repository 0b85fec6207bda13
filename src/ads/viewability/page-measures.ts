import { userAgentContains } from '../../base/page/user-agent';
import { isWindowAccessible } from '../library/page-windows';
import type { Rect, Size } from './rectangles';

/** Stands for every size that can't be read. */
const UNREADABLE = -12245933;
export const unreadableSize: Size = { width: UNREADABLE, height: UNREADABLE };

export function isReadableSize(size: Size | undefined): size is Size {
  return Boolean(size && size.width !== UNREADABLE && size.height !== UNREADABLE);
}

let firstLook: number | undefined;

/** The clock for all times in this folder: whole milliseconds since the first call. */
export const getMeasurementTime = () => Math.round(performance.now() - (firstLook ??= performance.now()));

/** Lists width and height for reports. Returns undefined if the size can't be read. */
export const listSize = (size: Size | undefined) => (isReadableSize(size) ? [size.width, size.height] : undefined);

const visibilityStates = ['visible', 'hidden', 'prerender', 'preview', 'unloaded'];

interface VendorDocument {
  webkitVisibilityState?: string;
  mozVisibilityState?: string;
}

/** Returns 1 for a visible page, a higher number for one that isn't visible, 0 if the browser doesn't report it. */
export function getPageVisibilityCode(): number {
  const { webkitVisibilityState, mozVisibilityState } = document as VendorDocument;
  const state: string | undefined = document.visibilityState || webkitVisibilityState || mozVisibilityState;
  return visibilityStates.indexOf(state ?? '') + 1;
}

const visibilityEvents: readonly (readonly [state: string, event: string])[] = [
  ['visibilityState', 'visibilitychange'],
  ['mozVisibilityState', 'mozvisibilitychange'],
  ['webkitVisibilityState', 'webkitvisibilitychange'],
];

export function getVisibilityEventName(): string | undefined {
  return visibilityEvents.find(([state]) => (document as unknown as Record<string, unknown>)[state])?.[1];
}

const handheldTokens = ['ipad', 'ipod', 'iphone', 'android', 'silk', 'iemobile'];

/**
 * Returns true for phones and tablets. Their pages can be zoomed, and only the window's inner size shows how much of
 * the page is visible then.
 */
export const isHandheldDevice = () => handheldTokens.some(userAgentContains);

/** Returns the size of the part of a page that its window shows. */
export function getWindowSize(useTop: boolean, own: Window = window, useInnerSize = false): Size {
  try {
    const target = useTop ? own.top! : own;
    const { body, compatMode, documentElement } = target.document;
    // Without a doctype, the root element is as tall as the page, but the body is as tall as the window.
    const { clientWidth, clientHeight } = compatMode === 'CSS1Compat' ? documentElement : body;
    return useInnerSize
      ? { width: Math.round(target.innerWidth), height: Math.round(target.innerHeight) }
      : { width: clientWidth, height: clientHeight };
  } catch {
    return unreadableSize;
  }
}

export function getOuterSize({ outerWidth, outerHeight }: Window): Size {
  return outerWidth ? { width: outerWidth, height: outerHeight } : unreadableSize;
}

/** Returns the size of the top window's whole page, including the parts that must be scrolled to. */
export function getDocumentSize(viewport: Size, own: Window = window): Size {
  try {
    const { documentElement, body, compatMode } = own.top!.document;
    if (compatMode === 'CSS1Compat' && documentElement.scrollHeight) {
      const { scrollHeight, scrollWidth, offsetHeight, offsetWidth } = documentElement;
      return {
        width: scrollWidth === viewport.width ? offsetWidth : scrollWidth,
        height: scrollHeight === viewport.height ? offsetHeight : scrollHeight,
      };
    }
    const isBodyMeasured = documentElement.clientHeight !== documentElement.offsetHeight;
    const { scrollHeight, scrollWidth, offsetHeight, offsetWidth } = isBodyMeasured ? body : documentElement;
    const isScrollSizeTaken =
      scrollHeight > viewport.height ? scrollHeight > offsetHeight : scrollHeight < offsetHeight;
    return isScrollSizeTaken
      ? { width: scrollWidth, height: scrollHeight }
      : { width: offsetWidth, height: offsetHeight };
  } catch {
    return unreadableSize;
  }
}

/**
 * Returns the visible part of the top window's page. On high-resolution screens, it may begin or end within a pixel.
 * Such pixels count as visible, because elements are measured in whole pixels.
 */
export function getTopViewport({ width, height }: Size): Rect | undefined {
  try {
    const { scrollX, scrollY } = window.top!;
    return {
      top: Math.floor(scrollY),
      right: Math.ceil(scrollX + width),
      bottom: Math.ceil(scrollY + height),
      left: Math.floor(scrollX),
    };
  } catch {
    return undefined;
  }
}

/** Whether any window around this one belongs to another site. If so, the place of this window is unknown. */
export function isFramedByOthers(own: Window = window): boolean {
  for (let current = own; current !== current.parent; current = current.parent) {
    if (!isWindowAccessible(current.parent)) return true;
  }
  return false;
}
