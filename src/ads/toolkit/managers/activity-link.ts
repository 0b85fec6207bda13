import { Disposable } from '../../../base/events/disposable';
import { adsSdkSettings } from '../core/settings';
import type { VastAd } from '../model/vast-ad';
import { type ActivityMonitor, getActivityMonitor } from '../tracking/activity-monitor';
import {
  type DirectActivityMonitor,
  getDirectActivityMonitor,
  type VideoMetadataProvider,
} from '../tracking/direct-monitor';

/** Returns the monitor that reports how much of each ad is seen. */
export const getActivityEvents = (): ActivityMonitor | DirectActivityMonitor =>
  adsSdkSettings.embeddedInPlayer ? getDirectActivityMonitor() : getActivityMonitor();

/** Gives the current state of a manager's ad to the code that measures how much of the ad is seen. */
export class ActivityLink extends Disposable {
  constructor(private readonly getSnapshot: VideoMetadataProvider) {
    super();
  }

  /** Sets the element in which these ads show. The page may have other players with ads. */
  setPlace(ads: readonly VastAd[], element: Element): void {
    const { places } = getDirectActivityMonitor();
    for (const { instanceId } of ads) places.set(instanceId, element);
    this.addDisposeCallback(() => {
      for (const { instanceId } of ads) places.delete(instanceId);
    });
  }

  setAd(ad: VastAd | undefined): void {
    const monitor = getDirectActivityMonitor();
    monitor.removeVideoMetadataProvider(this.getSnapshot);
    if (ad) monitor.setVideoMetadataProvider(ad.instanceId, this.getSnapshot);
  }

  /** Outside the player, scripts of the page can ask about the ad of one manager: the last one that has called this. */
  open(): void {
    if (!adsSdkSettings.embeddedInPlayer) getActivityMonitor().videoMetadataProvider = this.getSnapshot;
  }

  protected override releaseResources(): void {
    this.setAd(undefined);
    if (!adsSdkSettings.embeddedInPlayer && getActivityMonitor().videoMetadataProvider === this.getSnapshot) {
      getActivityMonitor().videoMetadataProvider = undefined;
    }
    super.releaseResources();
  }
}
