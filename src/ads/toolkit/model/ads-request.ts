import type { AdsSdkFlags } from '../core/settings';

/** Answers the identifier at once or later, or an error. */
export type IdentifierSource = () => string | Error | PromiseLike<string>;

/** What to ask for, and what ad servers may learn of the player and its video. */
export class AdsRequest {
  adTagUrl = '';
  /** An answer that is there already: nothing is fetched. */
  adsResponse: string | XMLDocument | undefined;
  sdkFlags: AdsSdkFlags | undefined;
  /** Where the ad interrupts the video, in ms: 0 before it, -1 after it. */
  videoStartDelay = 0;
  linearSlotWidth = 0;
  linearSlotHeight = 0;
  nonLinearSlotWidth = 0;
  nonLinearSlotHeight = 0;
  /** Overlays may cover the whole slot. */
  nonLinearFullSlot = false;
  language: string | undefined;
  /** Milliseconds since the viewer did something. */
  lastActivity: number | undefined;
  childDirected = false;
  /** By the name of the macro. A function is asked each time. */
  macroValues: Readonly<Record<string, unknown>> = {};
  /** Only for the service's own list of breaks. */
  midrollHeaders: Readonly<Record<string, string>> | undefined;
  /** Some hosts take the parameters in the request's body. */
  usePost = false;
  /** Whether the viewer has started the video: "auto" or "click". */
  playActivation = 'unknown';
  /** Of the program around the toolkit. */
  versionName: string | undefined;
  versionDetail: string | undefined;

  // Advertising identifiers, asked for only when the ad tag has a place for them
  wafrelIdSource: IdentifierSource | undefined;
  ketraIdSource: IdentifierSource | undefined;

  // The video and its page
  contentDuration: number | undefined;
  contentKeywords: readonly string[] | undefined;
  contentTitle: string | undefined;
  pageParameters: Readonly<Record<string, unknown>> | undefined;
  location: string | undefined;
  referrer: string | undefined;

  /** Tells requests for the same place of a page. */
  fingerprint: string | undefined;
  adContainerElement: Element | undefined;

  // Ads that fit the content, for tags of other servers that may show them as well
  contextualAdTypes: string | undefined;
  contextualExperimentIds: string | undefined;
  /** A creative whose own code decides what it shows is better than none. */
  ormetRmFallback = false;

  /** The experiments of the contextual network concern only the request that names them. */
  clone(): AdsRequest {
    const { contentKeywords, macroValues, pageParameters, playActivation } = this;
    return Object.assign(new AdsRequest(), this, {
      macroValues: { ...macroValues },
      pageParameters: pageParameters && { ...pageParameters },
      contentKeywords: contentKeywords && [...contentKeywords],
      playActivation: ['auto', 'click'].includes(playActivation) ? playActivation : 'unknown',
      contextualExperimentIds: undefined,
    });
  }

  /** The same request to another server. */
  cloneForTag(adTagUrl: string): AdsRequest {
    return Object.assign(this.clone(), { adTagUrl, adsResponse: undefined });
  }
}
