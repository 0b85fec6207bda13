import { hasOwn } from '../../base/values/own-properties';
import type { Size } from './rectangles';
import type { NativeViewabilityData } from './standalone/native-viewability';

/** Data that come with an ad's event. */
export interface AdEventOptions extends NativeViewabilityData {
  opt_adElement?: Element;
  opt_fullscreen?: boolean;
  /** The size of an overlay. Ads with this field aren't measured. */
  opt_bounds?: Size;
}

/** The numbers of the ads' events in reports; some have none. */
const eventIds = {
  start: 0,
  firstquartile: 1,
  midpoint: 2,
  thirdquartile: 3,
  complete: 4,
  metric: 5,
  pause: 6,
  resume: 7,
  skip: 8,
  viewable_impression: 9,
  mute: 10,
  unmute: 11,
  fullscreen: 12,
  exitfullscreen: 13,
  fully_viewable_audible_half_duration_impression: 14,
  measurable_impression: 15,
  abandon: 16,
  engagedview: 17,
  impression: 18,
  creativeview: 19,
  loaded: 20,
  custom_metric_viewable: 21,
  bufferstart: undefined,
  bufferfinish: undefined,
  progress: undefined,
  close: undefined,
  collapse: undefined,
  overlay_resize: undefined,
  overlay_unmeasurable_impression: undefined,
  overlay_unviewable_impression: undefined,
  overlay_viewable_immediate_impression: undefined,
  overlay_viewable_end_of_session_impression: undefined,
} satisfies Record<string, number | undefined>;

export type AdEventName = keyof typeof eventIds;

const CUSTOM_METRIC = 'custom_metric_viewable';

/** Returns the event with this name, in upper or lower case, or undefined. Custom metrics may have a suffix. */
export function findAdEventName(text: string): AdEventName | undefined {
  const name = text.toLowerCase();
  if (hasOwn(eventIds, name)) return name as AdEventName;
  return text.startsWith(CUSTOM_METRIC) ? CUSTOM_METRIC : undefined;
}

export const getAdEventId = (name: AdEventName): number | undefined => eventIds[name];
