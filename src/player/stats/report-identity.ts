import { type HeaderRecord, isPageHttps } from '../../base/net/request-headers';
import { getItag } from '../../media/media-format';
import type { PlayerConfig } from '../../videodata/player-config';
import type { VideoData } from '../../videodata/video-data';

/** The number by which the statistics service knows this client. */
export const CLIENT_BUILD = '202972897';

/**
 * Returns the numbers ("itags") of the playing formats. Leaves out the audio format's number if it is the same as the
 * video format's.
 */
export function getFormatItags({ videoFormat, audioFormat }: VideoData): { fmt?: string; afmt?: string } {
  if (!videoFormat) return {};
  const fmt = getItag(videoFormat);
  const afmt = audioFormat && getItag(audioFormat);
  return { fmt, afmt: afmt === fmt ? undefined : afmt };
}

export function getLiveKind({ isLivePlayback, isLiveDvr }: VideoData): 'dvr' | 'live' | undefined {
  if (!isLivePlayback) return undefined;
  return isLiveDvr ? 'dvr' : 'live';
}

/**
 * Returns headers that identify the viewer, or null if there are none. The viewer's token is left out on insecure
 * pages.
 */
export function getIdentityHeaders(videoData: VideoData, config: PlayerConfig): HeaderRecord | null {
  const token = isPageHttps() && (videoData.oauthToken || config.oauthToken);
  const visitorData = config.sendVisitorIdHeader && videoData.visitorData;
  if (!token && !visitorData) return null;
  const headers: HeaderRecord = {};
  if (token) headers.Authorization = `Bearer ${token}`;
  if (visitorData) headers['X-Norb-Visitor-Id'] = visitorData;
  return headers;
}
