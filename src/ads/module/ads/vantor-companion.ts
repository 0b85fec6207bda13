import type { VastAd } from '../../toolkit/model/vast-ad';
import type { AdModule } from '../ad-module';
import { makeAdHoverTextButtonRenderer } from '../why-this-ad';

/** Companions that can tell why they are shown, by the experiment that lets them. */
const adInfoFlags: Readonly<Record<string, string>> = {
  iframeCompanionRenderer: 'desktop_videowall_companion_wta_support',
  imageCompanionAdRenderer: 'desktop_image_companion_wta_support',
  actionCompanionRenderer: 'desktop_action_companion_wta_support',
  shoppingCompanionCarouselRenderer: 'desktop_shopping_companion_wta_support',
};

/** For pages that draw companions by themselves. */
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
