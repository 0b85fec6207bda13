import { MAX_EVENT_PINGS } from '../../../base/values/list-limits';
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

/** Events that are reported each time they occur. All others are reported once per ad. */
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

/** Macros that measurement companies use in their tracking addresses, and the reports that fill them. */
const vendorMacros: readonly (readonly [macro: string, field: keyof ViewabilityReport])[] = [
  ['MOAT_INIT', 'moatInit'],
  ['MOAT_VIEWABILITY', 'moatViewability'],
  ['IAS_VIEWABILITY', 'integralAdsViewability'],
  ['DV_VIEWABILITY', 'doubleVerifyViewability'],
  ['NORBIX_VIEWABILITY', 'norbixViewability'],
];

/** Reports the events of one ad to its servers and to those of its wrappers. */
export class AdEventTracker {
  /** Identifies the ad to the code that measures how much of it is seen. */
  adInstanceId = '';
  macros: MacroValues = {};
  readonly trackingEvents = new TrackingEvents();
  /** How much of the ad was seen, by event. Used if the newest report for an event comes too late. */
  readonly viewabilityByEvent = new Map<string, string>();
  private readonly impressionUrls = new Set<string>();
  private isImpressionSent = false;
  private readonly pingedEvents = new Set<string>();
  /** Events whose tracking requests must not reveal the page's address. */
  private readonly privateEvents = new Set<string | null>();
  /** Addresses still to be called during playback. Undefined until the ad's duration is known. */
  private progress: { url: string; seconds: number }[] | undefined;

  // Addresses to call

  /** Adds the tracking addresses of the ad, its creative and its wrappers. */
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
    for (const url of urls) this.impressionUrls.add(url);
  }

  addCreativeTracking(creative: Creative, eventNames: readonly string[]): void {
    for (const name of eventNames) this.addTrackingEntries(creative.getChainTrackingEntries(name));
  }

  /** Adds the tracking addresses for clicks on single parts of the ad. The ad names these parts by ids. */
  addCustomClickTracking(creative: Creative): void {
    if (!(creative instanceof LinearCreative)) return;
    creative.getCustomClicksOfChain().forEach((urls, id) => {
      for (const url of urls) this.trackingEvents.addTrackingUrl(id, url);
    });
  }

  /** Adds the addresses in the extensions of the ad, then those of its wrappers. */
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

  // Reporting events

  trackEvent(type: string): void {
    this.trackAdEvent(type);
  }

  /**
   * Reports the event, together with how much of the ad was seen. Outside the player, this may take a moment to find
   * out.
   */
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
    if (type === 'impression' && this.impressionUrls.size > 0 && this.claimImpression()) {
      this.send(type, [...this.impressionUrls], completed);
    }
    if (urls.length === 0 || !this.mayPingTrackingEvent(type)) return;
    this.pingedEvents.add(type);
    this.send(type, urls, completed);
  }

  /** Returns true only for the first caller, which then reports the ad's impression. */
  claimImpression(): boolean {
    const isFirst = !this.isImpressionSent;
    this.isImpressionSent = true;
    return isFirst;
  }

  /**
   * Whether the event may be reported. Returns false for most repeated events, for "abandon" before the ad was seen or
   * after its end, and for "complete" after a skip.
   */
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

  /**
   * Calls the addresses. If the ad and its wrappers name the same address, calls it only once. An address with a random
   * number or the time in it differs each time.
   */
  private send(type: string, urls: readonly string[], viewability: ViewabilityReport): void {
    const pageSignals = adsSdkSettings.embeddedInPlayer ? undefined : getActivityMonitor().pageSignals;
    const isPrivate = adsSdkSettings.hideReferrerForVendorPings && this.privateEvents.has(type);
    const details = { viewability, pageSignals, isPrivate, called: new Set<string>() };
    for (const url of urls.slice(0, MAX_EVENT_PINGS)) {
      sendTrackingPing(url, this.buildMacros(url, viewability), details);
    }
  }

  /** Returns the macros for a tracking address. Each measurement company only gets its own report. */
  private buildMacros(url: string, report: ViewabilityReport): MacroValues {
    const macros: Record<string, unknown> = { ...this.macros, VIEWABILITY: report.viewability ?? 'na' };
    for (const [macro, field] of vendorMacros) setVendorViewabilityMacro(macros, url, macro, report[field]);
    return macros;
  }

  /** Calls the tracking addresses whose time in the ad has come. Each is called once. */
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
