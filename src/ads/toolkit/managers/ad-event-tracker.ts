import { trackedEventNames } from '../core/ad-events';
import type { AdVideoPlayer } from '../display/ad-video-player';
import { buildTrackingMacros } from '../model/ad-macros';
import { TrackingEvents } from '../model/tracking-events';
import type { VastAd } from '../model/vast-ad';
import { directActivityMonitor } from '../tracking/direct-monitor';
import { sendTrackingPings } from '../tracking/tracking-urls';

const repeatableEvents = ['progress', 'click', 'mute', 'unmute', 'fullscreen', 'exitfullscreen'];

/** Tells the servers of one ad, and those of its wrappers, what happens to it. */
export class AdEventTracker {
  private readonly events = new TrackingEvents();
  private readonly tracked = new Set<string>();
  private readonly macros = buildTrackingMacros(this.ad, this.player);
  /** What isn't due yet. Known with the ad's duration. */
  private progress: { url: string; seconds: number }[] | undefined;

  constructor(
    private readonly ad: VastAd,
    private readonly player: AdVideoPlayer,
  ) {
    const creative = ad.getLinearCreative();
    for (const url of ad.getImpressionUrlsOfChain()) this.events.addTrackingUrl('impression', url);
    if (!creative) return;
    for (const name of trackedEventNames) this.events.addTrackingEntries(creative.getChainTrackingEntries(name));
  }

  trackAdEvent(type: string, urls = this.events.getTrackingUrls(type)): void {
    if (!this.mayTrack(type)) return;
    this.tracked.add(type);
    sendTrackingPings(urls, this.macros, directActivityMonitor.handleVastEventDirectly(type, this.ad.id));
  }

  /** An ad that was never seen or is over can't be abandoned. */
  private mayTrack(type: string): boolean {
    const { tracked } = this;
    if (tracked.has(type) && !repeatableEvents.includes(type)) return false;
    return type !== 'abandon' || (tracked.has('impression') && !tracked.has('complete') && !tracked.has('skip'));
  }

  /** Whatever has become due goes out together. */
  trackProgress(time: number, duration: number): void {
    this.progress ??= this.events.sortProgressEvents(duration);
    const due = this.progress.filter(({ seconds }) => seconds <= time);
    this.progress.splice(0, due.length);
    if (due.length > 0)
      this.trackAdEvent(
        'progress',
        due.map(({ url }) => url),
      );
  }
}
