import { EventDispatcher } from '../../../base/events/event-dispatcher';
import type { AdError } from '../core/ad-errors';
import type { MediaFile } from '../model/creatives';
import type { AdPlaybackOptions } from './ad-playback-options';

/**
 * Events of an `AdVideoPlayer`. A file raises "loaded" when it can play, "start" when it plays for the first time,
 * "play", "pause" and "timeUpdate" during playback, then "end". If it fails, it raises "error" or, before the start,
 * "mediaLoadTimeout".
 */
export type AdVideoPlayerEvent =
  | 'beginFullscreen'
  | 'endFullscreen'
  | 'click'
  | 'end'
  | 'error'
  | 'loaded'
  | 'mediaLoadTimeout'
  | 'pause'
  | 'play'
  | 'skip'
  | 'start'
  | 'timeUpdate'
  | 'volumeChange'
  // Only raised by the service's own player
  | 'cardsStateChange'
  | 'shareClicked';

/** Events that some players pass on from their media element. */
export const forwardedMediaEvents = [
  'abort',
  'canplay',
  'canplaythrough',
  'durationchange',
  'emptied',
  'loadstart',
  'loadeddata',
  'loadedmetadata',
  'progress',
  'ratechange',
  'seeked',
  'seeking',
  'stalled',
  'suspend',
  'waiting',
] as const;

/** MIME types of video ads. */
export const adVideoMimeTypes: readonly string[] = [
  'application/dash+xml',
  'video/mp4',
  'video/mpeg',
  'application/x-mpegURL',
  'video/ogg',
  'video/3gpp',
  'video/webm',
  'audio/mpeg',
  'audio/mp4',
];

/**
 * Plays the files of ads that interrupt the video, one at a time. Times are in seconds, the volume goes from 0 to 1.
 */
export abstract class AdVideoPlayer extends EventDispatcher {
  /** Returns the file that fits best. `bitrate` is the preferred one in kbps, -1 for none. */
  abstract selectMediaFile(
    files: readonly MediaFile[],
    bitrate: number,
    mimeTypes: readonly string[],
    prefersServiceVideo: boolean,
  ): MediaFile | undefined;
  abstract getSupportedMimeTypes(): readonly string[];
  /** Sets the options for the next file that is loaded. */
  abstract setPlaybackOptions(options: AdPlaybackOptions): void;
  abstract load(url: string, mimeType: string): void;
  abstract unload(): void;
  abstract getVideoUrl(): string;
  abstract setVolume(volume: number): void;
  abstract getVolume(): number;
  abstract play(): void;
  abstract pause(): void;
  abstract isPlaying(): boolean;
  abstract isPaused(): boolean;
  abstract isMuted(): boolean;
  abstract leaveFullscreen(): void;
  abstract isFullscreen(): boolean;
  abstract hasPlayedTo(time: number): boolean;
  abstract setCurrentTime(time: number): void;
  /** Returns the time of the ad or, if `playerType` is 1, of the video. Returns -1 if the time is unknown. */
  abstract getCurrentTime(playerType?: number): number;
  abstract getBufferedTime(): number;
  /** Returns the duration of the ad, or -1 until the ad has started. */
  abstract getDuration(): number;
  abstract isEnded(): boolean;
  abstract getSize(): { width: number; height: number };
  abstract isSeeking(): boolean;
  /** Returns the reason for which the ad failed. */
  abstract getError(): AdError | undefined;
  /** Starts to raise events: the player raises none before this call. */
  abstract startTracking(): void;
  abstract stopTracking(): void;

  // Only supported by the service's own player

  /** Id of this playback in the service's statistics. */
  getAdCpn(): string | undefined {
    return undefined;
  }

  /** Reports an action of the viewer to the service's statistics. */
  sendEngageEvent(_code: number): void {}

  addInfoCardXml(_videoId: string, _cardsXml: string | undefined, _trackingXml: string | undefined): void {}

  isInfoCardDrawerOpen(): boolean {
    return false;
  }

  setCardsVisible(_isVisible: boolean): void {}
  showControls(): void {}
  hideControls(): void {}
}
