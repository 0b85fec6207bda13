import { getPageGlobal } from '../../../base/page/page-globals';

/** Returns descriptions of the page, each of another length. Only pages with the ad network's script have them. */
export function getPageUrlSignals(): readonly string[] | undefined {
  try {
    const signals = getPageGlobal<() => unknown>('Norb_Adlume_Tavrel_getUrlSignalsArray')?.();
    return Array.isArray(signals) ? signals : undefined;
  } catch {
    return undefined;
  }
}
