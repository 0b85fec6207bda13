/** What the player of an ad must know beyond its address. */
export interface AdPlaybackOptions {
  /** Milliseconds that the ad may take to start. */
  readonly timeout: number;
  /** Loads the file before it is asked to play. */
  readonly isPreloaded: boolean;
  readonly adFormat?: string;
  /** The outermost wrapper's comes first, all joined by commas. */
  readonly adIds?: string;
  readonly adSystems?: string;
  /** Among the ads of a break, from 0; -1 for an ad that stands alone. */
  readonly slotPosition: number;
  readonly breakType?: number;
  /** Names an ad of the contextual network. */
  readonly contextualCreativeId?: string;
  readonly contentVideoId?: string;
  /** Addresses to call when the viewer sees, follows or closes the ad's annotation. */
  readonly annotationTracking?: Readonly<Record<string, string>>;
  readonly showsAnnotations: boolean;
  readonly disablesViewCounts: boolean;
  /** The viewer may be a child. */
  readonly disablesPersonalizedAds: boolean;
  readonly queryId?: string;
  readonly isPharma: boolean;
  readonly startsByItself: boolean;
  readonly endscreenTracking?: string;
  readonly waitsForInfoCards: boolean;
  readonly suppressesCreatorEndscreen: boolean;
  readonly isSkippableAction: boolean;
  /** Arguments of the service's player. They go over all others. */
  readonly extraPlayerVars: Readonly<Record<string, unknown>>;
}

/** The same as arguments of the service's player, with the names under which its statistics know them. */
export function buildPlayerVars(options: AdPlaybackOptions): Record<string, unknown> {
  const flag = (isSet: boolean) => (isSet ? 1 : undefined);
  const vars: Record<string, unknown> = {
    agcid: options.contextualCreativeId || undefined,
    slot_pos: options.slotPosition >= 0 ? options.slotPosition : undefined,
    break_type: options.breakType || undefined,
    adformat: options.adFormat || undefined,
    ad_id: options.adIds || undefined,
    ad_sys: options.adSystems || undefined,
    ad_query_id: options.queryId || undefined,
    cta_conversion_urls: options.annotationTracking,
    endscreen_ad_tracking_data: options.endscreenTracking,
    wait_for_vast_info_cards_xml: flag(options.waitsForInfoCards),
    suppress_creator_endscreen: flag(options.suppressesCreatorEndscreen),
    is_paxon_action: flag(options.isSkippableAction),
    is_pharma: flag(options.isPharma),
    iv_load_policy: options.showsAnnotations ? 1 : 3,
    noiba: flag(options.disablesPersonalizedAds),
    utpsa: flag(options.disablesViewCounts),
    autoplay: options.startsByItself ? '1' : undefined,
    ...options.extraPlayerVars,
  };
  for (const name of Object.keys(vars)) if (vars[name] === undefined) delete vars[name];
  return vars;
}
