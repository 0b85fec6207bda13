type SignalsWindow = Window & { Norb_Adlume_Tavrel_getUrlSignalsArray?: () => readonly string[] };

/** What the ad network's script on the page knows of it, in texts of several lengths. Only some pages have the script. */
export function getPageUrlSignals(): readonly string[] | undefined {
  return (window as SignalsWindow).Norb_Adlume_Tavrel_getUrlSignalsArray?.();
}
