import { getPageGlobal } from '../../../base/page/page-globals';

/** What the ad network's script on the page knows of it, in texts of several lengths. Only some pages have the script. */
export function getPageUrlSignals(): readonly string[] | undefined {
  try {
    const signals = getPageGlobal<() => unknown>('Norb_Adlume_Tavrel_getUrlSignalsArray')?.();
    return Array.isArray(signals) ? signals : undefined;
  } catch {
    return undefined;
  }
}
