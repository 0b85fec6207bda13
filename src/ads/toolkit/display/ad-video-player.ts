import { EventDispatcher } from '../../../base/events/event-dispatcher';
import type { AdError } from '../core/ad-errors';
import type { MediaFile } from '../model/creatives';
import type { AdPlaybackOptions } from './ad-playback-options';

/**
 * What an `AdVideoPlayer` raises, each as a plain event. Of one file: "loaded" once it can play, "start" once it really
 * does, "play" and "pause", "timeUpdate" while it plays, then "end"; or "error", or "mediaLoadTimeout" before "start".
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
  // Only of the service's own player
  | 'cardsStateChange'
  | 'shareClicked';

/** What players over a media element of their own pass on. */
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

/** Types of files that ads come in. */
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

/** Plays the files of linear ads, one at a time. Times are in seconds, the volume goes from 0 to 1. */
export abstract class AdVideoPlayer extends EventDispatcher {
  /** The file that fits best, for a bitrate in kbps if one is given. */
  abstract selectMediaFile(
    files: readonly MediaFile[],
    bitrate: number,
    mimeTypes: readonly string[],
    prefersServiceVideo: boolean,
  ): MediaFile | undefined;
  abstract getSupportedMimeTypes(): readonly string[];
  /** For the file that is loaded next. */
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
  /** The ad's, or that of the service player's given type: 1 is the video. -1 while nobody knows. */
  abstract getCurrentTime(playerType?: number): number;
  abstract getBufferedTime(): number;
  /** -1 until the ad has started. */
  abstract getDuration(): number;
  abstract isEnded(): boolean;
  abstract getSize(): { width: number; height: number };
  abstract isSeeking(): boolean;
  /** Why the ad failed. */
  abstract getError(): AdError | undefined;
  /** Raises events from now on. */
  abstract startTracking(): void;
  abstract stopTracking(): void;

  // What only the service's own player can do

  /** Names this playback in the service's statistics. */
  getAdCpn(): string | undefined {
    return undefined;
  }

  /** Tells the service's statistics what the viewer did with the ad. */
  sendEngageEvent(_code: number): void {}

  addInfoCardXml(_videoId: string, _cardsXml: string | undefined, _trackingXml: string | undefined): void {}

  isInfoCardDrawerOpen(): boolean {
    return false;
  }

  setCardsVisible(_isVisible: boolean): void {}
  showControls(): void {}
  hideControls(): void {}
}
