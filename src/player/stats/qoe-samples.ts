/*
 * Turns the current condition of a playback into timed entries in the shared `QoeEntries`. A full
 * sample goes through `record`, while media time and buffer health can also be recorded alone.
 * Byte counts, visibility and connection type are compared with values kept from earlier calls, so
 * what a call writes depends on those before it. The battery arrives asynchronously, and samples
 * taken before that lack it.
 */
import type { QoeEntries } from './qoe-entries';
import type { PlaybackStatsContext, StreamingStats } from './stats-context';

interface Battery {
  /** How full the battery is, from 0 to 1. */
  readonly level: number;
  readonly charging: boolean;
}

/** Records how playback, network and device are doing at one moment. Some values are recorded only when they change. */
export class QoeSamples {
  private battery: Battery | null = null;
  private lastBytes = Number.NaN;
  private lastSeconds = Number.NaN;
  private lastVisibility = -1;
  private lastConnectionType = 0;

  constructor(
    private readonly context: PlaybackStatsContext,
    private readonly entries: QoeEntries,
  ) {
    this.requestBattery();
  }

  record(time: number, stats: StreamingStats): void {
    this.recordBandwidth(time, stats);
    const { battery } = this;
    if (battery) this.entries.recordQoeEvent(time, 'bat', [battery.level, battery.charging ? '1' : '0']);
    this.recordVisibility(time);
    this.recordMediaTime(time);
    this.recordConnection(time);
    this.recordQoeBufferHealth(time, stats);
  }

  recordMediaTime(time: number): void {
    this.entries.recordQoeEvent(time, 'cmt', [this.context.sources.getCurrentTime().toFixed(3)]);
  }

  recordQoeBufferHealth(time: number, { videoReadahead, audioReadahead }: StreamingStats): void {
    if (Number.isNaN(videoReadahead)) return;
    // If the audio figure is NaN, the comparison is false and the video figure counts: video 4 and
    // audio NaN give "4.000".
    const health = audioReadahead < videoReadahead ? audioReadahead : videoReadahead;
    this.entries.recordQoeEvent(time, 'bh', [health.toFixed(3)]);
  }

  private recordBandwidth(time: number, { bytesReceived, elapsedSeconds, bandwidth }: StreamingStats): void {
    // In the first call this is NaN, so no 'bwm' entry is written. If 1000 bytes at 2 s are
    // followed by 1500 at 2.5 s, the entry holds 500 and "0.500".
    const newBytes = bytesReceived - this.lastBytes;
    if (newBytes > 0) {
      this.entries.recordQoeEvent(time, 'bwm', [newBytes, (elapsedSeconds - this.lastSeconds).toFixed(3)]);
    }
    this.lastBytes = bytesReceived;
    this.lastSeconds = elapsedSeconds;
    if (!Number.isNaN(bandwidth)) this.entries.recordQoeEvent(time, 'bwe', [bandwidth.toFixed(0)]);
  }

  private recordVisibility(time: number): void {
    const visibility = this.context.sources.getVisibilityNumber();
    if (visibility === this.lastVisibility) return;
    this.lastVisibility = visibility;
    this.entries.recordQoeEvent(time, 'vis', [visibility]);
  }

  private recordConnection(time: number): void {
    const type = this.context.getConnectionType();
    // An unknown type (0) leaves the last one in place, so 3, 0, 3 gives one entry.
    if (!type || type === this.lastConnectionType) return;
    this.lastConnectionType = type;
    this.entries.recordQoeEvent(time, 'conn', [type]);
  }

  private requestBattery(): void {
    const { getBattery } = navigator as { getBattery?: () => Promise<Battery> };
    // The destructured method has lost its receiver, so `navigator` is passed back in.
    getBattery?.call(navigator).then(
      (battery) => {
        this.battery = battery;
      },
      () => {
        // The page may not be allowed to read the battery. Reports are then sent without it.
      },
    );
  }
}
