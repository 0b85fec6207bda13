import { adoptPageGlobal } from '../base/page/page-globals';
import {
  dravonVersion,
  isBrisaBrowser,
  isBrisaOnDravon,
  isBrowserVersionAtLeast,
  isIos,
  isPlayStation4,
  isStellinAppleTv,
  userAgentContains,
} from '../base/page/user-agent';

const HLS_MIME_TYPE = 'application/x-mpegURL';
const BASELINE_MP4 = 'video/mp4; codecs="avc1.42001E, mp4a.40.2"';
const AAC_MP4 = 'audio/mp4; codecs="mp4a.40.2"';
const H264_MP4 = 'video/mp4; codecs="avc1.4d401f"';

/** A device that plays none of these can't play anything. */
export const basicPlayableTypes = {
  withDisplay: [BASELINE_MP4, 'video/webm; codecs="vp8.0, vorbis"'],
  withoutDisplay: [AAC_MP4],
} as const;

/** One element for all questions to the platform, shared by every player of the page and never shown. */
export function getSharedVideoElement(): HTMLVideoElement {
  return adoptPageGlobal('zv.player.utils.videoElement_', () => document.createElement('video'));
}

interface MediaSourceClasses {
  MediaSource?: typeof MediaSource;
  /** All that iPhones have. It says when it wants media, and may throw some away. */
  ManagedMediaSource?: typeof MediaSource;
}

export function getMediaSourceClass(): typeof MediaSource | undefined {
  const { MediaSource, ManagedMediaSource }: MediaSourceClasses = window;
  return MediaSource ?? ManagedMediaSource;
}

export function isMediaSourceManaged(): boolean {
  return !window.MediaSource && Boolean(getMediaSourceClass());
}

export function hasMediaSourceTypeCheck(): boolean {
  return Boolean(getMediaSourceClass()?.isTypeSupported);
}

export function isMimeTypeSupported(mimeType: string): boolean {
  const isOldForOpus = () => isBrisaBrowser() && (!isBrowserVersionAtLeast(38) || userAgentContains('bdkey'));
  if (mimeType.includes('opus') && isOldForOpus()) return false;
  if (hasMediaSourceTypeCheck()) return getMediaSourceClass()!.isTypeSupported(mimeType);
  if (mimeType.includes('webm') && !isPlayStation4()) return false;
  // Old platforms deny plain AAC, though they play it wherever they play H.264.
  return Boolean(getSharedVideoElement().canPlayType(mimeType === AAC_MP4 ? H264_MP4 : mimeType));
}

/** Types that a platform plays although it denies them. */
function isKnownPlayable(mimeType: string): boolean {
  if (isIos()) return mimeType === HLS_MIME_TYPE;
  if (dravonVersion() === 2.2) return mimeType === BASELINE_MP4;
  return isBrisaOnDravon() && mimeType === HLS_MIME_TYPE;
}

export function canPlayTypeWithFallbacks(element: Partial<HTMLMediaElement>, mimeType: string): boolean {
  return Boolean(element.canPlayType?.(mimeType)) || isKnownPlayable(mimeType);
}

export function isMediaSourceAvailable(): boolean {
  if (isBrisaOnDravon() && !isBrowserVersionAtLeast(29)) return false;
  if (userAgentContains('norbix tv') && userAgentContains('chrome') && !isBrowserVersionAtLeast(30)) return false;
  if (isStellinAppleTv()) return false;
  if (getMediaSourceClass()) return true;
  return 'WebKitMediaSource' in window || 'webkitSourceAddId' in HTMLMediaElement.prototype;
}

export function isLivePlaybackSupported(): boolean {
  return canPlayTypeWithFallbacks(getSharedVideoElement(), HLS_MIME_TYPE) || isMediaSourceAvailable();
}

/** Some devices leave the sound to their hardware keys and ignore the flag. */
export function isMuteSupported(): boolean {
  try {
    const element = getSharedVideoElement();
    const wasMuted = element.muted;
    element.muted = !wasMuted;
    return element.muted !== wasMuted;
  } catch {
    return false;
  }
}
