import { getPageGlobal } from '../../../base/page/page-globals';

/**
 * Returns several descriptions of the page, each of another length, or undefined if the page has no script of the ad
 * network.
 */
export function getPageUrlSignals(): readonly string[] | undefined {
  try {
    const signals = getPageGlobal<() => unknown>('Norb_Adlume_Tavrel_getUrlSignalsArray')?.();
    return Array.isArray(signals) ? signals : undefined;
  } catch {
    return undefined;
  }
}
