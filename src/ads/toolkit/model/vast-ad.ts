import { flatMap } from '../../../base/values/flat-map';
import { getAdsSdkFlags } from '../core/settings';
import type { AdVideoMetadata } from '../managers/video/ad-video-metadata';
import type { AdList } from '../requests/ad-list';
import type { AdCard } from './ad-cards';
import { getAdFormat } from './ad-format';
import {
  type AdSystemGroup,
  getAdSystemChain,
  isAdSystemIn,
  isLargeContextualNonLinear,
  normalizeAdSystem,
  UNKNOWN_AD_SYSTEM,
} from './ad-systems';
import type { AdsRequest } from './ads-request';
import type { ChannelInfo } from './channel-info';
import type { CompanionEntry, CompanionGroup } from './companion-entry';
import { prepareCompanions } from './companions';
import { type Creative, LinearCreative } from './creatives';
import { CompanionCreative, type Size } from './resource-creatives';
import { getSkipOffset } from './skippability';
import { getOffsetSeconds } from './time-offset';
import type { VastExtensions } from './vast-extensions';

/** An ad's place in its break. */
export interface AdPodInfo {
  totalAds: number;
  /** The ad's number in the break, starting at 1. */
  position: number;
  /** The ad's number among the ads of the same manager. A break may have several managers. */
  positionInList: number;
  /** Number of the break within the video, starting at 1. A break before the video has 0, one after it has -1. */
  podIndex: number;
  /** Start of the break, in seconds. */
  timeOffset: number;
}

/** An ad of at most this many seconds is a bumper. */
const MAX_BUMPER_DURATION = 7;

/** An ad of a VAST response, or a wrapper, which leads to another response and adds tracking addresses to its ads. */
export class VastAd {
  id = '';
  adSystem = '';
  adTitle = '';
  vastVersion = 0;
  /** The position in a series of ads that play together; -1 for a single ad. */
  sequence = -1;
  readonly errorUrls: string[] = [];
  readonly impressionUrls: string[] = [];
  readonly creatives: Creative[] = [];
  extensions: Partial<VastExtensions> = {};
  /** All companions that the ad server has sent. `companionEntries` has those that can be shown. */
  companionGroups: readonly CompanionGroup[] = [];
  companionEntries: readonly CompanionEntry[] = [];

  // Only for wrappers
  vastAdTagUri = '';
  allowMultipleAds = true;
  followAdditionalWrappers = true;

  // Set when the ad list handles the ad
  wrapperParent: VastAd | undefined;
  adsRequest: AdsRequest | undefined;
  /** The list that contains the ad, and maybe replacements for it. */
  adList: AdList | undefined;
  hasFailed = false;
  selectedCreative: Creative | undefined;
  /** Whether the selected creative interrupts the video. Still known when the creative has been released. */
  private selectedLinearity: boolean | undefined;
  /** Size of the selected overlay. */
  nonLinearSize: Size = { width: 0, height: 0 };
  adCards: readonly AdCard[] = [];
  endcapCards: readonly AdCard[] = [];
  endcapCompanion: CompanionEntry | undefined;
  /** Description of a companion, for pages that draw it by themselves. */
  playerRenderer: Readonly<Record<string, unknown>> | undefined;
  /** When the ad was requested, in ms since 1970. */
  requestTime = 0;
  readonly createdAt = Date.now();
  /** Differs for each ad, even if several have the same `id`. */
  readonly instanceId = String(Math.floor(Math.random() * 1e9));

  // Set when the ad plays
  readonly podInfo: AdPodInfo = { totalAds: 1, position: 1, positionInList: 1, podIndex: 0, timeOffset: 0 };
  /** The type of the break, if the schedule names it. If not, the type follows from the ad's position. */
  breakTypeOverride: number | undefined;
  /** Id of the service's video, if the ad's file is one. */
  serviceVideoId: string | undefined;
  /** Data of the service's video that is the ad's file, from the service's API. */
  videoMetadata: AdVideoMetadata | undefined;
  channelInfo: ChannelInfo | undefined;
  /** True for an overlay whose content is shown beside the player instead. */
  isShownElsewhere = false;
  /** False for bumpers, short clips that announce ads: only the announced ads have companions. */
  companionsAllowed = true;
  /** Whether the ad interrupts the video, as reported by a creative that is a program. */
  reportedLinearity: boolean | undefined;

  isWrapper(): boolean {
    return this.vastAdTagUri !== '';
  }

  /** Some ads name another response, whose ads replace them. Returns the address of this response. */
  getVast2TrackingUrl(): string | undefined {
    return this.extensions.Adlume?.trackingEvents.getTrackingUrls('vast2tracking')[0];
  }

  /** Returns the wrappers of the ad, innermost first. */
  getWrappers(): VastAd[] {
    const wrappers: VastAd[] = [];
    for (let ad = this.wrapperParent; ad; ad = ad.wrapperParent) wrappers.push(ad);
    return wrappers;
  }

