import { logError } from '../../base/logging/error-log';
import { nowMs } from '../../base/page/page-clock';
import type { AudioTrack } from '../../media/language-tracks';
import type { MediaTime, PlayerTime } from '../../media/time-lines';
import type { PlayerConfig } from '../../videodata/player-config';
import type { VideoData } from '../../videodata/video-data';

/** What the streaming part can tell at one moment. A number that isn't known is NaN. */
export interface StreamingStats {
  /** Bytes received so far, and the seconds that they took. */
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

/** What the application and its modules add to the statistics. */
export interface PlaybackStatsOptions {
  fs?: boolean;
  volume?: number;
  /** 1 when muted. */
  mos?: number;
  /** Visible share of the player. */
  inview?: number;
  size?: string;
  autonav?: boolean;
  /** The shown captions' language. */
  cc?: string;
  /** Type of the ad. */
  at?: string | number;
  [name: string]: unknown;
}

/** How the statistics see the player. Times are seconds. */
export interface PlaybackStatsSources {
  getStatsOptions(): PlaybackStatsOptions;
  getDuration(): number;
  getCurrentTime(): PlayerTime;
  toMediaTime(time: PlayerTime): MediaTime;
  getStreamingStats(): StreamingStats;
  getPlayerSize(): { width: number; height: number };
  getAudioTrack(): AudioTrack | null;
  getPlaybackRate(): number;
  /** Empty without a media element. */
  getFrameStats(): { droppedVideoFrames?: number; totalVideoFrames?: number };
  getVisibilityNumber(): number;
  /** Playback stood still for long, soon after its start. */
  onConnectionIssue(): void;
  onClockStarted(): void;
}

/** Codes of the connection types that the browser tells; any other is 1. */
const CONNECTION_TYPES: Readonly<Record<string, number>> = { none: 2, wifi: 3, cellular: 7 };

/** What a TV's user agent says about its connection. */
const TV_BEARERS: readonly [pattern: RegExp, code: number][] = [
  [/[Ww]ireless\)/, 3],
  [/[Ww]ired\)/, 1],
];

/** No real clock shows an earlier time: 1 January 1990. */
const EARLIEST_TIME = 631152000000;

/** Read access to one playback for its statistics, and the clock that stamps them. */
export class PlaybackStatsContext {
  private clockStart = Number.NaN;

  constructor(
    readonly videoData: VideoData,
    readonly config: PlayerConfig,
    readonly sources: PlaybackStatsSources,
  ) {}

  /** Seconds since the first call, to the millisecond. */
  getStatsClockTime(): number {
    const now = this.readClock();
    if (Number.isNaN(this.clockStart)) {
      this.clockStart = now;
      this.sources.onClockStarted();
    }
    return Math.round(now - this.clockStart) / 1000;
  }

  /** What every ping says about the playback. The video's own values win. */
  getCommonStatsParams(): PlaybackStatsOptions {
    return { ...this.sources.getStatsOptions(), ...this.videoData.getStatsArgs() };
  }

  /** 0 when unknown. */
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
