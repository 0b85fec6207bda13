import { getFlagIgnoreCase } from '../../boolean-flags';
import { getAdsSdkFlags } from '../core/settings';
import type { AdCard } from './ad-cards';
import { type AdSystemGroup, isAdSystemIn, normalizeAdSystem, UNKNOWN_AD_SYSTEM } from './ad-systems';
import type { AdsRequest } from './ads-request';
import type { CompanionEntry } from './companion-entry';
import { type Creative, LinearCreative } from './creatives';
import { getOffsetSeconds, type TimeOffset } from './time-offset';
import type { VastExtensions } from './vast-extensions';

const DEFAULT_SKIP_OFFSET: TimeOffset = { value: 5, isPercent: false };

/** The first match tells from which family an ad comes. */
const familyCodes: readonly (readonly [code: number, test: (ad: VastAd) => boolean])[] = [
  [4, (ad) => [ad, ...ad.getWrappers()].some((other) => other.isInAdSystemGroup('rondel'))],
  [14, (ad) => ad.isInAdSystemGroup('shopping')],
  [17, (ad) => ad.isInnermostKnownAdSystemIn('viralReserve')],
  [15, (ad) => ad.isInnermostKnownAdSystemIn('viral')],
  [1, (ad) => ad.isInAdSystemGroup('legacyAdServer', 'publisherAdServer')],
  [2, (ad) => ad.isInnermostKnownAdSystemIn('contextual', 'survey')],
];

/** An ad of a VAST answer, or a wrapper: the address of another answer, with more listeners for the ads in it. */
export class VastAd {
  id = '';
  adSystem = '';
  adTitle = '';
  vastVersion = 0;
  /** Its place in a row of ads that belong together; -1 for an ad that stands alone. */
  sequence = -1;
  readonly errorUrls: string[] = [];
  readonly impressionUrls: string[] = [];
  readonly creatives: Creative[] = [];
  readonly extensions: Partial<VastExtensions> = {};
  /** In the groups in which they came. */
  companionGroups: CompanionEntry[][] = [];
  companionEntries: CompanionEntry[] = [];

  // Of a wrapper
  vastAdTagUri = '';
  allowMultipleAds = true;
  followAdditionalWrappers = true;

  // Known once it has come through its list
  wrapperParent: VastAd | undefined;
  adsRequest: AdsRequest | undefined;
  selectedCreative: LinearCreative | undefined;
  adCards: readonly AdCard[] = [];
  endcapCards: readonly AdCard[] = [];
  endcapCompanion: CompanionEntry | undefined;
  /** When it was asked for, in ms. */
  requestTime = 0;
  readonly createdAt = Date.now();

  isWrapper(): boolean {
    return this.vastAdTagUri !== '';
  }

  /** The innermost first. */
  getWrappers(): VastAd[] {
    const wrappers: VastAd[] = [];
    for (let ad = this.wrapperParent; ad; ad = ad.wrapperParent) wrappers.push(ad);
    return wrappers;
  }

  // How it is shown

  isLinear(): boolean {
    return this.getLinearCreative() !== undefined;
  }

  /** The first by sequence. */
  getLinearCreative(): LinearCreative | undefined {
    const creatives = this.creatives.filter((creative) => creative instanceof LinearCreative);
    return creatives.sort((a, b) => a.sequence - b.sequence)[0];
  }

  /** Wrappers hear of it through their counterpart of the same creative. */
  setSelectedCreative(creative: LinearCreative | undefined): void {
    this.selectedCreative = creative;
    const { wrapperParent } = this;
    if (creative && wrapperParent) wrapperParent.setSelectedCreative(creative.findMatchingCreative(wrapperParent));
  }

  /** In seconds, -1 while nothing is chosen. */
  getDuration(): number {
    return this.selectedCreative?.duration ?? -1;
  }

  getClickThroughUrl(): string | undefined {
    return this.selectedCreative?.clickThroughUrl;
  }

  isSkippable(): boolean {
    return this.getSkipOffset() !== undefined;
  }

