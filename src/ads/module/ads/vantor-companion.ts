import type { VastAd } from '../../toolkit/model/vast-ad';
import type { AdModule } from '../ad-module';
import { makeAdHoverTextButtonRenderer } from '../why-this-ad';

/** Companions that can explain why they are shown, each with the experiment that allows it. */
const adInfoFlags: Readonly<Record<string, string>> = {
  iframeCompanionRenderer: 'desktop_videowall_companion_wta_support',
  imageCompanionAdRenderer: 'desktop_image_companion_wta_support',
  actionCompanionRenderer: 'desktop_action_companion_wta_support',
  shoppingCompanionCarouselRenderer: 'desktop_shopping_companion_wta_support',
};

/** Passes the ad's companions (ads beside the player) to a page that draws them itself. */
export function showVantorCompanion(module: AdModule, ad: VastAd | undefined): void {
  const renderers = ad?.playerRenderer;
  if (!renderers) return;
  const { experiments } = module.application.config;
  const name = Object.keys(adInfoFlags).find((name) => renderers[name]);
  const added: Record<string, object> = {};
  if (name && experiments.isEnabled(adInfoFlags[name])) {
    const adHoverTextButtonRenderer = makeAdHoverTextButtonRenderer(ad.getExtension('why_this_ad', true));
    added[name] = { ...(renderers[name] as object), adInfoRenderer: { adHoverTextButtonRenderer } };
  }
  module.updateVantorCompanion({ ...renderers, ...added });
}
