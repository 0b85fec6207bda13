import { logVisualElementGestured, logVisualElementShown } from '../../base/logging/screen-logging';
import { getCurrentCsn } from '../../base/logging/screen-state';
import { type VisualElement, visualElementFromTrackingParams } from '../../base/logging/visual-elements';
import { toText } from './annotation';

/** Returns null if the element has no tracking parameters: the service then wants no reports about it. */
export function toVisualElement(trackingParams: unknown): VisualElement | null {
  const text = toText(trackingParams);
  return text ? visualElementFromTrackingParams(text) : null;
}

export function reportShown(...elements: (VisualElement | null)[]): void {
  const csn = getCurrentCsn();
  for (const element of elements) if (csn && element) logVisualElementShown(csn, element);
}

export function reportClicked(element: VisualElement | null): void {
  const csn = getCurrentCsn();
  if (csn && element) logVisualElementGestured(csn, element);
}
