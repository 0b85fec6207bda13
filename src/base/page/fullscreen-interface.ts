/*
 * Hides the different names that browsers give the fullscreen API. Each list starts with the
 * standard name, followed by the prefixed ones.
 */
import { getFirstAvailableProperty } from '../dom/vendor-properties';

const ENABLED_FLAGS = ['fullscreenEnabled', 'webkitFullscreenEnabled', 'mozFullScreenEnabled', 'msFullscreenEnabled'];
const ELEMENT_FIELDS = ['fullscreenElement', 'webkitFullscreenElement', 'mozFullScreenElement', 'msFullscreenElement'];
const EXIT_OPERATIONS = ['exitFullscreen', 'webkitExitFullscreen', 'mozCancelFullScreen', 'msExitFullscreen'];
const CHANGE_EVENTS = ['fullscreenchange', 'webkitfullscreenchange', 'mozfullscreenchange', 'MSFullscreenChange'];
const ERROR_EVENTS = ['fullscreenerror', 'webkitfullscreenerror', 'mozfullscreenerror', 'MSFullscreenError'];

export function isFullscreenEnabled(): boolean {
  return Boolean(getFirstAvailableProperty(ENABLED_FLAGS, document));
}

export function getFullscreenElement(): Element | null {
  return getFirstAvailableProperty<Element>(ELEMENT_FIELDS, document) ?? null;
}

/** Leaves fullscreen, unless another element is in fullscreen. */
export function exitFullscreen(element: Element): void {
  const enabled = isFullscreenEnabled();
  // Skipped if the document reports no fullscreen support: then the element itself is asked to
  // leave.
  if (enabled && getFullscreenElement() !== element) return;
  const owner = enabled ? document : element;
  // Browser methods need their own object as `this`, so the function found is called on its owner.
  getFirstAvailableProperty<() => unknown>(EXIT_OPERATIONS, owner)?.call(owner);
}

export function getFullscreenChangeEventName(element: Element): string | undefined {
  return findEventName(CHANGE_EVENTS, element);
}

export function getFullscreenErrorEventName(): string | undefined {
  return findEventName(ERROR_EVENTS, document);
}

/**
 * Looks for the handler property: `MSFullscreenChange` is found as `onmsfullscreenchange`, but
 * returned in its own spelling, because event names are case-sensitive. Undefined if no name fits.
 */
function findEventName(names: readonly string[], target: object): string | undefined {
  return names.find((name) => `on${name.toLowerCase()}` in target);
}
