import { getVideoIdFromArgs, type PlayerArgs } from './argument-parsers';
import { hasPlaylistArgs, Playlist } from './playlist';
import { VideoData } from './video-data';

/**
 * Creates the record of a suggestion, which is a video or a whole list. The list's videos aren't requested, because
 * only the suggestion is shown.
 */
export function createPlaylistOrVideoData(record: PlayerArgs): Playlist | VideoData {
  if (!hasPlaylistArgs(record)) return new VideoData(record);
  const videoId = record.list ? findListedVideo(record) : record.video_id;
  return new Playlist({ ...record, video_id: videoId, fetch: 0 });
}

/**
 * Returns the id of a video in the list, because the list's address must contain one. If the record names no video,
 * returns the id of the one whose picture represents the list.
 */
function findListedVideo(record: PlayerArgs): string | undefined {
  return getVideoIdFromArgs(record) || String(record.thumbnail_ids || '').split(',')[0];
}
