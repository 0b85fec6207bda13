import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getVideoIdFromArgs } from '../../videodata/argument-parsers';
import type { LocationInfo as DeviceLocation } from '../../videodata/video-record-types';

/** What a newly chosen screen has to play. */
export interface LaunchParams {
  videoIds: string[];
  listId?: string;
  videoId: string;
  playerParams?: string;
  clickTrackingParams?: string;
  index: number;
  /** In seconds. Left out at the start of the video. */
  currentTime?: number;
  /** Location of the viewer, for live TV. */
  locationInfo?: LocationInfo;
}

export type LocationInfo = { locationOverrideToken: string } | { latitudeE7: number; longitudeE7: number };

/** Describes the page's video and list. `currentTime`: second at which the screen starts. */
export function makeLaunchParams(api: PlayerModuleApi, currentTime: number): LaunchParams {
  const videoData = api.getVideoData(PlayerTypes.Main);
  const playlist = api.getPlaylist();
  const videoId = videoData?.videoId ?? '';
  const listedIds = playlist?.items.map((item) => (item && getVideoIdFromArgs(item)) ?? '').filter(Boolean);
  return {
    videoIds: listedIds?.length ? listedIds : [videoId],
    // Screens don't know the order of a shuffled list, so they don't get its id.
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
