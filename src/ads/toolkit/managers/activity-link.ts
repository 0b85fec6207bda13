import { Disposable } from '../../../base/events/disposable';
import { adsSdkSettings } from '../core/settings';
import type { VastAd } from '../model/vast-ad';
import { type ActivityMonitor, getActivityMonitor } from '../tracking/activity-monitor';
import {
  type DirectActivityMonitor,
  getDirectActivityMonitor,
  type VideoMetadataProvider,
} from '../tracking/direct-monitor';

/** Returns the monitor that reports how ads are seen. */
export const getActivityEvents = (): ActivityMonitor | DirectActivityMonitor =>
  adsSdkSettings.embeddedInPlayer ? getDirectActivityMonitor() : getActivityMonitor();

/** Tells the code that measures ads the current state of a manager's ad. */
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

  /** Called when the manager is initialized. Outside the player, only the ads of the latest manager are measured. */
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
