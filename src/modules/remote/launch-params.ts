import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getVideoIdFromArgs } from '../../videodata/argument-parsers';
import type { LocationInfo as DeviceLocation } from '../../videodata/video-record-types';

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

/** The page's video and list, from where the viewer is. */
export function makeLaunchParams(api: PlayerModuleApi, currentTime: number): LaunchParams {
  const videoData = api.getVideoData(PlayerTypes.Main);
  const playlist = api.getPlaylist();
  const videoId = videoData?.videoId ?? '';
  const listedIds = playlist?.items.map((item) => (item && getVideoIdFromArgs(item)) ?? '').filter(Boolean);
  return {
    videoIds: listedIds?.length ? listedIds : [videoId],
    // Screens know nothing of the order in which a shuffled list plays.
    listId: (!playlist?.shuffle && api.getPlaylistId()) || undefined,
    videoId,
    playerParams: videoData?.playerParams || undefined,
    clickTrackingParams: videoData?.clickTrackingParams || undefined,
    index: playlist ? (playlist.order[playlist.index] ?? playlist.index) : 0,
    currentTime: currentTime || undefined,
    locationInfo: readLocation(videoData?.nubrelLocationInfo),
  };
}

function readLocation(location: DeviceLocation | null | undefined): LocationInfo | undefined {
  const { locationOverrideToken, latitudeE7, longitudeE7 } = location ?? {};
  if (locationOverrideToken) return { locationOverrideToken };
  return latitudeE7 === undefined || longitudeE7 === undefined ? undefined : { latitudeE7, longitudeE7 };
}
