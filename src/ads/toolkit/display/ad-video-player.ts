import type { EventDispatcher } from '../../../base/events/event-dispatcher';
import type { AdError } from '../core/ad-errors';
import type { MediaFile } from '../model/creatives';

/** What an `AdVideoPlayer` raises, each as a plain event. */
export type AdVideoPlayerEvent =
  | 'beginFullscreen'
  | 'endFullscreen'
  | 'end'
  | 'error'
  | 'mediaLoadTimeout'
  | 'pause'
  | 'play'
  | 'start'
  | 'timeUpdate'
  | 'volumeChange';

/** Plays the files of linear ads, one at a time. Times are in seconds, the volume goes from 0 to 1. */
export interface AdVideoPlayer extends EventDispatcher {
  /** The file that fits best, for a bitrate in kbps if one is given. */
  selectMediaFile(files: readonly MediaFile[], bitrate: number, mimeTypes: readonly string[]): MediaFile | undefined;
  load(url: string, mimeType: string, options: AdPlaybackOptions): void;
  unload(): void;
  getVideoUrl(): string;
  play(): void;
  pause(): void;
  isMuted(): boolean;
  getVolume(): number;
  /** The ad's, or that of the player's given type: 1 is the video. */
  getCurrentTime(playerType?: number): number;
  /** -1 until the ad has started. */
  getDuration(): number;
  getSize(): { width: number; height: number };
  /** Why the ad failed. */
  getError(): AdError | undefined;
  /** Names this playback in the service's statistics. */
  getAdCpn(): string | undefined;
  /** Tells the service's statistics what the viewer did with the ad. */
  sendEngageEvent(code: number): void;
  /** Raises events from now on. */
  startTracking(): void;
  stopTracking(): void;
}

/** What the player of an ad must know beyond its address. */
export interface AdPlaybackOptions {
  /** Milliseconds that the ad may take to start. */
  readonly timeout: number;
  /** Arguments of the player, such as "ad_id". */
  readonly playerVars: Readonly<Record<string, unknown>>;
}
