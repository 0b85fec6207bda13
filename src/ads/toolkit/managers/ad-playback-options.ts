/*
 * Turns an ad and the rendering settings into two plain objects: load timeout and request
 * parameters for the video player, and switches for the ad UI. Nothing is kept between calls. The
 * skip offset alone stays a function, because it depends on a length that the UI passes in later.
 */
import { imageHost, serviceProtocol } from '../../../base/page/service-settings';
import { type AdsRenderingSettings, getAdsSdkFlags } from '../core/settings';
import type { AdPlaybackOptions } from '../display/ad-video-player';
import type { VastAd } from '../model/vast-ad';
import type { AdUiConfig } from '../ui/video-ad-ui';

/** Seconds. So short an ad is always seen whole. */
const BUMPER_DURATION = 7;
const POSTROLL = 3;

/** Of the numbers that are switched on, the last one counts. */
const timeoutFlags: readonly (readonly [isUsed: string, milliseconds: string])[] = [
  ['use_variable_load_timeout', 'variable_load_timeout_ms'],
  ['use_variable_load_timeout_ads_backend', 'variable_load_timeout_ms_ads_backend'],
];

function getLoadTimeout({ loadTimeout }: AdsRenderingSettings): number {
  const flags = getAdsSdkFlags();
  // A flag that is on but whose number is 0 leaves the earlier value in place. With a
  // `loadTimeout` of 8000, a first number of 5000 and a second of 0, the result is 5000.
  return timeoutFlags.reduce(
    (timeout, [isUsed, milliseconds]) => (flags.isEnabled(isUsed) && flags.getNumber(milliseconds)) || timeout,
    loadTimeout,
  );
}

/** What the player tells of the ad in its requests and statistics. */
export function buildAdPlaybackOptions(ad: VastAd, settings: AdsRenderingSettings): AdPlaybackOptions {
  // `extraTrackingParams` is spread last, so its entries replace parameters of the same name. A
  // condition that fails spreads a falsy value, which adds no key.
  return {
    timeout: getLoadTimeout(settings),
    playerVars: {
      autoplay: '1',
      ad_id: ad.getAdIdChain().join(),
      ad_sys: ad.getAdSystemList().join(),
      adformat: ad.getAdFormat(),
      break_type: ad.getBreakType(),
      // No annotations
      iv_load_policy: 3,
      ...(ad.adsRequest?.childDirected && { noiba: 1 }),
      ...(ad.isSkippable() && !ad.hasAdSystemAndRequest() && { utpsa: 1 }),
      ...settings.extraTrackingParams,
    },
  };
}

export function buildAdUiConfig(ad: VastAd, settings: AdsRenderingSettings): AdUiConfig {
  const { contentId, showContentThumbnail, showVisitAdvertiser } = settings;
  const isPostroll = ad.getBreakType() === POSTROLL;
  const hasThumbnail = showContentThumbnail && contentId && !isPostroll;
  const duration = ad.getDuration();
  // A duration of 0 or less doesn't count as short, so such an ad keeps its skip offset. At 7
  // seconds a skippable ad loses it, at 7.5 it doesn't.
  const isBumper = duration > 0 && duration <= BUMPER_DURATION;
  return {
    getSkipOffset: ad.isSkippable() && !isBumper ? (length) => ad.getSkipOffsetSeconds(length) : undefined,
    hasClickThrough: Boolean(ad.getClickThroughUrl()),
    isPostroll,
    isLinkShort: showVisitAdvertiser,
    contentThumbnailUrl: hasThumbnail ? `${serviceProtocol}://${imageHost}/vi/${contentId}/mqdefault.jpg` : undefined,
  };
}
