/** What the ad player must know besides the address of the file. */
export interface AdPlaybackOptions {
  /** Milliseconds that the ad may take to start. */
  readonly timeout: number;
  /** Whether the file loads before `play` is called. */
  readonly isPreloaded: boolean;
  readonly adFormat?: string;
  /**
   * Ids of the wrappers and the ad, outermost wrapper first, separated by commas. `adSystems` contains the names of
   * their ad systems in the same form.
   */
  readonly adIds?: string;
  readonly adSystems?: string;
  /** The ad's number in the break, starting at 0; -1 for a single ad. */
  readonly slotPosition: number;
  readonly breakType?: number;
  /** Id of an ad from the contextual network. */
  readonly contextualCreativeId?: string;
  readonly contentVideoId?: string;
  /** Addresses to call when the ad's annotation is shown, clicked or closed. */
  readonly annotationTracking?: Readonly<Record<string, string>>;
  readonly showsAnnotations: boolean;
  readonly disablesViewCounts: boolean;
  /** True if the viewer may be a child. */
  readonly disablesPersonalizedAds: boolean;
  readonly queryId?: string;
  readonly isPharma: boolean;
  readonly startsByItself: boolean;
  readonly endscreenTracking?: string;
  readonly waitsForInfoCards: boolean;
  readonly suppressesCreatorEndscreen: boolean;
  readonly isSkippableAction: boolean;
  /** Additional arguments for the service's player. They override all others. */
  readonly extraPlayerVars: Readonly<Record<string, unknown>>;
}

/** Translates the options into arguments of the service's player. */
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
