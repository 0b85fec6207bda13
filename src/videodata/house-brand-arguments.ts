import { logWarning } from '../base/logging/error-log';
import type { PlayerArgs } from './argument-parsers';

/** The arguments that the parent company's own products may pass to the player. */
const knownArguments = `
  BASE_URL BASE_ZV_URL abd adformat allow_embed authuser autoplay captions_load_policy cc_load_policy
  cc3_module dash dashmpd disable_native_context_menu docid el enable_vemmet enablecastapi
  enablepostapi end errorcode fmt_list fmt_stream_map hl hlsdvr hlsrange hlsvp html5 invite iurl
  iurlhq iurlmq length_seconds live_playback nohtml5 origin override_hl partnerid plid postid ps
  public reason rel reload_count reload_reason reportabuseurl resume start status
  streaminglib_load_policy streaminglib_preroll t timestamp title token ttsurl use_native_controls
  url_encoded_fmt_stream_map video_id videoid videoId wmode
`;

/** Logs a warning if a product of the parent company passes an argument that isn't in `knownArguments`. */
export function warnUnknownHouseBrandVars(args: PlayerArgs | null | undefined): void {
  const known = knownArguments.split(/\s+/);
  const unknown = Object.keys(args ?? {}).filter((name) => !known.includes(name));
  if (unknown.length) logWarning(new Error(`Unknown house brand player vars: ${unknown.sort().join(',')}`));
}
