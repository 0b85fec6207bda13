/** The event log's types of actions, by the action's name. */
export const LATENCY_ACTION_TYPES: Record<string, string> = {
  ad_to_ad: 'LATENCY_ACTION_AD_TO_AD',
  ad_to_video: 'LATENCY_ACTION_AD_TO_VIDEO',
  browse: 'LATENCY_ACTION_BROWSE',
  channels: 'LATENCY_ACTION_CHANNELS',
  channel: 'LATENCY_ACTION_CREATOR_CHANNEL_DASHBOARD',
  'channel.analytics': 'LATENCY_ACTION_CREATOR_CHANNEL_ANALYTICS',
  'channel.copyright': 'LATENCY_ACTION_CREATOR_CHANNEL_COPYRIGHT',
  'channel.monetization': 'LATENCY_ACTION_CREATOR_CHANNEL_MONETIZATION',
  'channel.translations': 'LATENCY_ACTION_CREATOR_CHANNEL_TRANSLATIONS',
  'channel.videos': 'LATENCY_ACTION_CREATOR_CHANNEL_VIDEOS',
  embed: 'LATENCY_ACTION_EMBED',
  home: 'LATENCY_ACTION_HOME',
  library: 'LATENCY_ACTION_LIBRARY',
  live: 'LATENCY_ACTION_LIVE',
  prebuffer: 'LATENCY_ACTION_PREBUFFER',
  prefetch: 'LATENCY_ACTION_PREFETCH',
  results: 'LATENCY_ACTION_RESULTS',
  search: 'LATENCY_ACTION_RESULTS',
  tenx: 'LATENCY_ACTION_TENX',
  video_to_ad: 'LATENCY_ACTION_VIDEO_TO_AD',
  watch: 'LATENCY_ACTION_WATCH',
  'watch,watch7': 'LATENCY_ACTION_WATCH',
  'watch,watch7_html5': 'LATENCY_ACTION_WATCH',
  'watch,watch7ad': 'LATENCY_ACTION_WATCH',
  'watch,watch7ad_html5': 'LATENCY_ACTION_WATCH',
  wn_comments: 'LATENCY_ACTION_LOAD_COMMENTS',
  'video.analytics': 'LATENCY_ACTION_CREATOR_VIDEO_ANALYTICS',
  'video.comments': 'LATENCY_ACTION_CREATOR_VIDEO_COMMENTS',
  'video.edit': 'LATENCY_ACTION_CREATOR_VIDEO_EDIT',
  'video.translations': 'LATENCY_ACTION_CREATOR_VIDEO_TRANSLATIONS',
  'video.video_editor': 'LATENCY_ACTION_CREATOR_VIDEO_VIDEO_EDITOR',
  'video.video_editor_async': 'LATENCY_ACTION_CREATOR_VIDEO_VIDEO_EDITOR_ASYNC',
};

/** For each info's label, the field of the event log. A dot stands for a field of an inner object. */
export const CSI_INFO_FIELD_MAP: Record<string, string> = {
  ad_allowed: 'adTypesAllowed',
  ad_at: 'adType',
  ad_cpn: 'adClientPlaybackNonce',
  ad_docid: 'adVideoId',
  zv_ad_an: 'adNetworks',
  p: 'httpProtocol',
  t: 'transportProtocol',
  cpn: 'clientPlaybackNonce',
  csn: 'clientScreenNonce',
  docid: 'videoId',
  st: 'serverTimeMs',
  zv_vis: 'isVisible',
  is_nav: 'isNavigation',
  zv_lt: 'loadType',
  zv_ad: 'isMonetized',
  nr: 'webInfo.navigationReason',
  ncnp: 'webInfo.nonPreloadedNodeCount',
  paused: 'playerInfo.isPausedOnLoad',
  fmt: 'playerInfo.itag',
  zv_pl: 'watchInfo.isPlaylist',
  zv_ad_pr: 'prerollAllowed',
  zv_vessa: 'isVessaSubscriber',
  vph: 'viewportHeight',
  vpw: 'viewportWidth',
};

/** Fields of the event log whose values are sent as true or false. */
export const CSI_BOOLEAN_FIELDS: readonly string[] = [
  'isNavigation',
  'isMonetized',
  'playerInfo.isPausedOnLoad',
  'prerollAllowed',
  'isVessaSubscriber',
  'isVisible',
  'watchInfo.isPlaylist',
];

/** Labels of infos that have no field in the event log. Any other label without a field is logged as an error. */
export const CSI_KNOWN_LABELS: readonly string[] = /* @__PURE__ */ (
  'ap c cver ei srt zv_fss zv_li plid vpil vpni vpst zv_eil vpni2 vpil2 icrc icrt pa GetBrowse_rid GetPlayer_rid ' +
  'GetSearch_rid GetWatchNext_rid cmt d_vpct d_vpnfi d_vpni pc pfa pfeh pftr prerender psc rc start tcrt tcrc ssr ' +
  'vpr vps zv_abt zv_fn zv_fs zv_pft zv_pre zv_pt zv_pvis zv_ref zv_sts'
).split(' ');
