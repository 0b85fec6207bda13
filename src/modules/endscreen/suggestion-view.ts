import { setElementClass } from '../../base/dom/element-classes';
import { formatTime } from '../../base/page/message-table';
import { getLocalizedMessage } from '../../player/view/messages';
import { makeBackgroundStyle } from '../../ui/background-image';
import type { UiElement } from '../../ui/ui-component';
import type { PlayerConfig } from '../../videodata/player-config';
import type { Playlist } from '../../videodata/playlist';
import type { VideoData } from '../../videodata/video-data';

const TILE_THUMBNAIL = 'mqdefault.jpg';

export type Suggestion = Playlist | VideoData;

function isPlaylist(suggestion: Suggestion): suggestion is Playlist {
  return 'getVideoDataAt' in suggestion;
}

/** Returns the suggested video. If a list is suggested, returns its current video, or null if that isn't known yet. */
export function getCurrentVideo(suggestion: Suggestion): VideoData | null {
  return isPlaylist(suggestion) ? suggestion.getVideoDataAt() : suggestion;
}

/** Fills the bindings of a view with the data of a suggested video or list. */
export function updateSuggestionView(
  view: UiElement,
  suggestion: Suggestion,
  config: PlayerConfig,
  thumbnailName = TILE_THUMBNAIL,
): void {
  const video = getCurrentVideo(suggestion);
  setElementClass(view.element, 'zvp-suggestion-set', Boolean(video?.videoId));
  const { title, author } = suggestion;
  const listId = suggestion.getPlaylistId();
  view.update({
    title,
    author,
    author_and_views: [author, video?.shortViewCount].filter(Boolean).join(' • '),
    aria_label: getAriaLabel(suggestion),
    url: suggestion.getWatchUrl(config),
    is_list: Boolean(listId),
    is_mix: listId?.slice(0, 2) === 'RD',
    background: makeBackgroundStyle(suggestion.getThumbnailUrlByName(config, thumbnailName)),
    ...(isPlaylist(suggestion)
      ? { duration: null, is_live: null, playlist_length: suggestion.getLength() }
      : {
          duration: suggestion.lengthSeconds ? formatTime(suggestion.lengthSeconds) : null,
          is_live: suggestion.isLivePlayback,
        }),
  });
}

function getAriaLabel(suggestion: Suggestion): string {
  const ownLabel = isPlaylist(suggestion) ? '' : suggestion.ariaLabel;
  return ownLabel || getLocalizedMessage('ZVP_WATCH_VIDEO_OR_PLAYLIST', { TITLE: suggestion.title }, suggestion.title);
}

/** Loads the image in advance, because browsers don't load the background of a hidden element. */
export function preloadThumbnail(suggestion: Suggestion, config: PlayerConfig, name = TILE_THUMBNAIL): void {
  const url = suggestion.getThumbnailUrlByName(config, name);
  if (url) new Image().src = url;
}
