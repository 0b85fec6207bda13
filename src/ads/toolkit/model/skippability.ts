import { adsSdkSettings, getAdsSdkFlags } from '../core/settings';
import { LinearCreative } from './creatives';
import type { TimeOffset } from './time-offset';
import type { VastAd } from './vast-ad';

const DEFAULT_SKIP_OFFSET: TimeOffset = { value: 5, isPercent: false };

/** Returns the time from which the ad can be skipped, or undefined if it can't. */
export function getSkipOffset(ad: VastAd): TimeOffset | undefined {
  // If a wrapper has this extension, only the extension decides whether the ad can be skipped.
  const ruling = ad.getWrappers().find(({ extensions }) => extensions.adquix)?.extensions.adquix;
  if (ruling) return ruling.kind === 'skippable' ? ruling.offset : undefined;
  const flags = getAdsSdkFlags();
  const offset = getOwnSkipOffset(ad);
  // In the service's player, all ads can be skipped after the same time, unless a flag allows their own times.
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

/**
 * Returns "implicit" if the ad can be skipped after the default time, "explicit" if it can be skipped after a time of
 * its own, and "none" if it can't be skipped.
 */
function getSkippabilityType(ad: VastAd): 'implicit' | 'explicit' | 'none' {
  if (ad.getAllExtensionTrackingUrls('skip').length > 0) return 'implicit';
  const type = ad.extensions.ULMAR?.skippableAdType;
  if (type === 'Pravelin') return 'implicit';
  const tracksSkips = () => Boolean(ad.selectedCreative?.trackingEvents.getTrackingEntries('skip').length);
  return type === 'Generic' || (adsSdkSettings.servicePlayerMode && tracksSkips()) ? 'explicit' : 'none';
}
