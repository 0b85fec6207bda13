import { getFlagIgnoreCase } from '../../boolean-flags';
import { trackedEventNames } from '../core/ad-events';
import { adsSdkSettings } from '../core/settings';
import { setVendorViewabilityMacro } from '../model/ad-macros';
import { type Creative, LinearCreative } from '../model/creatives';
import { TrackingEvents, type TrackingUrl } from '../model/tracking-events';
import type { VastAd } from '../model/vast-ad';
import type { VastExtension } from '../model/vast-extensions';
import { getActivityMonitor } from '../tracking/activity-monitor';
import { getDirectActivityMonitor, type ViewabilityReport } from '../tracking/direct-monitor';
import { type MacroValues, sendTrackingPing } from '../tracking/tracking-urls';

/** What may happen to an ad again and again. */
const repeatableEvents = [
  'progress',
  'click',
  'mute',
  'unmute',
  'rewind',
  'fullscreen',
  'exitfullscreen',
  'expand',
  'collapse',
];

/** What measurement companies fill into their own addresses. */
const vendorMacros: readonly (readonly [macro: string, field: keyof ViewabilityReport])[] = [
  ['MOAT_INIT', 'moatInit'],
  ['MOAT_VIEWABILITY', 'moatViewability'],
  ['IAS_VIEWABILITY', 'integralAdsViewability'],
  ['DV_VIEWABILITY', 'doubleVerifyViewability'],
  ['NORBIX_VIEWABILITY', 'norbixViewability'],
];

/** Tells the servers of one ad, and those of its wrappers, what happens to it. */
export class AdEventTracker {
  /** Names the ad to whoever measures it. */
  adInstanceId = '';
  macros: MacroValues = {};
  readonly trackingEvents = new TrackingEvents();
  /** Of each event, what the measurement has said by itself. It counts when an answer doesn't come in time. */
  readonly viewabilityByEvent = new Map<string, string>();
  private readonly impressionUrls: string[] = [];
  private isImpressionSent = false;
  private readonly pingedEvents = new Set<string>();
  /** Their receivers must not learn of the page. */
  private readonly privateEvents = new Set<string | null>();
  /** What isn't due yet. Known with the ad's duration. */
  private progress: { url: string; seconds: number }[] | undefined;

  // What is to be called

  /** Of a linear ad with everything that belongs to it. */
  trackAd(ad: VastAd, creative: Creative | undefined, macros: MacroValues): void {
    this.adInstanceId = ad.instanceId;
    this.macros = macros;
    this.addImpressionUrls(ad);
    if (creative) {
      this.addCreativeTracking(creative, trackedEventNames);
      this.addCustomClickTracking(creative);
    }
    this.handleChainExtensions(ad);
  }

  addImpressionUrls(ad: VastAd): void {
    const urls = getFlagIgnoreCase(ad.selectedCreative?.adParameters ?? {}, 'rm')
      ? ad.impressionUrls
      : ad.getImpressionUrlsOfChain();
    this.impressionUrls.push(...urls.filter((url, i) => urls.indexOf(url) === i && !this.impressionUrls.includes(url)));
  }

  addCreativeTracking(creative: Creative, eventNames: readonly string[]): void {
    for (const name of eventNames) this.addTrackingEntries(creative.getChainTrackingEntries(name));
  }

  /** Clicks on parts of an ad count under the names that its server has given them. */
  addCustomClickTracking(creative: Creative): void {
    if (!(creative instanceof LinearCreative)) return;
    creative.getCustomClicksOfChain().forEach((urls, id) => {
      for (const url of urls) this.trackingEvents.addTrackingUrl(id, url);
    });
  }

  /** The ad's own come first. */
  handleChainExtensions(ad: VastAd): void {
    for (const { extensions } of [ad, ...ad.getWrappers()]) {
      for (const extension of Object.values(extensions)) this.addExtensionTracking(extension);
    }
  }

  private addExtensionTracking(extension: VastExtension): void {
    for (const name of trackedEventNames) {
      this.addTrackingEntries(extension.trackingEvents.getTrackingEntries(name));
    }
    this.addFrameEvents(extension.checkedEventIds);
  }

  addTrackingEntries(entries: readonly TrackingUrl[]): void {
    this.trackingEvents.addTrackingEntries(entries);
  }

  addFrameEvents(eventNames: readonly (string | null)[]): void {
    for (const name of eventNames) this.privateEvents.add(name);
  }

  // What has happened

  trackEvent(type: string): void {
    this.trackAdEvent(type);
  }

  /** Outside the player, the measurement may take a moment to answer. */
  private trackAdEvent(type: string, urls: readonly string[] = this.trackingEvents.getTrackingUrls(type)): void {
    if (adsSdkSettings.embeddedInPlayer) {
      this.sendTrackedEvent(type, urls, getDirectActivityMonitor().handleVastEventDirectly(type, this.adInstanceId));
    } else {
      getActivityMonitor().reportVastEvent(type, this.adInstanceId, (report) =>
        this.sendTrackedEvent(type, urls, report),
      );
    }
  }

  private sendTrackedEvent(type: string, urls: readonly string[], report: ViewabilityReport): void {
    const viewability = report.viewability === 'timeout' ? this.viewabilityByEvent.get(type) : undefined;
    const completed = viewability ? { ...report, viewability } : report;
    if (type === 'impression' && !this.isImpressionSent && this.impressionUrls.length > 0) {
      this.isImpressionSent = true;
      this.send(type, this.impressionUrls, completed);
    }
    if (urls.length === 0 || !this.mayPingTrackingEvent(type)) return;
    this.pingedEvents.add(type);
    this.send(type, urls, completed);
  }

  /** An ad that was never seen or is over can't be abandoned, and one that was skipped not be completed. */
  private mayPingTrackingEvent(type: string): boolean {
    if (repeatableEvents.includes(type)) return true;
    if (this.pingedEvents.has(type)) return false;
    const isSkipped = this.pingedEvents.has('skip');
    if (type === 'abandon') {
      const isSeen = this.isImpressionSent || this.pingedEvents.has('impression');
      return isSeen && !isSkipped && !this.pingedEvents.has('instreamAdComplete');
    }
    return !isSkipped || (type !== 'complete' && type !== 'instreamAdComplete');
  }

  private send(type: string, urls: readonly string[], viewability: ViewabilityReport): void {
    const pageSignals = adsSdkSettings.embeddedInPlayer ? undefined : getActivityMonitor().pageSignals;
    const isPrivate = adsSdkSettings.hideReferrerForVendorPings && this.privateEvents.has(type);
    for (const url of urls) {
      sendTrackingPing(url, this.buildMacros(url, viewability), { viewability, pageSignals, isPrivate });
    }
  }

  /** Each measurement company gets only its own report. */
  private buildMacros(url: string, report: ViewabilityReport): MacroValues {
    const macros: Record<string, unknown> = { ...this.macros, VIEWABILITY: report.viewability ?? 'na' };
    for (const [macro, field] of vendorMacros) setVendorViewabilityMacro(macros, url, macro, report[field]);
    return macros;
  }

  /** Whatever has become due goes out together. */
  trackProgress(time: number, duration: number): void {
    if (this.pingedEvents.has('skip')) return;
    this.progress ??= this.trackingEvents.sortProgressEvents(duration);
    const due = this.progress.filter(({ seconds }) => seconds <= time);
    this.progress.splice(0, due.length);
    if (due.length > 0) {
      const urls = due.map(({ url }) => url);
      this.trackAdEvent('progress', urls);
    }
  }
}
