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

/** If a device can play none of these types, it can't play any video. */
export const basicPlayableTypes = {
  withDisplay: [BASELINE_MP4, 'video/webm; codecs="vp8.0, vorbis"'],
  withoutDisplay: [AAC_MP4],
} as const;

/** Returns a hidden element that tells what the browser can play. All players of the page share it. */
export function getSharedVideoElement(): HTMLVideoElement {
  return adoptPageGlobal('zv.player.utils.videoElement_', () => document.createElement('video'));
}

interface MediaSourceClasses {
  MediaSource?: typeof MediaSource;
  /** iPhones have only this class. Its objects tell when they want media, and may remove buffered media. */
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
  // Old browsers say that they can't play plain AAC, although they do. So they are asked about H.264 instead.
  return Boolean(getSharedVideoElement().canPlayType(mimeType === AAC_MP4 ? H264_MP4 : mimeType));
}

/** Whether the browser is known to play the type although it says that it can't. */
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

/** Whether setting `muted` has an effect. It has none on devices that leave the volume to their hardware keys. */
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
