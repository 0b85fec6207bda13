import { type CsiInfoValue, getCsiAction } from '../../base/logging/latency-records';
import {
  getVisibilityStateCode,
  hasTimingTick,
  recordCsiTick,
  resetCsiTiming,
  sendCsiReport,
  setCsiInfo,
} from '../../base/logging/latency-timing';
import { setConfigValues } from '../../base/page/config-registry';
import type { PlayerConfig } from '../../videodata/player-config';

/** Values for the latency report that have to wait until the player's own timing starts. */
export interface PendingTimings {
  readonly pendingTicks: Map<string, number>;
  readonly pendingInfos: Map<string, CsiInfoValue>;
}

/** Adds the player's values to the page's main latency report. */
export class PlayerCsiTimer {
  private started = false;

  constructor(
    readonly config: PlayerConfig,
    private readonly pending: PendingTimings | null = null,
  ) {}

  reset(): void {
    resetCsiTiming();
  }

  tick(name: string, time?: number): void {
    recordCsiTick(name, time);
  }

  info(label: string, value: CsiInfoValue): void {
    setCsiInfo(label, value);
  }

  /**
   * Forgets the last video's values, because each video is timed separately. Called before the main player plays
   * another one.
   */
  prepareNextVideo(): void {
    this.started = false;
    this.clearPending();
  }

  /**
   * Completes the latency report when playback starts. Does this only once per video. `playbackStart` is in
   * milliseconds.
   */
  startPlayerCsiTiming(videoData: { readonly isAutoplay: boolean }, playbackStart?: number): void {
    if (this.started || !this.isTimed(videoData.isAutoplay)) return;
    this.started = true;
    const { csiPageType, csiServiceName } = this.config;
    if (!getCsiAction()) setConfigValues('TIMING_ACTION', csiPageType);
    if (csiServiceName) setConfigValues('CSI_SERVICE_NAME', csiServiceName);
    this.recordPending();
    this.info('zv_pvis', getVisibilityStateCode());
    this.info('zv_pt', 'html5');
    if (playbackStart && !hasTimingTick('pbs')) this.tick('pbs', playbackStart);
    if (!this.isReportedByPage() && hasTimingTick('_start')) sendCsiReport();
  }

  /**
   * Whether the start of this video is timed. In embedded players, this is only so for videos that start by themselves.
   */
  private isTimed(isAutoplay: boolean): boolean {
    const { config } = this;
    if (!config.csiEnabled) return false;
    return (
      config.isDetailPage() ||
      config.isLivingRoomPage() ||
      (config.isEmbeddedPage() && config.autoplayAllowed && isAutoplay)
    );
  }

  private isReportedByPage(): boolean {
    const { config } = this;
    const hasFullLibrary = config.playerStyle !== 'torvik' || config.experiments.isEnabled('use_full_timing_library');
    return config.isLivingRoomPage() || (config.isDetailPage() && hasFullLibrary);
  }

  private recordPending(): void {
    this.pending?.pendingTicks.forEach((time, name) => {
      this.tick(name, time);
    });
    this.pending?.pendingInfos.forEach((value, label) => {
      this.info(label, value);
    });
    this.clearPending();
  }

  private clearPending(): void {
    this.pending?.pendingTicks.clear();
    this.pending?.pendingInfos.clear();
  }
}
