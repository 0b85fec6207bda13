import { isHandheldIos } from '../../../base/page/user-agent';

/** Height in pixels of the bar that some browsers keep above a fullscreen element. */
const BROWSER_BAR = 42;

export function isElementFullscreen(element: Element | undefined): boolean {
  if (!element) return false;
  const { webkitDisplayingFullscreen: isShownAlone } = element as { webkitDisplayingFullscreen?: boolean };
  if (isHandheldIos() && isShownAlone !== undefined) return isShownAlone;
  const { width, height } = getElementBounds(element);
  const screenWidth = screen.availWidth || screen.width;
  const screenHeight = screen.availHeight || screen.height;
  return screenWidth - width <= 0 && screenHeight - height <= BROWSER_BAR;
}

export interface ElementBounds {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

/**
 * Returns the element's place in the window. For an element outside the document, returns only its own offsets and
 * size.
 */
export function getElementBounds(element: Element): ElementBounds {
  if (element.isConnected) return element.getBoundingClientRect();
  const { offsetLeft = 0, offsetTop = 0, offsetWidth = 0, offsetHeight = 0 } = element as HTMLElement;
  return { left: offsetLeft, top: offsetTop, width: offsetWidth, height: offsetHeight };
}
