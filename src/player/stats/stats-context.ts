import { logError } from '../../base/logging/error-log';
import { nowMs } from '../../base/page/page-clock';
import type { AudioTrack } from '../../media/language-tracks';
import type { MediaTime, PlayerTime } from '../../media/time-lines';
import type { PlayerConfig } from '../../videodata/player-config';
import type { VideoData } from '../../videodata/video-data';

/** Values of the streaming at one moment. An unknown number is NaN. */
export interface StreamingStats {
  /** Bytes received so far, and the seconds that this has taken. */
  bytesReceived: number;
  elapsedSeconds: number;
  /** Bytes per second. */
  bandwidth: number;
  /** Further bandwidth figures as "key.value" pairs; empty when unknown. */
  bandwidthInfo: string;
  /** Seconds buffered ahead of the position. */
  videoReadahead: number;
  audioReadahead: number;
  liveLatency: number;
}

/** Values that the application and its modules add to the statistics. */
export interface PlaybackStatsOptions {
  fs?: boolean;
  volume?: number;
  /** 1 when muted. */
  mos?: number;
  /** The share of the player that is inside the viewport. */
  inview?: number;
  size?: string;
  autonav?: boolean;
  /** Language of the visible captions. */
  cc?: string;
  /** Type of the ad. */
  at?: string | number;
  [name: string]: unknown;
}

/** The player as the statistics use it. Times are in seconds. */
export interface PlaybackStatsSources {
  getStatsOptions(): PlaybackStatsOptions;
  getDuration(): number;
  getCurrentTime(): PlayerTime;
  toMediaTime(time: PlayerTime): MediaTime;
  getStreamingStats(): StreamingStats;
  getPlayerSize(): { width: number; height: number };
  getAudioTrack(): AudioTrack | null;
  getPlaybackRate(): number;
  /** Returns an empty object without a media element. */
  getFrameStats(): { droppedVideoFrames?: number; totalVideoFrames?: number };
  getVisibilityNumber(): number;
  /** Called when playback has stopped for long, soon after its start. */
  onConnectionIssue(): void;
  onClockStarted(): void;
}

/** Codes for the browser's connection types. Any other type is 1. */
const CONNECTION_TYPES: Readonly<Record<string, number>> = { none: 2, wifi: 3, cellular: 7 };

/** Codes for the connection types that a TV's user agent contains. */
const TV_BEARERS: readonly [pattern: RegExp, code: number][] = [
  [/[Ww]ireless\)/, 3],
  [/[Ww]ired\)/, 1],
];

/** 1 January 1990, in milliseconds. An earlier time means that the clock is wrong. */
const EARLIEST_TIME = 631152000000;

/** Gives the statistics access to one playback, and provides the clock for their times. */
export class PlaybackStatsContext {
  private clockStart = Number.NaN;

  constructor(
    readonly videoData: VideoData,
    readonly config: PlayerConfig,
    readonly sources: PlaybackStatsSources,
  ) {}

  /** Returns the seconds since the first call, with milliseconds as decimals. */
  getStatsClockTime(): number {
    const now = this.readClock();
    if (Number.isNaN(this.clockStart)) {
      this.clockStart = now;
      this.sources.onClockStarted();
    }
    return Math.round(now - this.clockStart) / 1000;
  }

  /** Returns the parameters that all pings have. The video's own values replace others of the same name. */
  getCommonStatsParams(): PlaybackStatsOptions {
    return { ...this.sources.getStatsOptions(), ...this.videoData.getStatsArgs() };
  }

  /** Returns 0 if the type is unknown. */
  getConnectionType(): number {
    const type = (navigator as { connection?: { type?: string } }).connection?.type;
    if (type) return CONNECTION_TYPES[type] ?? 1;
    if (!this.config.experiments.isEnabled('html5_tv_bearer') || !this.config.isTvClient()) return 0;
    const bearer = TV_BEARERS.find(([pattern]) => pattern.test(navigator.userAgent));
    return bearer ? bearer[1] : 0;
  }

  private readClock(): number {
    const now = nowMs();
    if (now > EARLIEST_TIME || !this.config.experiments.isEnabled('html5_validate_zv_now')) return now;
    logError(new Error(`invalid zv.global.now value: ${now}`));
    return Date.now() + 2;
  }
}
