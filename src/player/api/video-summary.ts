import { isHdrVideo, type VideoInfo } from '../../media/media-format';
import type { VideoPlayer } from '../video/video-player';

/** A video with more frames per second than this counts as smooth ("hfr"). */
const HIGH_FRAME_RATE = 32;

/** Returns what a host page may know about the player's video. */
export function describeVideo({ quality, videoData }: VideoPlayer): Record<string, unknown> {
  const { author, title, videoId } = videoData;
  const summary: Record<string, unknown> = { video_id: videoId, author, title };
  const video = quality.shown.get()?.video;
  if (video) {
    summary.video_quality = video.quality;
    summary.video_quality_features = listQualityFeatures(video);
  }
  return summary;
}

/** Returns what a page of the service may know about the player's video. */
export function describeVideoInFull(player: VideoPlayer): Record<string, unknown> {
  const { videoData } = player;
  const { liveUtcStartSeconds } = videoData;
  return {
    ...describeVideo(player),
    backgroundable: videoData.backgroundable,
    eventId: videoData.eventId,
    cpn: videoData.clientPlaybackNonce,
    isLive: videoData.isLivePlayback,
    itct: videoData.clickTrackingParams,
    paidContentOverlayText: videoData.getPaidContentOverlayText(),
    paidContentOverlayDurationMs: videoData.getPaidContentOverlayDurationMs(),
    ...(liveUtcStartSeconds && { liveUtcStartSeconds }),
  };
}

function listQualityFeatures(video: VideoInfo): string[] {
  const features: [name: string, isPresent: boolean][] = [
    ['hfr', video.fps > HIGH_FRAME_RATE],
    ['hdr', isHdrVideo(video)],
    ['wcg', video.primaries === 'bt2020'],
  ];
  return features.filter(([, isPresent]) => isPresent).map(([name]) => name);
}
