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
  /** From 1 on. */
  position: number;
  /** Among the ads of its own manager, which may be one of several. */
  positionInList: number;
  /** 0 before the video, -1 after it, else the number of the break. */
  podIndex: number;
  /** Of the break, in seconds. */
  timeOffset: number;
}

/** At most so many seconds: too short to be skipped. */
const MAX_BUMPER_DURATION = 7;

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
  extensions: Partial<VastExtensions> = {};
  /** As its server has sent them. `setCompanionGroups` takes from them what can be shown. */
  companionGroups: readonly CompanionGroup[] = [];
  companionEntries: readonly CompanionEntry[] = [];

  // Of a wrapper
  vastAdTagUri = '';
  allowMultipleAds = true;
  followAdditionalWrappers = true;

  // Known once it has come through its list
  wrapperParent: VastAd | undefined;
  adsRequest: AdsRequest | undefined;
  /** May have others in its place. */
  adList: AdList | undefined;
  hasFailed = false;
  selectedCreative: Creative | undefined;
  /** Known still when the creative is gone: whoever has stopped the video asks again. */
  private selectedLinearity: boolean | undefined;
  /** Of an overlay that was selected. */
  nonLinearSize: Size = { width: 0, height: 0 };
  adCards: readonly AdCard[] = [];
  endcapCards: readonly AdCard[] = [];
  endcapCompanion: CompanionEntry | undefined;
  /** What the page around the player needs to show a companion by itself. */
  playerRenderer: Readonly<Record<string, unknown>> | undefined;
  /** When it was asked for, in ms. */
  requestTime = 0;
  readonly createdAt = Date.now();
  /** Tells it from other ads, even from those with the same id. */
  readonly instanceId = String(Math.floor(Math.random() * 1e9));

  // Known while it plays
  readonly podInfo: AdPodInfo = { totalAds: 1, position: 1, positionInList: 1, podIndex: 0, timeOffset: 0 };
  /** Replaces what follows from its place. */
  breakTypeOverride: number | undefined;
  /** The service's video that is its file. */
  serviceVideoId: string | undefined;
  /** What the service knows of that video and of its channel. */
  videoMetadata: AdVideoMetadata | undefined;
  channelInfo: ChannelInfo | undefined;
  /** An overlay that only stands for what is shown beside the player. */
  isShownElsewhere = false;
  /** Not those of a bumper that only announces other ads. */
  companionsAllowed = true;
  /** A creative with a program of its own may decide whether it interrupts the video. */
  reportedLinearity: boolean | undefined;

  isWrapper(): boolean {
    return this.vastAdTagUri !== '';
  }

  /** Leads to another answer as well, without being a wrapper. */
  getVast2TrackingUrl(): string | undefined {
    return this.extensions.Adlume?.trackingEvents.getTrackingUrls('vast2tracking')[0];
  }

  /** The innermost first. */
  getWrappers(): VastAd[] {
    const wrappers: VastAd[] = [];
    for (let ad = this.wrapperParent; ad; ad = ad.wrapperParent) wrappers.push(ad);
    return wrappers;
  }

  /** The outermost first. */
  getChain(): VastAd[] {
    return [this, ...this.getWrappers()].reverse();
  }

  /** Among wrappers, the outermost has the last word. */
  getExtension<Type extends keyof VastExtensions>(
    type: Type,
    lookInWrappers = false,
  ): VastExtensions[Type] | undefined {
    const ads = lookInWrappers ? this.getChain() : [this];
    return ads.map(({ extensions }) => extensions[type]).find(Boolean);
  }

  /** Who wants to hear of an event beyond those of the standard. */
  getAllExtensionTrackingUrls(eventName: string): string[] {
    const extensions = Object.values(this.extensions);
    return flatMap(extensions, ({ trackingEvents }) => trackingEvents.getTrackingUrls(eventName));
  }

  /** Names the request of the ad network that has led to the ad. */
  getViralQueryId(): string | undefined {
    return this.getExtension('viral', true)?.queryId;
  }

  getMetricsEventId(): string | undefined {
    const ids = this.getChain().map(({ extensions }) => extensions.metrics?.frontEndEventId);
    return ids.find(Boolean);
  }

  // How it is shown

  /** Until a creative is chosen, the likeliest one counts: the contextual network's overlays come first. */
  isLinear(): boolean {
    const known = this.reportedLinearity ?? this.selectedLinearity;
    if (known !== undefined) return known;
    const isOverlay = this.isContextualNetworkAd() && this.creatives.some((one) => one instanceof CompanionCreative);
    return !isOverlay && this.getLinearCreative() !== undefined;
  }

  /** The first by sequence. */
  getLinearCreative(): LinearCreative | undefined {
    const creatives = this.creatives.filter((creative) => creative instanceof LinearCreative);
    return creatives.sort((a, b) => a.sequence - b.sequence)[0];
  }

  /** The contextual network sends the files with what leads to the ad. */
  getRedirectedCreative(): LinearCreative | undefined {
    const creative = this.wrapperParent?.getVast2TrackingUrl() ? this.wrapperParent.creatives[0] : undefined;
    return creative instanceof LinearCreative ? creative : undefined;
  }

  /** Wrappers hear of it through their counterpart of the same creative. */
  setSelectedCreative(creative: Creative | undefined): void {
    this.selectedCreative = creative;
    const { width, height } = creative instanceof CompanionCreative ? creative : { width: 0, height: 0 };
    this.nonLinearSize = { width, height };
    if (creative) this.selectedLinearity = creative instanceof LinearCreative || isLargeContextualNonLinear(this);
    const { wrapperParent } = this;
    if (creative && wrapperParent) wrapperParent.setSelectedCreative(creative.findMatchingCreative(wrapperParent));
  }

  /** In seconds, -1 while nothing is chosen. */
  getDuration(): number {
    return this.selectedCreative?.duration ?? -1;
  }

  isBumper(): boolean {
    const duration = this.getDuration();
    return duration > 0 && duration <= MAX_BUMPER_DURATION;
  }

  /** Of an overlay; a video takes the whole player. */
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

  /** Those of all creatives; the last one counts. */
  getMergedAdParameters(): Record<string, string> {
    return Object.assign({}, ...this.creatives.map(({ adParameters }) => adParameters));
  }

  isSkippable(): boolean {
    return getSkipOffset(this) !== undefined;
  }

  /** Not a number for an ad that must be seen whole. */
  getSkipOffsetSeconds(duration: number): number {
    const offset = getSkipOffset(this);
    return offset ? getOffsetSeconds(offset, duration) : Number.NaN;
  }

  /** One that the service counts as a video of its own. */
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

  // What is shown beside it

  setCompanionGroups(groups: readonly CompanionGroup[]): void {
    this.companionGroups = groups;
    this.companionEntries = flatMap(groups, ({ entries }) => entries);
    prepareCompanions(this);
  }

  /** The ad's own first, then those of its wrappers. */
  getCompanionGroups(ownOnly = false): CompanionGroup[] {
    return flatMap([this, ...(ownOnly ? [] : this.getWrappers())], ({ companionGroups }) => companionGroups);
  }

  getCompanionEntries(): CompanionEntry[] {
    return flatMap([this, ...this.getWrappers()], ({ companionEntries }) => companionEntries);
  }

  // Where it comes from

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

  /** The innermost wrapper's first. */
  getWrapperCreativeIds(): string[] {
    const wrappers = this.getToldAds(false).slice(0, -1).reverse();
    return wrappers.map(({ selectedCreative }) => selectedCreative?.creativeId ?? '');
  }

  /** The outermost first. What lies above the service's own wrapper is nobody's business. */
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

  // What the service's statistics call it

  /** 1 before the video, 2 within it, 3 after it. */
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

  /** A page may tell by itself where its break is. */
  private getPageDelay(): number | undefined {
    const delay = this.adsRequest?.pageParameters?.video_start_delay;
    return delay === undefined ? undefined : Number(delay);
  }

  /** Such as "1_2_1": its family and its kind. */
  getAdFormat(): string {
    return getAdFormat(this);
  }
}

const FULL_CHAIN_FLAG = 'report_full_ad_systems_in_zuvio_tracking_pings';
