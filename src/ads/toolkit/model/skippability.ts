import { adsSdkSettings, getAdsSdkFlags } from '../core/settings';
import { LinearCreative } from './creatives';
import type { TimeOffset } from './time-offset';
import type { VastAd } from './vast-ad';

const DEFAULT_SKIP_OFFSET: TimeOffset = { value: 5, isPercent: false };

/** From when on the ad can be skipped, if ever. */
export function getSkipOffset(ad: VastAd): TimeOffset | undefined {
  // Whoever has sold the place decides over the ad in it.
  const ruling = ad.getWrappers().find(({ extensions }) => extensions.adquix)?.extensions.adquix;
  if (ruling) return ruling.kind === 'skippable' ? ruling.offset : undefined;
  const flags = getAdsSdkFlags();
  const offset = getOwnSkipOffset(ad);
  // The service has one rule for all, unless it leaves that to the ad.
  if (offset && adsSdkSettings.servicePlayerMode && ad.isLinear()) {
    return flags.isEnabled('enable_skip_button_offset_mutation') ? offset : DEFAULT_SKIP_OFFSET;
  }
  if (offset || !ad.wrapperParent || !flags.isEnabled('vak_check_wrapper_skippability')) return offset;
  return getSkipOffset(ad.wrapperParent);
}

function getOwnSkipOffset(ad: VastAd): TimeOffset | undefined {
  const type = getSkippabilityType(ad);
  const creative = ad.selectedCreative;
  if (type === 'implicit') return DEFAULT_SKIP_OFFSET;
  const creativeOffset = creative instanceof LinearCreative ? creative.skipOffset : undefined;
  return creativeOffset ?? (type === 'explicit' ? DEFAULT_SKIP_OFFSET : undefined);
}

/** Who wants to hear of skips allows them. */
function getSkippabilityType(ad: VastAd): 'implicit' | 'explicit' | 'none' {
  if (ad.getAllExtensionTrackingUrls('skip').length > 0) return 'implicit';
  const type = ad.extensions.ULMAR?.skippableAdType;
  if (type === 'Pravelin') return 'implicit';
  const tracksSkips = () => Boolean(ad.selectedCreative?.trackingEvents.getTrackingEntries('skip').length);
  return type === 'Generic' || (adsSdkSettings.servicePlayerMode && tracksSkips()) ? 'explicit' : 'none';
}
