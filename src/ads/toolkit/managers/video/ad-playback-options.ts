import { type AdsRenderingSettings, getAdsSdkFlags } from '../../core/settings';
import type { AdPlaybackOptions } from '../../display/ad-playback-options';
import type { AdUi } from '../../display/ad-ui';
import type { VastAd } from '../../model/vast-ad';

/**
 * The first flag of each pair turns on another time limit for loading, and the second one contains this limit. If
 * several are on, the last pair counts.
 */
const timeoutFlags: readonly (readonly [isUsed: string, milliseconds: string])[] = [
  ['use_variable_load_timeout', 'variable_load_timeout_ms'],
  ['use_variable_load_timeout_ads_backend', 'variable_load_timeout_ms_ads_backend'],
];

function getLoadTimeout({ loadTimeout }: AdsRenderingSettings): number {
  const flags = getAdsSdkFlags();
  return timeoutFlags.reduce(
    (timeout, [isUsed, milliseconds]) => (flags.isEnabled(isUsed) && flags.getNumber(milliseconds)) || timeout,
    loadTimeout,
  );
}

/**
 * The extensions in which ad servers send tracking addresses for the annotation over an ad. If several contain the same
 * address, the last one counts.
 */
const annotationExtensions = ['Adlume', 'brenta', 'ULMAR'] as const;
const annotationEvents: readonly (readonly [name: string, event: string])[] = [
  ['cta_annotation_clicked', 'annotation_click'],
  ['cta_annotation_closed', 'annotation_close'],
  ['cta_annotation_shown', 'annotation_start'],
];

function getAnnotationTracking({ extensions }: VastAd): Record<string, string> {
  const tracking: Record<string, string> = {};
  for (const type of annotationExtensions) {
    for (const [name, event] of annotationEvents) {
      const [url] = extensions[type]?.trackingEvents.getTrackingUrls(event) ?? [];
      if (url) tracking[name] = url;
    }
  }
  return tracking;
}

/** Properties of the ad that only its manager knows. */
interface AdTraits {
  readonly isPharma: boolean;
  /** Whether one of the ad's cards leads to the advertiser's site. */
  readonly hasCallToAction: boolean;
  readonly hasOnlyWebsiteCards: boolean;
}

/** Builds the options with which the player loads an ad. */
export function buildAdPlaybackOptions(
  ad: VastAd,
  settings: AdsRenderingSettings,
  adUi: AdUi | undefined,
  { hasCallToAction, hasOnlyWebsiteCards, isPharma }: AdTraits,
): AdPlaybackOptions {
  const { position, totalAds } = ad.podInfo;
  const endscreenClick = ad.getAllExtensionTrackingUrls('endscreenClick');
  return {
    adFormat: ad.getAdFormat(),
    adIds: ad.getAdIdChain().join(),
    adSystems: ad.getAdSystemList().join(),
    slotPosition: totalAds > 1 ? position - 1 : -1,
    breakType: ad.getBreakType(),
    contextualCreativeId: ad.isContextualNetworkAd() && !ad.isWrapper() ? ad.id : undefined,
    contentVideoId: settings.contentId,
    annotationTracking: adUi && getAnnotationTracking(ad),
    showsAnnotations: adUi?.config.learnMoreUi ?? false,
    disablesViewCounts: ad.isSkippable() && !ad.hasAdSystemAndRequest(),
    timeout: getLoadTimeout(settings),
    disablesPersonalizedAds: ad.adsRequest?.childDirected ?? false,
    isPreloaded: settings.enablePreloading,
    queryId: ad.getViralQueryId(),
    extraPlayerVars: settings.extraTrackingParams,
    isPharma,
    startsByItself: true,
    endscreenTracking: endscreenClick.length > 0 ? JSON.stringify({ endscreenClick }) : undefined,
    waitsForInfoCards: hasCallToAction,
    suppressesCreatorEndscreen: hasOnlyWebsiteCards,
    isSkippableAction: hasOnlyWebsiteCards,
  };
}
