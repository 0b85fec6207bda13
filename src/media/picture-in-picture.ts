/*
 * Tells whether WebKit's own presentation mode can show video as picture-in-picture, by asking the
 * shared video element.
 */
import { getSharedVideoElement } from './mime-support';

interface PresentationModeElement extends HTMLVideoElement {
  webkitSetPresentationMode?: unknown;
  webkitSupportsPresentationMode?: unknown;
}

export function isPictureInPictureSupported(): boolean {
  const element: PresentationModeElement = getSharedVideoElement();
  // The method is called with the element as `this`, since it is detached here.
  const supportsMode = element.webkitSupportsPresentationMode;
  return (
    Boolean(element.webkitSetPresentationMode) &&
    typeof supportsMode === 'function' &&
    Boolean(supportsMode.call(element, 'picture-in-picture'))
  );
}
