import { logError } from '../../base/logging/error-log';
import { nowMs } from '../../base/page/page-clock';
import type { AudioTrack } from '../../media/language-tracks';
import type { MediaTime, PlayerTime } from '../../media/time-lines';
import type { PlayerConfig } from '../../videodata/player-config';
import type { VideoData } from '../../videodata/video-data';

/** Figures about the loading of the media at one moment. Unknown numbers are NaN. */
export interface StreamingStats {
  /** All bytes received so far. `elapsedSeconds` is the time that this has taken. */
  bytesReceived: number;
  elapsedSeconds: number;
  /** In bytes per second. */
  bandwidth: number;
  /** Further figures about the bandwidth, as "key.value" pairs. Empty if they are unknown. */
  bandwidthInfo: string;
  /** Seconds of video that are buffered ahead of the position. */
  videoReadahead: number;
  audioReadahead: number;
  liveLatency: number;
}

/** Values that the application and its modules add to the statistics. */
export interface PlaybackStatsOptions {
  fs?: boolean;
  volume?: number;
  /** 1 if the player is muted, otherwise 0. */
  mos?: number;
  /** Fraction of the player that is inside the viewport, from 0 to 1. */
  inview?: number;
  size?: string;
  autonav?: boolean;
  /** Language of the visible captions. */
  cc?: string;
  /** Type of the ad. */
  at?: string | number;
  [name: string]: unknown;
}

/** What the statistics need from the player. Times are in seconds. */
export interface PlaybackStatsSources {
  getStatsOptions(): PlaybackStatsOptions;
  getDuration(): number;
  getCurrentTime(): PlayerTime;
  toMediaTime(time: PlayerTime): MediaTime;
  getStreamingStats(): StreamingStats;
  getPlayerSize(): { width: number; height: number };
  getAudioTrack(): AudioTrack | null;
  getPlaybackRate(): number;
  /** Returns the browser's counts of video frames. The object is empty if there is no media element. */
  getFrameStats(): { droppedVideoFrames?: number; totalVideoFrames?: number };
  getVisibilityNumber(): number;
  /** Called when playback has waited for media for a long time, soon after its start. */
  onConnectionIssue(): void;
  onClockStarted(): void;
}

/** Codes for the connection types that browsers report. All other types have the code 1. */
const CONNECTION_TYPES: Readonly<Record<string, number>> = { none: 2, wifi: 3, cellular: 7 };

/** Codes for the connection types that can be found in a TV's user agent. */
const TV_BEARERS: readonly [pattern: RegExp, code: number][] = [
  [/[Ww]ireless\)/, 3],
  [/[Ww]ired\)/, 1],
];

/** 1 January 1990, in milliseconds since 1970. If the clock returns an earlier time, it must be wrong. */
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

  /** Returns the code for the device's type of connection, or 0 if the type is unknown. */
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
