import { qualityFromSize } from '../../media/quality-names';
import type { VideoPlayer } from '../video/video-player';

/**
 * Returns the name of the quality that is shown. If the platform chooses the quality itself, derives the name from the
 * picture's size.
 */
export function getPlaybackQuality(player: VideoPlayer | null): string {
  const quality = player?.quality.shown.get()?.video?.quality ?? 'unknown';
  const element = quality === 'auto' ? player?.getVideoElement() : null;
  return element?.videoHeight ? qualityFromSize(element.videoWidth, element.videoHeight) : quality;
}