  /** Returns the wrappers and the ad itself, outermost wrapper first. */
  getChain(): VastAd[] {
    return [this, ...this.getWrappers()].reverse();
  }

  /**
   * Returns an extension of the ad. With `lookInWrappers`, also searches the wrappers: the outermost one with this
   * extension counts.
   */
  getExtension<Type extends keyof VastExtensions>(
    type: Type,
    lookInWrappers = false,
  ): VastExtensions[Type] | undefined {
    const ads = lookInWrappers ? this.getChain() : [this];
    return ads.map(({ extensions }) => extensions[type]).find(Boolean);
  }

  /** Returns the addresses for an event that are in the ad's extensions. */
  getAllExtensionTrackingUrls(eventName: string): string[] {
    const extensions = Object.values(this.extensions);
    return flatMap(extensions, ({ trackingEvents }) => trackingEvents.getTrackingUrls(eventName));
  }

  /** Id of the request to the ad network that returned this ad. */
  getViralQueryId(): string | undefined {
    return this.getExtension('viral', true)?.queryId;
  }

  getMetricsEventId(): string | undefined {
    const ids = this.getChain().map(({ extensions }) => extensions.metrics?.frontEndEventId);
    return ids.find(Boolean);
  }

  // How the ad is shown

  /** Whether the ad interrupts the video. Before a creative is selected, this is derived from all creatives. */
  isLinear(): boolean {
    const known = this.reportedLinearity ?? this.selectedLinearity;
    if (known !== undefined) return known;
    const isOverlay = this.isContextualNetworkAd() && this.creatives.some((one) => one instanceof CompanionCreative);
    return !isOverlay && this.getLinearCreative() !== undefined;
  }

  /** Returns the linear creative with the lowest sequence number. */
  getLinearCreative(): LinearCreative | undefined {
    const creatives = this.creatives.filter((creative) => creative instanceof LinearCreative);
    return creatives.sort((a, b) => a.sequence - b.sequence)[0];
  }

  /** Returns the creative with the video files, if the contextual network has put it into the wrapper of this ad. */
  getRedirectedCreative(): LinearCreative | undefined {
    const creative = this.wrapperParent?.getVast2TrackingUrl() ? this.wrapperParent.creatives[0] : undefined;
    return creative instanceof LinearCreative ? creative : undefined;
  }

  /** Selects the creative that is shown, and the matching creative of each wrapper. */
  setSelectedCreative(creative: Creative | undefined): void {
    this.selectedCreative = creative;
    const { width, height } = creative instanceof CompanionCreative ? creative : { width: 0, height: 0 };
    this.nonLinearSize = { width, height };
    if (creative) this.selectedLinearity = creative instanceof LinearCreative || isLargeContextualNonLinear(this);
    const { wrapperParent } = this;
    if (creative && wrapperParent) wrapperParent.setSelectedCreative(creative.findMatchingCreative(wrapperParent));
  }

  /** In seconds; -1 if no creative is selected. */
  getDuration(): number {
    return this.selectedCreative?.duration ?? -1;
  }

  isBumper(): boolean {
    const duration = this.getDuration();
    return duration > 0 && duration <= MAX_BUMPER_DURATION;
  }

  /** Returns the size of an overlay. For a video, returns 0, because videos fill the player. */
  getSize(): Size {
    return this.isLinear() ? { width: 0, height: 0 } : this.nonLinearSize;
  }

  getMediaUrl(): string | undefined {
    return this.selectedCreative?.getMediaUrl() || undefined;
  }

  getClickThroughUrl(): string | undefined {
    return this.selectedCreative?.clickThroughUrl;
  }

  getContentMimeType(): string {
    const creative = this.selectedCreative;
    if (this.getJavaScriptVpaidUrl()) return 'application/javascript';
    if (this.getFlashVpaidUrl()) return 'application/x-shockwave-flash';
    if (creative instanceof LinearCreative) return creative.selectedMediaFile?.mimeType ?? '';
    return (creative instanceof CompanionCreative && creative.creativeType) || '';
  }

  /** Returns the parameters of all creatives. If a name occurs twice, the last one counts. */
  getMergedAdParameters(): Record<string, string> {
    return Object.assign({}, ...this.creatives.map(({ adParameters }) => adParameters));
  }

  isSkippable(): boolean {
    return getSkipOffset(this) !== undefined;
  }

  /** Returns the seconds after which the ad can be skipped, or NaN if it can't. */
  getSkipOffsetSeconds(duration: number): number {
    const offset = getSkipOffset(this);
    return offset ? getOffsetSeconds(offset, duration) : Number.NaN;
  }

  /** Whether the ad can be skipped and its file is a video of the service. */
  isSkippableInstreamAd(): boolean {
    const isOwnVideo = this.isContextualNetworkAd() && this.hasAdSystemAndRequest() && Boolean(this.serviceVideoId);
    return isOwnVideo && !this.isBumper() && this.getSkipOffsetSeconds(this.getDuration()) > 0;
  }

