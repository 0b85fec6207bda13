/** What a screen that was just chosen shall play. */
export interface LaunchParams {
  videoIds: string[];
  listId?: string;
  videoId: string;
  playerParams?: string;
  clickTrackingParams?: string;
  index: number;
  /** Seconds; left out at the start of the video. */
  currentTime?: number;
  /** Where a viewer of live TV is. */
  locationInfo?: LocationInfo;
}

export type LocationInfo = { locationOverrideToken: string } | { latitudeE7: number; longitudeE7: number };
