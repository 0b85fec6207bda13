import { qualityFromSize } from '../../media/quality-names';
import type { VideoPlayer } from '../video/video-player';

/** Name of the quality that is shown. Where the platform chooses it by itself, the picture's size tells. */
export function getPlaybackQuality(player: VideoPlayer | null): string {
  const quality = player?.quality.shown.get()?.video?.quality ?? 'unknown';
  const element = quality === 'auto' ? player?.getVideoElement() : null;
  return element?.videoHeight ? qualityFromSize(element.videoWidth, element.videoHeight) : quality;
}
