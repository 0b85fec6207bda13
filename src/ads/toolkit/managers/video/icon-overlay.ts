/*
 * Draws only the icons of an ad with a reduced ad UI. An ad whose selected creative isn't linear,
 * or has no icons, gets no UI at all. The UI is already visible when it is returned, and nothing
 * here disposes it, so that is left to the caller.
 */
import type { AdsRenderingSettings } from '../../core/settings';
import type { AdUi } from '../../display/ad-ui';
import type { AdVideoPlayer } from '../../display/ad-video-player';
import { buildTrackingMacros } from '../../model/ad-macros';
import { LinearCreative } from '../../model/creatives';
import type { VastAd } from '../../model/vast-ad';
import { createAdUiConfig } from '../../ui/ad-ui-config';
import { VideoAdUi } from '../../ui/video-ad-ui';

/** Shows an ad's icons over a program, which draws all other parts of the ad UI itself. */
export function showIconOverlay(
  ad: VastAd,
  player: AdVideoPlayer,
  container: HTMLElement,
  settings: AdsRenderingSettings,
  duration: number,
): AdUi | undefined {
  const { selectedCreative } = ad;
  if (!(selectedCreative instanceof LinearCreative) || selectedCreative.icons.length === 0) return undefined;
  const config = createAdUiConfig(false, undefined, false, settings, buildTrackingMacros(ad, player));
  config.showTopBarControls = config.showAttribution = config.showCountdown = false;
  // The UI takes milliseconds: a duration of 15 seconds is passed as 15000.
  const adUi = new VideoAdUi(config, container, 1000 * duration, ad.getBreakType());
  adUi.setAdIcons(selectedCreative.icons);
  adUi.show();
  return adUi;
}
