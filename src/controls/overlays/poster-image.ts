import type { Size } from '../../base/values/geometry';
import { toBackgroundImage } from '../../ui/background-image';
import { UiElement } from '../../ui/ui-component';
import { getDevicePixelRatio } from '../../videodata/config-questions';
import type { PlayerConfig } from '../../videodata/player-config';
import type { Playlist } from '../../videodata/playlist';
import type { VideoData } from '../../videodata/video-data';

/**
 * A video's images, largest first. An image is only used if the player is wider or higher than the numbers here, in
 * device pixels.
 */
const images: readonly (readonly [name: string, width: number, height: number])[] = [
  ['maxresdefault.jpg', 640, 480],
  ['hq720.jpg', 640, 480],
  ['sddefault.jpg', 320, 180],
  ['hqdefault.jpg', 320, 180],
  ['mqdefault.jpg', 120, 90],
  ['default.jpg', 0, 0],
];

/** The poster: a still picture that is shown instead of the video. */
export class PosterImage extends UiElement {
  private videoId: string | undefined;
  private image = '';
  /** Width of the player when the image was chosen. For a wider player, a larger image may be needed. */
  playerWidth = 0;

  constructor() {
    super({ tag: 'div', class: 'zvp-cued-thumbnail-overlay-image' });
  }

  /** Chooses and shows an image: the playlist's if there is one, or the video's. */
  updatePosterImage(config: PlayerConfig, player: Size, playlist: Playlist | null, video: VideoData | null): void {
    const image = toBackgroundImage(findPosterUrl(config, player, [playlist, video?.videoId ? video : null]));
    this.playerWidth = player.width;
    if (image === this.image) return;
    // If the video is the same, its previous image stays visible below the new one until the new one is loaded.
    const isSameVideo = this.image && this.videoId === video?.videoId;
    this.element.style.backgroundImage = isSameVideo ? `${image}, ${this.image}` : image;
    this.image = image;
    this.videoId = video?.videoId;
  }
}

function findPosterUrl(
  config: PlayerConfig,
  { width, height }: Size,
  sources: readonly (Playlist | VideoData | null)[],
): string | undefined {
  const ratio = getDevicePixelRatio();
  const usable = images.filter(([, maxWidth, maxHeight]) => width * ratio > maxWidth || height * ratio > maxHeight);
  for (const source of sources) {
    for (const [name] of usable) {
      const url = source?.getThumbnailUrlByName(config, name);
      if (url) return url;
    }
  }
  return undefined;
}
