/*
 * Encodes the ad's position, its visible share and the sizes of document, window and screen. The
 * share needs both an element and a readable top window; otherwise it stays undefined.
 */
import { isWindowAccessible } from '../../library/page-windows';
import { getDocumentSize, getTopViewport, getWindowSize, listSize } from '../page-measures';
import { areaRatio, findPagePosition, intersectRects, truncateDecimals } from '../rectangles';
import { encodeReport } from '../report-encoding';

/** Describes the place where an ad will show, for the request to the ad server. */
export function computeEngagementString(
  getElement: () => Element | undefined,
  { fullscreen }: { fullscreen?: boolean },
): string {
  const isTopReadable = isWindowAccessible(window.top);
  const viewportSize = getWindowSize(true);
  const viewport = isTopReadable ? getTopViewport(viewportSize) : undefined;
  const element = getElement();
  // The position is relative to the top window if that can be read, or else to the ad's own
  // window.
  const position = element && findPagePosition(element, isTopReadable ? window.top! : window);
  const exposure = viewport && position && areaRatio(intersectRects(position, viewport), position);
  // Fullscreen counts as fully visible, but `c` is still left undefined if no exposure could be
  // computed.
  return encodeReport({
    if: isTopReadable ? undefined : 1,
    p: position && [position.top, position.left, position.bottom, position.right],
    c: exposure === undefined ? undefined : truncateDecimals(fullscreen ? 1 : exposure, 2),
    ps: listSize(getDocumentSize(viewportSize)),
    bs: listSize(viewportSize),
    scs: [screen.width, screen.height],
    fs: fullscreen === undefined ? undefined : Number(fullscreen),
  });
}