  getJavaScriptVpaidUrl(): string | undefined {
    return this.selectedCreative?.getJavaScriptVpaidUrl();
  }

  getFlashVpaidUrl(): string | undefined {
    return this.selectedCreative?.getFlashVpaidUrl();
  }

  // Companions

  setCompanionGroups(groups: readonly CompanionGroup[]): void {
    this.companionGroups = groups;
    this.companionEntries = flatMap(groups, ({ entries }) => entries);
    prepareCompanions(this);
  }

  /** Returns the ad's groups of companions, then those of its wrappers, unless `ownOnly` is set. */
  getCompanionGroups(ownOnly = false): CompanionGroup[] {
    return flatMap([this, ...(ownOnly ? [] : this.getWrappers())], ({ companionGroups }) => companionGroups);
  }

  getCompanionEntries(): CompanionEntry[] {
    return flatMap([this, ...this.getWrappers()], ({ companionEntries }) => companionEntries);
  }

  // Ad systems

  isInAdSystemGroup(...groups: AdSystemGroup[]): boolean {
    return isAdSystemIn(normalizeAdSystem(this.adSystem), ...groups);
  }

  isContextualNetworkAd(): boolean {
    return this.isInAdSystemGroup('contextual') || normalizeAdSystem(this.adSystem) === 'ADLUME-VIRAL';
  }

  isRondelChain(): boolean {
    return this.getChain().some((ad) => ad.isInAdSystemGroup('rondel'));
  }

  isInnermostKnownAdSystemIn(...groups: AdSystemGroup[]): boolean {
    const known = getAdSystemChain(this).filter((name) => name !== UNKNOWN_AD_SYSTEM);
    return known.length > 0 && isAdSystemIn(known[known.length - 1], ...groups);
  }

  hasAdSystemAndRequest(): boolean {
    return Boolean(this.adSystem && this.adsRequest);
  }

  getAdIdChain(): string[] {
    return this.getToldAds(getAdsSdkFlags().isEnabled(FULL_CHAIN_FLAG)).map(({ id }) => id);
  }

  getAdSystemList(): string[] {
    return this.getToldAds(getAdsSdkFlags().isEnabled(FULL_CHAIN_FLAG)).map(({ adSystem }) => adSystem);
  }

  /** Returns the creative ids of the wrappers, innermost first. */
  getWrapperCreativeIds(): string[] {
    const wrappers = this.getToldAds(false).slice(0, -1).reverse();
    return wrappers.map(({ selectedCreative }) => selectedCreative?.creativeId ?? '');
  }

  /**
   * Returns the ads to name in reports, outermost first. Unless `isFull` is set, leaves out the service's own wrapper
   * and those above it.
   */
  private getToldAds(isFull: boolean): VastAd[] {
    const wrappers = this.getWrappers();
    const end = isFull ? -1 : wrappers.findIndex((wrapper) => wrapper.isInAdSystemGroup('serviceWrapper'));
    return [this, ...(end < 0 ? wrappers : wrappers.slice(0, end))].reverse();
  }

  getErrorUrlsOfChain(): string[] {
    return flatMap(this.getChain(), ({ errorUrls }) => errorUrls);
  }

  getImpressionUrlsOfChain(): string[] {
    return flatMap(this.getChain(), ({ impressionUrls }) => impressionUrls);
  }

  // Values for the service's statistics

  /** Returns 1 for an ad before the video, 2 for one within it, 3 for one after it. */
  getBreakType(): number {
    const { breakTypeOverride, podInfo } = this;
    const pageDelay = this.getPageDelay();
    if (pageDelay === undefined && breakTypeOverride) return breakTypeOverride;
    const place = pageDelay ?? (podInfo.podIndex || (this.adsRequest?.videoStartDelay ?? 0));
    return place === 0 ? 1 : place < 0 ? 3 : 2;
  }

  /** Seconds from the start of the video, 0 for ads that aren't within it. */
  getMidrollPosition(): number {
    const { macroValues = {}, videoStartDelay = 0 } = this.adsRequest ?? {};
    const pageDelay = this.getPageDelay();
    if (pageDelay !== undefined) return Math.max(pageDelay, 0);
    const offset = Math.max(Math.round(this.podInfo.timeOffset || videoStartDelay / 1000), 0);
    const getPosition = macroValues.GET_MIDROLL_POSITION_IN_SEC;
    return offset && typeof getPosition === 'function' ? Math.max(getPosition(offset), 0) : offset;
  }

  /** Returns the start of the ad's break in seconds, or undefined if the page hasn't set it. */
  private getPageDelay(): number | undefined {
    const delay = this.adsRequest?.pageParameters?.video_start_delay;
    return delay === undefined ? undefined : Number(delay);
  }

  /** Returns a code such as "1_2_1" for the ad's family and kind. */
  getAdFormat(): string {
    return getAdFormat(this);
  }
}

const FULL_CHAIN_FLAG = 'report_full_ad_systems_in_zuvio_tracking_pings';
