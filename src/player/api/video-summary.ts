import { isHdrVideo, type VideoInfo } from '../../media/media-format';
import type { VideoData } from '../../videodata/video-data';

/** Frames per second above which a video counts as smooth. */
const HIGH_FRAME_RATE = 32;

/** What a host page hears about a video. */
export function describeVideo({ author, title, videoFormat, videoId }: VideoData): Record<string, unknown> {
  const summary: Record<string, unknown> = { video_id: videoId, author, title };
  if (videoFormat?.video) {
    summary.video_quality = videoFormat.video.quality;
    summary.video_quality_features = listQualityFeatures(videoFormat.video);
  }
  return summary;
}

/** What a page of the service hears about it. */
export function describeVideoInFull(videoData: VideoData): Record<string, unknown> {
  const { liveUtcStartSeconds } = videoData;
  return {
    ...describeVideo(videoData),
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
