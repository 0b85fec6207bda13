import { getVideoIdFromArgs, type PlayerArgs } from './argument-parsers';
import { hasPlaylistArgs, Playlist } from './playlist';
import { VideoData } from './video-data';

/** A suggestion is one video or a whole list. The list isn't fetched: it is only shown. */
export function createPlaylistOrVideoData(record: PlayerArgs): Playlist | VideoData {
  if (!hasPlaylistArgs(record)) return new VideoData(record);
  const videoId = record.list ? findListedVideo(record) : record.video_id;
  return new Playlist({ ...record, video_id: videoId, fetch: 0 });
}

/** The id of a video in the list, for the list's address. Without one, the list's picture tells: it is that of a video. */
function findListedVideo(record: PlayerArgs): string | undefined {
  return getVideoIdFromArgs(record) || String(record.thumbnail_ids || '').split(',')[0];
}
