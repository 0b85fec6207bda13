import type { AdsSdkFlags } from '../core/settings';

/** What to ask for, and what ad servers may learn of the player and its video. */
export class AdsRequest {
  adTagUrl = '';
  /** An answer that is there already: nothing is fetched. */
  adsResponse: string | undefined;
  sdkFlags: AdsSdkFlags | undefined;
  /** Where the ad interrupts the video, in ms: 0 before it, -1 after it. */
  videoStartDelay = 0;
  linearSlotWidth = 0;
  linearSlotHeight = 0;
  nonLinearSlotWidth = 0;
  nonLinearSlotHeight = 0;
  language: string | undefined;
  lastActivity: number | undefined;
  childDirected = false;
  /** By the name of the macro. A function is asked each time. */
  macroValues: Readonly<Record<string, unknown>> = {};
  /** Only for the service's own list of breaks. */
  midrollHeaders: Readonly<Record<string, string>> | undefined;

  /** The same request to the server that a wrapper names. */
  cloneForTag(adTagUrl: string): AdsRequest {
    return Object.assign(new AdsRequest(), this, { adTagUrl, adsResponse: undefined });
  }
}
