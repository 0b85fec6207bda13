import type { PlayerArgs } from './argument-parsers';
import { hasPlaylistArgs, Playlist } from './playlist';
import { VideoData } from './video-data';

/** A suggestion is one video or a whole list. The list isn't fetched: it is only shown. */
export function createPlaylistOrVideoData(record: PlayerArgs): Playlist | VideoData {
  return hasPlaylistArgs(record) ? new Playlist({ ...record, fetch: 0 }) : new VideoData(record);
}