  /** Not a number for an ad that must be seen whole. */
  getSkipOffsetSeconds(duration: number): number {
    const offset = this.getSkipOffset();
    return offset ? getOffsetSeconds(offset, duration) : Number.NaN;
  }

  /** Who wants to hear of skips allows them. The service decides when, unless it leaves that to the ad. */
  private getSkipOffset(): TimeOffset | undefined {
    const flags = getAdsSdkFlags();
    const { skipOffset, trackingEvents } = this.selectedCreative ?? {};
    if (skipOffset || trackingEvents?.getTrackingEntries('skip').length) {
      const isOffsetKept = skipOffset && flags.isEnabled('enable_skip_button_offset_mutation');
      return isOffsetKept ? skipOffset : DEFAULT_SKIP_OFFSET;
    }
    return flags.isEnabled('vak_check_wrapper_skippability') ? this.wrapperParent?.getSkipOffset() : undefined;
  }

  // Where it comes from

  isInAdSystemGroup(...groups: AdSystemGroup[]): boolean {
    return isAdSystemIn(normalizeAdSystem(this.adSystem), ...groups);
  }

  isInnermostKnownAdSystemIn(...groups: AdSystemGroup[]): boolean {
    const known = this.getAdSystemChain().filter((name) => name !== UNKNOWN_AD_SYSTEM);
    return known.length > 0 && isAdSystemIn(known[known.length - 1], ...groups);
  }

  /** The outermost first. The service's own wrapper at the top counts only while nothing is below it. */
  private getAdSystemChain(): string[] {
    const own = normalizeAdSystem(this.adSystem);
    if (!this.wrapperParent) return [own];
    const chain = [...this.wrapperParent.getAdSystemChain(), own];
    return isAdSystemIn(chain[0], 'serviceWrapper') ? chain.slice(1) : chain;
  }

  hasAdSystemAndRequest(): boolean {
    return Boolean(this.adSystem && this.adsRequest);
  }

  /** What lies above the service's own wrapper is nobody's business. */
  private getToldAds(): VastAd[] {
    const wrappers = this.getWrappers();
    const isFull = getAdsSdkFlags().isEnabled('report_full_ad_systems_in_zuvio_tracking_pings');
    const end = isFull ? -1 : wrappers.findIndex((wrapper) => wrapper.isInAdSystemGroup('serviceWrapper'));
    return [this, ...(end < 0 ? wrappers : wrappers.slice(0, end))].reverse();
  }

  getAdIdChain(): string[] {
    return this.getToldAds().map(({ id }) => id);
  }

  getAdSystemList(): string[] {
    return this.getToldAds().map(({ adSystem }) => adSystem);
  }

  getErrorUrlsOfChain(): string[] {
    return this.getChain().flatMap(({ errorUrls }) => errorUrls);
  }

  getImpressionUrlsOfChain(): string[] {
    return this.getChain().flatMap(({ impressionUrls }) => impressionUrls);
  }

  /** The outermost first. */
  getChain(): VastAd[] {
    return [this, ...this.getWrappers()].reverse();
  }

  // What the service's statistics call it

  /** 1 before the video, 2 within it, 3 after it. */
  getBreakType(): number {
    const delay = this.adsRequest?.videoStartDelay ?? 0;
    return delay === 0 ? 1 : delay < 0 ? 3 : 2;
  }

  /** Such as "1_2_1": its family and its kind. */
  getAdFormat(): string {
    const family = familyCodes.find(([, test]) => test(this))?.[0] ?? 0;
    return `${family}_${this.getAdKind()}`;
  }

  private getAdKind(): string {
    const parameters = this.selectedCreative?.adParameters ?? {};
    if (this.isInAdSystemGroup('shopping')) return '14';
    if (['hideMaster', 'blockAllAds'].some((name) => getFlagIgnoreCase(parameters, name))) return '3';
    if (!this.isLinear()) return '1';
    if (!this.isSkippable()) return '2';
    return this.hasAdSystemAndRequest() ? '2_1' : '2_2';
  }
}
