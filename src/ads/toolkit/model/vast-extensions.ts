import { adNetworkHelpUrl } from '../../../base/page/help-pages';
import type { AdCardSet } from './ad-cards';
import type { TimeOffset } from './time-offset';
import { TrackingEvents } from './tracking-events';

/** Additional data of an ad server, which isn't part of VAST. Each kind may have tracking addresses. */
export class VastExtension {
  constructor(
    readonly trackingEvents = new TrackingEvents(),
    /** Events whose tracking requests must not reveal the page's address. */
    readonly checkedEventIds: readonly (string | null)[] = [],
  ) {}
}

/** Creates an extension with the fields of its kind. */
export function createExtension<Fields extends object>(
  fields: Fields,
  trackingEvents?: TrackingEvents,
  checkedEventIds?: readonly (string | null)[],
): VastExtension & Fields {
  return Object.assign(new VastExtension(trackingEvents, checkedEventIds), fields);
}

/** Whether and when the ad can be skipped. Overrides what the ad's video says about this. */
export interface SkippabilityExtension extends VastExtension {
  readonly kind: 'skippable' | 'nonskippable';
  readonly offset?: TimeOffset;
}

export interface SkippableAdTypeExtension extends VastExtension {
  /** If the type is "Pravelin" or "Generic", the ad can be skipped. */
  readonly skippableAdType?: string;
}

/** How the ad network wants its ads to be shown. */
export class ContextualAdUiSettings {
  attributionText: string | undefined;
  attributionUrl = adNetworkHelpUrl;
  signals = 0;
  displaySeconds = 15;
  skipAfterSeconds = 5;
  thirdCount = 3;
  isAudioMutedOnStart = false;
}

export interface ContextualAdExtension extends VastExtension {
  readonly attributionText?: string;
  readonly attributionUrl?: string;
  readonly conversionUrl?: string;
  readonly visibleUrl?: string;
  readonly uiSettings: ContextualAdUiSettings;
  readonly showsAnnotations: boolean;
  readonly isPharma: boolean;
}

export interface TextAdExtension extends VastExtension {
  readonly line1: string;
  readonly line2: string;
  readonly line3: string;
  readonly imageUrl: string;
  readonly imageWidth: number;
  readonly imageHeight: number;
}

/** The cards of an ad. `adCardSet` is missing if the extension only has tracking addresses. */
export interface InfoCardsExtension extends VastExtension {
  readonly xml: string;
  readonly adCardSet?: AdCardSet;
}

/** The ad to which a wrapper leads, if it is part of the same response. */
export interface LocalRedirectExtension extends VastExtension {
  readonly inlineAd?: XMLDocument | string;
  readonly adTagUri: string;
}

export interface AdFormatExtension extends VastExtension {
  readonly adSystem: string;
  readonly adType: string;
  readonly instreamType: string;
}

export interface MuteAdInfo extends VastExtension {
  readonly goneText?: string;
  readonly questionText?: string;
  readonly undoText?: string;
  readonly hoverText?: string;
  readonly surveyOptions: readonly { label: string; url: string }[];
}

export interface WhyThisAdInfo extends VastExtension {
  readonly menuText: string;
  readonly gotItText: string;
  readonly targetingReasonHeader: string;
  readonly targetingReasons: readonly string[];
  /** The texts before the link, of the link, and after it. */
  readonly genericMessageParts?: readonly [left: string, hypertext: string, right: string];
  readonly controlText?: string;
  readonly learnMoreText?: string;
}

/** All kinds of extensions, by the names under which an ad stores them. */
export interface VastExtensions {
  programmatic: VastExtension & { readonly dealId: string };
  geo: VastExtension;
  /** `sequence`: the ad's number in a series of ads that play together, -1 when missing. */
  pod: VastExtension & { readonly sequence: number };
  /** `fallbackIndex`: the ad's number in a series of ads that replace each other, -1 when missing. */
  waterfall: VastExtension & { readonly fallbackIndex: number };
  brenta: SkippableAdTypeExtension;
  ULMAR: SkippableAdTypeExtension;
  Adlume: ContextualAdExtension;
  TextAd: TextAdExtension;
  TemplateAd: VastExtension;
  InfoCards: InfoCardsExtension;
  InfoCardsTracking: InfoCardsExtension;
  LocalRedirect: LocalRedirectExtension;
  viral: VastExtension & { readonly queryId?: string };
  metrics: VastExtension & { readonly frontEndEventId?: string };
  adquix: SkippabilityExtension;
  why_this_ad: WhyThisAdInfo;
  mute: MuteAdInfo;
  survey: VastExtension;
  AdFormat: AdFormatExtension;
  generic: VastExtension;
}
