import { Disposable } from '../../../base/events/disposable';
import { adsSdkSettings } from '../core/settings';
import type { VastAd } from '../model/vast-ad';
import { type ActivityMonitor, getActivityMonitor } from '../tracking/activity-monitor';
import {
  type DirectActivityMonitor,
  getDirectActivityMonitor,
  type VideoMetadataProvider,
} from '../tracking/direct-monitor';

/** Knows where the ad is, and tells how it was seen. */
export const getActivityEvents = (): ActivityMonitor | DirectActivityMonitor =>
  adsSdkSettings.embeddedInPlayer ? getDirectActivityMonitor() : getActivityMonitor();

/** Lets the measurement of ads ask how the ad of a manager stands. */
export class ActivityLink extends Disposable {
  constructor(private readonly getSnapshot: VideoMetadataProvider) {
    super();
  }

  setAd(ad: VastAd | undefined): void {
    if (!adsSdkSettings.embeddedInPlayer) return;
    const monitor = getDirectActivityMonitor();
    monitor.removeVideoMetadataProvider(this.getSnapshot);
    if (ad) monitor.setVideoMetadataProvider(ad.instanceId, this.getSnapshot);
  }

  /** Outside the player only one manager can be asked: the last. */
  open(): void {
    if (!adsSdkSettings.embeddedInPlayer) getActivityMonitor().videoMetadataProvider = this.getSnapshot;
  }

  protected override releaseResources(): void {
    if (adsSdkSettings.embeddedInPlayer) this.setAd(undefined);
    else if (getActivityMonitor().videoMetadataProvider === this.getSnapshot) {
      getActivityMonitor().videoMetadataProvider = undefined;
    }
    super.releaseResources();
  }
}
