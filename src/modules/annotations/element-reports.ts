import { logVisualElementGestured, logVisualElementShown } from '../../base/logging/screen-logging';
import { getCurrentCsn } from '../../base/logging/screen-state';
import { type VisualElement, visualElementFromTrackingParams } from '../../base/logging/visual-elements';
import { toText } from './annotation';

/**
 * Returns the object that identifies an element in reports. Returns null if the service wants no reports about the
 * element, and has therefore sent no parameters.
 */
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
