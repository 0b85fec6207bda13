import type { AdsSdkFlags } from '../core/settings';

/** Returns an advertising identifier, a promise of it, or an error. */
export type IdentifierSource = () => string | Error | PromiseLike<string>;

/** A request for ads, with everything that ad servers may know about the player and its video. */
export class AdsRequest {
  adTagUrl = '';
  /** A response that is already known. If it is set, nothing is fetched. */
  adsResponse: string | XMLDocument | undefined;
  sdkFlags: AdsSdkFlags | undefined;
  /** Where the ad interrupts the video, in ms: 0 before it, -1 after it. */
  videoStartDelay = 0;
  linearSlotWidth = 0;
  linearSlotHeight = 0;
  nonLinearSlotWidth = 0;
  nonLinearSlotHeight = 0;
  /** Whether an overlay may cover the whole player. */
  nonLinearFullSlot = false;
  language: string | undefined;
  /** Milliseconds since the viewer's last action. */
  lastActivity: number | undefined;
  childDirected = false;
  /** Values by the name of the macro. Functions are called each time a value is needed. */
  macroValues: Readonly<Record<string, unknown>> = {};
  /** Headers with which the toolkit requests the service's own list of ad breaks. */
  midrollHeaders: Readonly<Record<string, string>> | undefined;
  /** Sends the parameters in the request's body, if the server supports that. */
  usePost = false;
  /** How playback was started: "auto", "click" or "unknown". */
  playActivation = 'unknown';
  /** Version of the program in which the toolkit runs. */
  versionName: string | undefined;
  versionDetail: string | undefined;

  // Advertising identifiers, requested only if the ad tag has a macro for them
  wafrelIdSource: IdentifierSource | undefined;
  ketraIdSource: IdentifierSource | undefined;

  // The video and its page
  contentDuration: number | undefined;
  contentKeywords: readonly string[] | undefined;
  contentTitle: string | undefined;
  pageParameters: Readonly<Record<string, unknown>> | undefined;
  location: string | undefined;
  referrer: string | undefined;

  /** An id that all requests from the same place in a page have in common. */
  fingerprint: string | undefined;
  adContainerElement: Element | undefined;

  // The types of ads that an ad server may take from the contextual network, whose ads fit the content
  contextualAdTypes: string | undefined;
  contextualExperimentIds: string | undefined;
  /** Whether an overlay marked "rm" may be selected. Such an overlay only reserves the place for the ad server. */
  ormetRmFallback = false;

  /** Returns a copy without `contextualExperimentIds`, which only apply to a single request. */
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

  /** Returns the same request for another ad tag. */
  cloneForTag(adTagUrl: string): AdsRequest {
    return Object.assign(this.clone(), { adTagUrl, adsResponse: undefined });
  }
}
