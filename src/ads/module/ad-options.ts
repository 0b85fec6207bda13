/*
 * Answers a page's questions about ads: readAdOption takes a name, finds the function under it in
 * a table and runs it on the ad module. The functions keep no state and work out their answer from
 * the module at the moment of the call. Several fall back to zeros or an empty object while the
 * part they ask is absent.
 */
import { hasOwn } from '../../base/values/own-properties';
import type { AdModule } from './ad-module';
import { PreloadingAdBreakScheduler } from './breaks/preloading-scheduler';

interface AdRenderer {
  readonly playerLegacyDesktopWatchAdsRenderer?: { readonly playerAdParams?: { readonly pla?: unknown } };
}

const noAd = { adFormat: false, adSkipped: false, hasVideoStarted: false, skippable: false };

/** Values that the page can read by name. */
const adOptions: Readonly<Record<string, (module: AdModule, argument: unknown) => unknown>> = {
  addata: ({ adConfig, created }) => (created ? adConfig.describe() : {}),
  adstate: (module) => module.getAdState(),
  breakscount: ({ controller, scheduler }) =>
    controller ? (controller.adsManager?.getCuePoints().length ?? 0) : (scheduler?.breaks.length ?? 0),
  // The defaults come first, so the page gets all four fields even when no break or ad is current.
  displaystate: ({ scheduler }) => ({ ...noAd, ...scheduler?.currentBreak?.ad?.getDisplayState() }),
  getContentVideoData({ contentVideoData, created }) {
    if (!created) return undefined;
    const { adModule, partnerTrackingToken, title, videoId } = contentVideoData;
    return { adModule, partnerTrackingToken, title, videoId };
  },
  /** Whether the page may show its own shelf of products: not if `argument`, the video's response, contains a shelf. */
  isExternalShelfAllowedFor(_module, argument) {
    const { playerResponse } = (argument ?? {}) as { playerResponse?: { playerAds?: readonly AdRenderer[] } };
    const hasShelf = (ad: AdRenderer) => Boolean(ad.playerLegacyDesktopWatchAdsRenderer?.playerAdParams?.pla);
    // A response without playerAds allows the shelf, whereas a missing response forbids it.
    return Boolean(playerResponse) && !playerResponse?.playerAds?.some(hasShelf);
  },
  loadedadbreaks: ({ scheduler }) =>
    scheduler ? [...scheduler.loadedBreaks.values()].map(({ interruptive }) => ({ isInterruptive: interruptive })) : 0,
  midrollfreqcap({ adConfig, controller, scheduler }) {
    if (controller) return Math.max(adConfig.midrollFreqCap, 0);
    return scheduler instanceof PreloadingAdBreakScheduler ? scheduler.capSeconds : 0;
  },
};

export const getAdOptionNames = () => Object.keys(adOptions);

export function readAdOption(module: AdModule, name: string, argument?: unknown): unknown {
  // The own-property check makes inherited names such as toString give undefined instead of
  // calling a method of Object.prototype.
  return hasOwn(adOptions, name) ? adOptions[name](module, argument) : undefined;
}
