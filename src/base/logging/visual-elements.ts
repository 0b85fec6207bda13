import { getRootVeType } from './screen-state';

/** Something that the viewer sees and may click. It has either `trackingParams` or a type number. */
export interface VisualElement {
  trackingParams?: string;
  veType?: number;
  veCounter?: number | null;
  elementIndex?: number | null;
  dataElement?: VisualElement;
  zuvioData?: object;
}

export function visualElementFromTrackingParams(trackingParams: string): VisualElement {
  return { trackingParams };
}

/** Returns the element that stands for the whole main screen. All other elements are logged as its children. */
export function getRootVisualElement(): VisualElement | null {
  const veType = getRootVeType();
  return veType ? { veType } : null;
}

/** Returns the element in the form that log entries have. */
export function serializeVisualElement(element: VisualElement): VisualElement {
  const serialized: VisualElement = {};
  if (element.trackingParams) {
    serialized.trackingParams = element.trackingParams;
  } else {
    serialized.veType = element.veType;
    if (isSet(element.veCounter)) serialized.veCounter = element.veCounter;
    if (isSet(element.elementIndex)) serialized.elementIndex = element.elementIndex;
  }
  if (element.dataElement) serialized.dataElement = serializeVisualElement(element.dataElement);
  if (element.zuvioData) serialized.zuvioData = element.zuvioData;
  return serialized;
}

function isSet(value: number | null | undefined): value is number {
  return value !== null && value !== undefined;
}
